/*
 * Walks a folder tree and adds up its files and bytes, or its pages. Each level starts its
 * subfolders and file checks together and adds up once `Promise.all` has them, so a total is ready
 * only when everything below it is. A folder that cannot be read becomes an empty list, so one
 * failure does not reject the whole count.
 */
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isPagePath } from '@corvelane/protocol/model/paths/paths';

interface FolderSize {
  files: number;
  bytes: number;
}

/** Counts the files of a folder. What cannot be read counts as nothing. */
export async function folderSize(folder: string, except?: string): Promise<FolderSize> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const sizes = entries
    .filter(({ name }) => name !== except)
    .map(async (entry): Promise<FolderSize> => {
      const path = join(folder, entry.name);
      // `except` is not handed down: it leaves out a name directly in the starting folder, while
      // the same name deeper still counts.
      if (entry.isDirectory()) return folderSize(path);
      return entry.isFile() ? { files: 1, bytes: await fileSize(path) } : { files: 0, bytes: 0 };
    });
  const total = { files: 0, bytes: 0 };
  for (const { files, bytes } of await Promise.all(sizes)) {
    total.files += files;
    total.bytes += bytes;
  }
  return total;
}

export const fileSize = (path: string): Promise<number> =>
  stat(path).then(
    ({ size }) => size,
    () => 0,
  );

/** Counts the pages that a person sees. */
export async function countPages(folder: string): Promise<number> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const counts = entries
    .filter(({ name }) => !name.startsWith('.'))
    .map(async (entry) =>
      entry.isDirectory() ? countPages(join(folder, entry.name)) : Number(isPagePath(entry.name)),
    );
  let pages = 0;
  for (const count of await Promise.all(counts)) pages += count;
  return pages;
}
