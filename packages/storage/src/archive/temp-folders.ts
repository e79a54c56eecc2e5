import { readdir, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Begins the name of every temporary folder that holds a fetched source. */
export const TEMP_PREFIX = 'cvl-skill-import-';

export async function removeTempDir(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true });
}

/** Removes fetched sources that a stopped process left behind. */
export async function sweepStaleTempDirs(maxAgeMs: number): Promise<void> {
  const entries = await readdir(tmpdir(), { withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    if (!entry.isDirectory() || !entry.name.startsWith(TEMP_PREFIX)) continue;
    const folder = join(tmpdir(), entry.name);
    try {
      if ((await stat(folder)).mtimeMs <= Date.now() - maxAgeMs) await removeTempDir(folder);
    } catch {
      // Somebody else's, or gone by now.
    }
  }
}
