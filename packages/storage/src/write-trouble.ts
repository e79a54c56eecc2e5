import { rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { errorCode } from '@corvelane/protocol/ipc/rpc-error';
import { systemReason } from '@corvelane/protocol/util/system-reason';
import { tempNameFor } from './atomic-write.ts';

/** About what a new database takes. */
const ROOM_NEEDED = 1024 * 1024;

/**
 * Why nothing can be written in a folder, in a sentence that names it; undefined where it can. For failures of libraries
 * that tell trouble of the disk in words of their own.
 */
export async function writeTrouble(folder: string): Promise<string | undefined> {
  const probe = tempNameFor(`${folder}/probe`);
  try {
    await writeFile(probe, Buffer.alloc(ROOM_NEEDED));
    return undefined;
  } catch (error) {
    if (errorCode(error) === 'ENOENT' && dirname(folder) !== folder) return writeTrouble(dirname(folder));
    const reason = systemReason(error);
    return reason && `Corvelane cannot write in ${folder}: ${reason}.`;
  } finally {
    await rm(probe, { force: true }).catch(() => {}); // there is none where nothing can be written
  }
}
