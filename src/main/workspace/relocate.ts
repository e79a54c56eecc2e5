import { statSync } from 'node:fs';
import { cp, lstat, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorCode } from '@corvelane/protocol/ipc/rpc-error';
import { tempNameFor } from '@corvelane/storage/atomic-write';
import { folderName } from './folder-rules.ts';

/** Where a folder would lie under its new name; null when that is where it is. */
export function renameTarget(
  root: string,
  requested: string,
): { target: string } | { refused: 'unsafe_name' | 'name_taken' } | null {
  const name = folderName(requested);
  if (name === null) return { refused: 'unsafe_name' };
  const target = join(dirname(root), name);
  if (target === root) return null;
  return isOther(root, target) ? { refused: 'name_taken' } : { target };
}

/** Some systems find a folder under its name in other letters, too. */
function isOther(root: string, target: string): boolean {
  const [old, found] = [root, target].map((path) => statSync(path, { throwIfNoEntry: false }));
  return found !== undefined && (found.ino !== old?.ino || found.dev !== old.dev);
}

/**
 * Moves a folder, to another disk as well. Until all of it has arrived the old one is whole and nothing stands at the
 * target. From then on the target counts, whatever becomes of the old one. Answers whether some of that had to stay.
 */
export async function relocateFolder(
  root: string,
  target: string,
  arrived: () => Promise<void>,
): Promise<{ leftBehind: boolean }> {
  if (await renamed(root, target)) {
    await arrived();
    return { leftBehind: false };
  }
  const arriving = tempNameFor(target);
  try {
    await cp(root, arriving, {
      recursive: true,
      preserveTimestamps: true,
      verbatimSymlinks: true,
      filter: holdsContent,
    });
    await rename(arriving, target);
  } catch (error) {
    await rm(arriving, { recursive: true, force: true }).catch((leftover: unknown) => console.warn(leftover));
    throw error;
  }
  await arrived();
  try {
    await rm(root, { recursive: true });
    return { leftBehind: false };
  } catch (error) {
    console.warn(`${root} was moved to ${target} but could not be removed`, error);
    return { leftBehind: true };
  }
}

/** False for a target on another disk. */
async function renamed(root: string, target: string): Promise<boolean> {
  try {
    await rename(root, target);
    return true;
  } catch (error) {
    if (errorCode(error) === 'EXDEV') return false;
    throw error;
  }
}

/** Sockets and pipes belong to programs that run; they cannot be copied. */
async function holdsContent(path: string): Promise<boolean> {
  const entry = await lstat(path);
  return entry.isFile() || entry.isDirectory() || entry.isSymbolicLink();
}
