import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const LIST = `
  const loaded = [];
  require('node:module').registerHooks({ load: (url, context, next) => (loaded.push(url), next(url, context)) });
  import(process.argv[1])
    .then(({ workspaceServices = {} }) => Promise.all(Object.values(workspaceServices).map((load) => load())))
    .then(() => console.log(JSON.stringify(loaded)));`;

/** The addresses of all that a fresh process loads when it imports this module, and the services that the module lists. */
export async function modulesLoadedBy(module: URL): Promise<string[]> {
  const { stdout } = await promisify(execFile)(process.execPath, ['-e', LIST, module.href]);
  return JSON.parse(stdout) as string[];
}
