import { accessSync, constants, existsSync, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { Connector } from '@corvelane/protocol';
import { OWN_RUNTIME } from './sessions/program-launch.ts';

const RUNTIME_LABELS: Readonly<Record<string, string>> = {
  python: 'Python',
  python3: 'Python',
  uv: 'uv',
  uvx: 'uv',
  npx: 'Node.js',
};

interface Lookup {
  readonly finds: (command: string) => boolean;
  readonly hasBundle: (connectorId: string) => boolean;
}

/** What this computer lacks to run a connector's program, or null. */
export const runtimeMissingPredicate =
  ({ finds, hasBundle }: Lookup) =>
  ({ id, transport, bundle, command }: Connector): string | null => {
    if (transport !== 'stdio') return null;
    if (bundle && !hasBundle(id)) return 'Bundle not installed on this computer';
    if (!command || command === OWN_RUNTIME || finds(command)) return null;
    return `Needs ${RUNTIME_LABELS[command] ?? command} on this computer`;
  };

export const hasBundleIn =
  (connectorsDir: string) =>
  (connectorId: string): boolean =>
    connectorsDir !== '' && existsSync(join(connectorsDir, connectorId, 'manifest.json'));

/** Whether the person could start it from a terminal. */
export function isOnPath(command: string): boolean {
  if (/[\\/]/.test(command)) return isProgram(command);
  const endings = process.platform === 'win32' ? (process.env['PATHEXT'] ?? '.EXE').split(';') : [''];
  const folders = (process.env['PATH'] ?? '').split(delimiter).filter(Boolean);
  return folders.some((folder) => endings.some((ending) => isProgram(join(folder, command + ending))));
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
