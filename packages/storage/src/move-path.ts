import { randomBytes } from 'node:crypto';
import { cp, lstat, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { errorCode } from '@corvelane/protocol/ipc/rpc-error';
import { makeFolder } from './make-folder.ts';

/** Renames, making the folders on the way. What stands at the destination is replaced as the platform does. */
export async function movePath(from: string, to: string): Promise<void> {
  await makeFolder(dirname(to));
  try {
    await rename(from, to);
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error;
    await moveToOtherVolume(from, to);
  }
}

/** The new place holds all or nothing, and the old one goes last. */
async function moveToOtherVolume(from: string, to: string): Promise<void> {
  const arriving = join(dirname(to), `.${basename(to)}.${randomBytes(6).toString('hex')}.arriving`);
  try {
    await cp(from, arriving, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true });
    await rename(arriving, to);
  } catch (error) {
    await rm(arriving, { recursive: true, force: true });
    throw error;
  }
  await rm(from, { recursive: true });
}

/**
 * Swaps a prepared folder into place; what stood there is put back when that fails. A crash between the two steps leaves it
 * beside its place, under a name that `displacedFrom` reads.
 */
export async function replaceTreePath(from: string, to: string): Promise<void> {
  await makeFolder(dirname(to));
  const displaced = join(dirname(to), `.${basename(to)}.${randomBytes(6).toString('hex')}.replaced`);
  const displacing = await lstat(to).then(
    () => true,
    () => false,
  );
  if (displacing) await rename(to, displaced);
  try {
    await rename(from, to);
  } catch (error) {
    if (displacing) await rename(displaced, to);
    throw error;
  }
  // The new folder stands; a leftover of the old one is hidden and harmless.
  if (displacing) await rm(displaced, { recursive: true, force: true }).catch(() => undefined);
}

/** Of which folder this one had the place; nothing for any other name. */
export const displacedFrom = (name: string): string | undefined => /^\.(.+)\.[0-9a-f]{12}\.replaced$/s.exec(name)?.[1];
