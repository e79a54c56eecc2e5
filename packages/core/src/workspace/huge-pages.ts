// A log or a dump that somebody named a page. Its document, its history and every window would each hold it several
// times over, so it is kept, moved and deleted like any other file, and only its start is read.
import { closeSync, openSync, readSync, statSync } from 'node:fs';
import { isPagePath, pageBasename } from '@corvelane/protocol';
import type { FileStore } from '@corvelane/storage';

export const LARGEST_PAGE_BYTES = 20_000_000;

export function isHugePage(files: FileStore, path: string): boolean {
  try {
    return isPagePath(path) && statSync(files.abs(path)).size > LARGEST_PAGE_BYTES;
  } catch {
    // Whoever goes on to read it learns what is wrong.
    return false;
  }
}

export function refuseHugePage(files: FileStore, path: string): void {
  if (!isHugePage(files, path)) return;
  throw new Error(
    `“${pageBasename(path)}” is larger than ${LARGEST_PAGE_BYTES / 1e6} MB, too large to open as a page.`,
  );
}

export function startOfHugePage(files: FileStore, path: string): string {
  const start = Buffer.allocUnsafe(500_000);
  const file = openSync(files.abs(path), 'r');
  try {
    return start.toString('utf8', 0, readSync(file, start));
  } finally {
    closeSync(file);
  }
}
