import { mkdir, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { openZip } from '@corvelane/storage/archive/zip-entries';
import { resolveInside } from '@corvelane/storage/resolve-inside';

/** Enough for a program with all that it brings, and no more than a disk can take. */
const MOST_FILES = 50_000;
const MOST_BYTES = 1024 ** 3;

/** Writes a bundle's files into a folder of their own. Fails for an archive that is damaged, endless or reaches outside. */
export async function unpackBundle(archive: Uint8Array, folder: string): Promise<void> {
  const { names, unpackedBytes, read } = openZip(archive);
  if (names.length > MOST_FILES || unpackedBytes > MOST_BYTES) throw new Error('the bundle is too large');
  const made = new Set<string>();
  for (const name of names) {
    const place = resolveInside(folder, name.replaceAll('\\', '/'));
    const parent = dirname(place);
    /* oxlint-disable no-await-in-loop -- all at once would hold all of it in memory */
    if (!made.has(parent)) await mkdir(parent, { recursive: true });
    made.add(parent);
    // Some archives do not say which of the files are programs.
    await writeFile(place, read(name), { mode: 0o755 });
    /* oxlint-enable no-await-in-loop */
  }
}
