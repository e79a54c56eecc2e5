// A service of the web, played on this machine.
import { createServer, type IncomingHttpHeaders } from 'node:http';
import { json } from 'node:stream/consumers';
import { close, listen } from './local-server.ts';

export interface WebRequest {
  method: string;
  /** With the query. */
  path: string;
  headers: IncomingHttpHeaders;
  body: unknown;
}

export interface WebService {
  /** Arguments with which Node runs a program that finds this service in the place of the real one. */
  readonly instead: readonly string[];
  close(): Promise<void>;
}

export async function playService(
  realOrigin: string,
  answer: (request: WebRequest) => { status?: number; body: unknown },
): Promise<WebService> {
  const server = createServer(async (request, response) => {
    const { method = '', url = '', headers } = request;
    const body = headers['content-type'] ? await json(request) : undefined;
    const answered = answer({ method, path: url, headers, body });
    response.writeHead(answered.status ?? 200, { 'content-type': 'application/json' });
    response.end(JSON.stringify(answered.body));
  });
  const origin = await listen(server);
  const preload = `
    const { fetch } = globalThis;
    globalThis.fetch = (address, init) => fetch(address.replace('${realOrigin}', '${origin}'), init);`;
  return {
    instead: ['--import', `data:text/javascript,${encodeURIComponent(preload)}`],
    close: () => close(server),
  };
}
