// A connector's program as publishers hand it out: packed, with the settings that it asks for.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';

const program = readFileSync(new URL('connector-program.ts', import.meta.url));

export const MANIFEST = {
  manifest_version: '0.3',
  name: 'shed-tools',
  display_name: 'Shed tools',
  version: '1.2.0',
  description: 'Looks and works',
  author: { name: 'Jonas Berg' },
  server: {
    type: 'node',
    entry_point: 'server/index.mts',
    mcp_config: {
      command: 'node',
      args: ['${__dirname}/server/index.mts', 'good', '${user_config.folders}'],
      env: { KEY: '${user_config.key}', LOUD: '${user_config.loud}' } as Record<string, string>,
    },
  },
  user_config: {
    key: { type: 'string', title: 'Key', sensitive: true, required: true },
    folders: { type: 'directory', title: 'Folders', multiple: true, default: ['${HOME}/Shed'] },
    loud: { type: 'boolean', title: 'Loud' },
  },
};

/** Writes the bundle and gives its path. Other files may be added, or take the place of its own. */
export function writeConnectorBundle(folder: string, files: Readonly<Record<string, string>> = {}): string {
  const path = join(folder, 'shed-tools.mcpb');
  const own = { 'manifest.json': strToU8(JSON.stringify(MANIFEST)), 'server/index.mts': new Uint8Array(program) };
  const more = Object.fromEntries(Object.entries(files).map(([name, text]) => [name, strToU8(text)]));
  writeFileSync(path, zipSync({ ...own, ...more }));
  return path;
}
