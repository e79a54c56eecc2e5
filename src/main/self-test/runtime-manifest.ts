import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { record, z } from '@corvelane/protocol/util/schema';
import { parseJsonAs } from '@corvelane/storage/json-file';
import { nodeRuntimePath } from '../start/identity.ts';

const RuntimeManifest = record({ version: z.string().min(1) });
/** The runtime comes in a package of its own, whose version is that of the runtime. */
const MANIFEST = join(dirname(nodeRuntimePath), '../package.json');

/** The version in which the application brings its own runtime, as that tells it itself. */
export async function runtimeVersion(path = MANIFEST): Promise<string> {
  const manifest = parseJsonAs(await readFile(path, 'utf8'), RuntimeManifest);
  if (!manifest.ok) throw new Error(`${path} does not name the version of the runtime`);
  return `v${manifest.value.version}`;
}
