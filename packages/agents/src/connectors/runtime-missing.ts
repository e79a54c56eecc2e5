/*
 * Works out whether a stdio connector's program could start here, and names the first thing
 * lacking in a short sentence. The lookups for commands and bundles are passed in, and hasBundleIn
 * builds the bundle one from a folder on disk.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Connector } from '@corvelane/protocol';
import { OWN_RUNTIME } from '@corvelane/protocol/model/connectors/own-programs';
import { OWN_FOLDER } from './sessions/program-launch.ts';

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
    // The own-folder placeholder counts only together with a bundle; without one, such a command
    // is looked up like any other.
    const comesAlong = command === OWN_RUNTIME || (bundle && command?.startsWith(OWN_FOLDER));
    if (!command || comesAlong || finds(command)) return null;
    return `Needs ${RUNTIME_LABELS[command] ?? command} on this computer`;
  };

/**
 * An empty folder path must count as no bundle, since join would otherwise give a path relative to
 * the working directory.
 */
export const hasBundleIn =
  (connectorsDir: string) =>
  (connectorId: string): boolean =>
    connectorsDir !== '' && existsSync(join(connectorsDir, connectorId, 'manifest.json'));
