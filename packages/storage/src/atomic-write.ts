import { randomBytes } from 'node:crypto';
import {
  closeSync,
  constants,
  fsyncSync,
  openSync,
  renameSync,
  rmSync,
  statSync,
  writeSync,
  type Stats,
} from 'node:fs';
import { chmod, copyFile, link, open, rename, rm, stat, type FileHandle } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorCode } from '@corvelane/protocol/ipc/rpc-error';
import { makeFolder, makeFolderSync } from './make-folder.ts';

/** A file that was to be new, at a name that somebody already has. */
export class NameTaken extends Error {
  readonly path: string;
  constructor(path: string) {
    super(`already exists: ${path}`);
    this.path = path;
  }
}

/** What the system says of these is no sentence for a person. */
const DISK_TROUBLE: Readonly<Record<string, string>> = {
  ENOSPC: 'The disk is full.',
  EDQUOT: 'Your share of this disk is used up.',
  EROFS: 'This folder is read-only.',
  EACCES: 'This folder is read-only.',
};

export const diskTroubleInWords = (error: unknown): string | undefined => DISK_TROUBLE[errorCode(error) ?? ''];

function inPlainWords(error: unknown): unknown {
  const sentence = diskTroubleInWords(error);
  return sentence ? Object.assign(new Error(sentence, { cause: error }), { code: errorCode(error) }) : error;
}

const NO_HARD_LINKS = new Set(['ENOTSUP', 'EPERM', 'EISDIR']);

/** A name beside the target, so that the last step, a rename or a link, stays on one file system. */
export function tempNameFor(target: string): string {
  return join(dirname(target), `.${randomBytes(6).toString('hex')}.tmp`);
}

/** Runs when the new content is safe on the disk and has not yet taken the old one's place; failing calls the write off. */
export type LastStep = () => Promise<void> | void;

/** Replaces or creates a file; a reader sees the old content or the new, never a mix. */
export async function writeFileAtomic(
  path: string,
  data: string | Uint8Array,
  lastStep?: LastStep,
  temporary = tempNameFor(path),
): Promise<void> {
  try {
    const replaced = statSync(path, { throwIfNoEntry: false });
    const file = await openInNewFolder(temporary, replaced?.mode);
    await writeAndClose(file, data, () => replaced && giveRights(file, replaced));
    await lastStep?.();
    await rename(temporary, path);
  } catch (error) {
    await discard(temporary);
    throw inPlainWords(error);
  }
}

/** The folder is nearly always there, and asking for it first would lengthen every write. */
async function openInNewFolder(path: string, mode?: number): Promise<FileHandle> {
  try {
    return await open(path, 'w', mode);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    await makeFolder(dirname(path));
    return open(path, 'w', mode);
  }
}

/** Whoever could read or write a file still can when it was replaced. */
async function giveRights(file: FileHandle, { uid, gid, mode }: Stats): Promise<void> {
  const fresh = await file.stat();
  if (fresh.uid !== uid || fresh.gid !== gid) {
    // Only the system's own user may give a file away, and others only to a group that they belong to.
    await file.chown(uid, gid).catch(() => file.chown(fresh.uid, gid).catch(() => undefined));
  }
  if (fresh.mode !== mode) await file.chmod(mode & 0o7777);
}

/** The same for the small files of the shell process, which must be written before it goes on. */
export function writeFileAtomicSync(path: string, data: string | Uint8Array, options: { mode?: number } = {}): void {
  makeFolderSync(dirname(path));
  const temporary = tempNameFor(path);
  const file = openSync(temporary, 'w', options.mode);
  try {
    try {
      const bytes = typeof data === 'string' ? Buffer.from(data) : data;
      for (let at = 0; at < bytes.length;) at += writeSync(file, bytes, at);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** Creates a file at a free name, whole or not at all. */
export async function writeFileNew(path: string, data: string | Uint8Array): Promise<void> {
  const temporary = tempNameFor(path);
  try {
    await writeAndClose(await open(temporary, 'wx'), data);
    await placeNew(temporary, path);
  } catch (error) {
    throw inPlainWords(error);
  } finally {
    await discard(temporary);
  }
}

/** Gives a file one more name, which must be free; on another disk a copy with the same permissions. */
export async function linkFileNew(source: string, target: string): Promise<void> {
  try {
    await placeNew(source, target);
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw inPlainWords(error);
    await copyFileNew(source, target, (await stat(source)).mode);
  }
}

/** Copies a file to a free name. The copy has the permissions of a new file, if not told otherwise. */
export async function copyFileNew(source: string, target: string, permissions?: number): Promise<void> {
  const temporary = tempNameFor(target);
  try {
    const fresh = await open(temporary, 'wx');
    const { mode } = await fresh.stat().finally(() => fresh.close());
    await copyFile(source, temporary, constants.COPYFILE_FICLONE);
    await chmod(temporary, mode & 0o7777);
    const copy = await open(temporary, 'r+');
    await copy.sync().finally(() => copy.close());
    if (permissions !== undefined) await chmod(temporary, permissions & 0o7777);
    await placeNew(temporary, target);
  } catch (error) {
    throw inPlainWords(error);
  } finally {
    await discard(temporary);
  }
}

/** A hard link fails on a taken name, so nothing is replaced; file systems without them copy exclusively. */
async function placeNew(temporary: string, target: string): Promise<void> {
  try {
    await link(temporary, target).catch(async (error: unknown) => {
      if (!NO_HARD_LINKS.has(errorCode(error) ?? '')) throw error;
      await copyFile(temporary, target, constants.COPYFILE_EXCL);
    });
  } catch (error) {
    throw errorCode(error) === 'EEXIST' ? new NameTaken(target) : error;
  }
}

/** Makes a folder's new names survive a power loss, on platforms that can. */
export async function syncFolder(path: string): Promise<void> {
  try {
    const folder = await open(path, 'r');
    await folder.sync().finally(() => folder.close());
  } catch {
    // A platform that cannot open or flush a folder keeps its names in its own way.
  }
}

async function writeAndClose(
  file: FileHandle,
  data: string | Uint8Array,
  beforeEnd?: () => Promise<void> | undefined,
): Promise<void> {
  try {
    await file.writeFile(data);
    await beforeEnd?.();
    await file.sync();
  } finally {
    await file.close();
  }
}

async function discard(path: string): Promise<void> {
  // A leftover starts with a dot and is listed nowhere; the first failure is the one worth reporting.
  await rm(path, { force: true }).catch(() => undefined);
}
