import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

type Environment = Readonly<Record<string, string | undefined>>;

/** Where the system wants an application of this name to keep its own files. */
export function userDataFolder(name: string, env: Environment = process.env, platform = process.platform): string {
  const home = homedir();
  if (platform === 'darwin') return join(home, 'Library/Application Support', name);
  if (platform === 'win32') return join(env['APPDATA'] || join(home, 'AppData/Roaming'), name);
  return join(env['XDG_CONFIG_HOME'] || join(home, '.config'), name);
}

/** Holds the programs of connectors that came as bundles. */
export const connectorsFolder = (userData: string): string => join(userData, 'connectors');

/** The person's own agents, skills and integrations, which every workspace reads. */
export const personalRoot = (env: Environment = process.env): string =>
  env['CORVELANE_PERSONAL_ROOT'] || join(homedir(), 'Corvelane');

export const defaultWorkspacePath = (): string => join(documentsFolder(), 'Corvelane');

/** Linux desktops name this folder in the person's language. */
function documentsFolder(): string {
  const home = homedir();
  const usual = join(home, 'Documents');
  if (process.platform !== 'linux') return usual;
  try {
    const names = readFileSync(join(process.env['XDG_CONFIG_HOME'] || join(home, '.config'), 'user-dirs.dirs'), 'utf8');
    const [, named] = /^XDG_DOCUMENTS_DIR="([^"]+)"/m.exec(names) ?? [];
    return named ? named.replace(/^\$HOME(?=\/|$)/, () => home) : usual;
  } catch {
    return usual; // most systems without a desktop have no such file
  }
}
