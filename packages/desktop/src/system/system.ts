import { spawn } from 'node:child_process';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { registerLinks } from './link-handler.ts';

/** A program that opens something often stays as long as what it opened. */
const STARTED_MS = 4000;

type Command = readonly [program: string, ...args: string[]];

const isWindows = process.platform === 'win32';
const isMac = process.platform === 'darwin';

/** Opens a web or mail address with the person's own programs. Anything else could start any program, so it is refused. */
export async function openOutside(address: string): Promise<boolean> {
  return /^(https?|mailto):/i.test(address) && URL.canParse(address) && run(opener(address));
}

/** Opens a file or folder with its usual program. */
export async function openFile(path: string): Promise<boolean> {
  return run(opener(resolve(path)));
}

/** Shows a file selected in its folder, or at least the folder. */
export async function revealFile(path: string): Promise<boolean> {
  const file = resolve(path);
  if (isMac) return run(['open', '-R', file]);
  if (isWindows) return run(['explorer.exe', `/select,${file}`]);
  const item = pathToFileURL(file).href.replaceAll("'", '%27');
  const manager = 'org.freedesktop.FileManager1';
  const call = ['call', '--session', '--dest', manager, '--object-path', `/${manager.replaceAll('.', '/')}`];
  return (
    (await run(['gdbus', ...call, '--method', `${manager}.ShowItems`, `['${item}']`, ''])) || openFile(dirname(file))
  );
}

/** Makes the command the system's handler of links of a scheme; the link comes as its last argument. */
export async function takeLinks(scheme: string, command: readonly string[]): Promise<boolean> {
  const description = process.platform === 'linux' ? registerLinks(scheme, command) : undefined;
  return description !== undefined && run(['xdg-mime', 'default', description, `x-scheme-handler/${scheme}`]);
}

function opener(target: string): Command {
  if (isMac) return ['open', target];
  return isWindows ? ['rundll32.exe', 'url.dll,FileProtocolHandler', target] : ['xdg-open', target];
}

function run([program, ...args]: Command): Promise<boolean> {
  return new Promise((done) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true });
    child.unref();
    child.on('error', () => done(false)); // not installed
    child.on('exit', (code) => done(code === 0));
    setTimeout(() => done(true), STARTED_MS).unref();
  });
}
