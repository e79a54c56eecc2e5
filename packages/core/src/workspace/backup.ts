import { constants, existsSync, type Dirent } from 'node:fs';
import { copyFile, lstat, mkdir, readdir, readlink, symlink, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { backup, DatabaseSync } from 'node:sqlite';
import { errorCode } from '@corvelane/protocol';
import { isUnreadable, SIDE_FILE_SUFFIXES } from '../db/migrations.ts';
import { APP_DIR } from './app-folder.ts';

const DATABASE_SUFFIX = '.db';
const ALL_PAGES = 2 ** 31 - 1;

/** Copies a workspace to a new folder, also while its engine runs and writes. */
export async function backupWorkspace(root: string, target: string): Promise<void> {
  const appDir = join(root, APP_DIR);
  const databases = await databasesIn(appDir);
  const live = new Set(databases.flatMap((name) => ['', ...SIDE_FILE_SUFFIXES].map((suffix) => name + suffix)));
  const isLive = (folder: string, { name }: Dirent): boolean => folder === appDir && live.has(name);
  await copyFolder(root, target, isLive);
  for (const name of databases) await snapshotDatabase(join(appDir, name), join(target, APP_DIR, name));
}

async function databasesIn(appDir: string): Promise<string[]> {
  if (!existsSync(appDir)) return [];
  const entries = await readdir(appDir, { withFileTypes: true });
  return entries.filter((entry) => entry.isFile() && entry.name.endsWith(DATABASE_SUFFIX)).map(({ name }) => name);
}

/** Writes a copy that holds all that was committed. A damaged database is copied as it is. */
export async function snapshotDatabase(source: string, destination: string): Promise<void> {
  // SQLite adds files of its own as soon as it looks.
  const present = ['', ...SIDE_FILE_SUFFIXES].filter((suffix) => existsSync(source + suffix));
  const db = new DatabaseSync(source, { readOnly: true });
  try {
    // In one go: after a write of the engine between two steps, SQLite would begin again.
    await backup(db, destination, { rate: ALL_PAGES });
  } catch (error) {
    if (!isUnreadable(error)) throw error;
    await Promise.all(present.map((suffix) => copyFile(source + suffix, destination + suffix)));
  } finally {
    db.close();
  }
}

type Test = (folder: string, entry: Dirent) => boolean;

async function copyFolder(folder: string, target: string, isLeftOut: Test): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true });
  await mkdir(target, { recursive: true });
  const [folders, files] = [true, false].map((wanted) =>
    entries.filter((entry) => entry.isDirectory() === wanted && !isLeftOut(folder, entry)),
  ) as [Dirent[], Dirent[]];
  await Promise.all(
    files.map((entry) =>
      unlessGone(join(folder, entry.name), (path) => copyEntry(entry, path, join(target, entry.name))),
    ),
  );
  for (const { name } of folders) {
    await unlessGone(join(folder, name), (path) => copyFolder(path, join(target, name), isLeftOut));
  }
}

async function copyEntry(entry: Dirent, source: string, target: string): Promise<void> {
  if (entry.isSymbolicLink()) return symlink(await readlink(source), target);
  // Pipes and sockets hold nothing to keep.
  if (!entry.isFile()) return;
  const { atime, mtime } = await lstat(source);
  await copyFile(source, target, constants.COPYFILE_FICLONE);
  await utimes(target, atime, mtime);
}

/** In a workspace at work, temporary files come and go between the look into a folder and the copy. */
async function unlessGone(source: string, copy: (source: string) => Promise<void>): Promise<void> {
  try {
    await copy(source);
  } catch (error) {
    // The target may be what is missing, such as a drive that was unplugged.
    const isGone = errorCode(error) === 'ENOENT' && (await lstat(source).catch(errorCode)) === 'ENOENT';
    if (!isGone) throw error;
  }
}
