import { existsSync, mkdirSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, resolve, sep } from 'node:path';
import { RpcError, WORKSPACE_MISSING } from '@corvelane/protocol';

/** Folders of people, each with the number of those who work in it. */
const held = new Map<string, number>();

/**
 * From now on this process never makes the folder itself, only what belongs into it: one that is missing was renamed, moved
 * or unmounted, and an empty one in its place would take the next words. Answers how to let go of it.
 */
export function holdFolder(path: string): () => void {
  const folder = resolve(path);
  held.set(folder, (held.get(folder) ?? 0) + 1);
  return () => {
    const left = (held.get(folder) ?? 1) - 1;
    if (left > 0) held.set(folder, left);
    else held.delete(folder);
  };
}

/** Makes a folder and those above it, but none that somebody holds. */
export async function makeFolder(path: string): Promise<void> {
  refuseMissing(path);
  await mkdir(path, { recursive: true });
}

export function makeFolderSync(path: string): void {
  refuseMissing(path);
  mkdirSync(path, { recursive: true });
}

function refuseMissing(path: string): void {
  const wanted = resolve(path) + sep;
  for (const folder of held.keys()) {
    if (!wanted.startsWith(folder + sep) || existsSync(folder)) continue;
    throw new RpcError(`The folder “${basename(folder)}” is not where it was.`, WORKSPACE_MISSING);
  }
}
