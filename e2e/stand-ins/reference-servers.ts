// The protocol's own reference servers, as they are installed.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';

/**
 * An ES module has no require of its own; this one looks packages up from the place of this
 * module.
 */
const { resolve } = createRequire(import.meta.url);
/**
 * Finding package.json gives the root of the package, from which the program's path is built
 * without asking for the package's main entry.
 */
const programOf = (name: string): string =>
  join(dirname(resolve(`@modelcontextprotocol/${name}/package.json`)), 'dist/index.js');

export const everythingServer = programOf('server-everything');
export const filesystemServer = programOf('server-filesystem');

/** It would listen to the whole network, on a port that it is told. */
const ON_THIS_MACHINE = `
  import { Server } from 'node:net';
  const { listen } = Server.prototype;
  Server.prototype.listen = function (port, done) {
    return listen.call(this, 0, '127.0.0.1', () => {
      console.error('at port ' + this.address().port);
      done?.();
    });
  };`;

export interface RemoteServer {
  readonly url: string;
  stop(): void;
}

export async function serveEverything(kind: 'http' | 'sse'): Promise<RemoteServer> {
  // Encoded, since the source has spaces, quotes and line breaks that a data URL can't hold as
  // they are.
  const preload = `data:text/javascript,${encodeURIComponent(ON_THIS_MACHINE)}`;
  const args = ['--import', preload, everythingServer, kind === 'sse' ? 'sse' : 'streamableHttp'];
  const server = spawn(process.execPath, args, { stdio: ['ignore', 'ignore', 'pipe'] });
  server.stderr.setEncoding('utf8');
  let said = '';
  // Output can be cut anywhere, so it is gathered until the words are there, rather than looked
  // for in one piece.
  while (!said.includes('at port ')) said += String((await once(server.stderr, 'data'))[0]);
  // Nobody reads on from here. Without this the pipe could fill up and hold the server back.
  server.stderr.resume();
  const port = /at port (\d+)/.exec(said)![1]!;
  return { url: `http://127.0.0.1:${port}/${kind === 'sse' ? 'sse' : 'mcp'}`, stop: () => void server.kill() };
}
