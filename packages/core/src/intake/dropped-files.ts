import type { Dirent } from 'node:fs';
import { lstat, readdir, readFile, realpath } from 'node:fs/promises';
import { basename, isAbsolute, join, relative, sep } from 'node:path';
import {
  FOLDER_CYCLE,
  isCanvasPath,
  NOT_A_FILE,
  safeFileName,
  UNSAFE_FILE_NAME,
  type FailedPage,
} from '@corvelane/protocol';
import { readableText } from '@corvelane/protocol/util/file-text';
import { failedPageCode, hiddenFromListing, type FileStore } from '@corvelane/storage';
import { LARGEST_PAGE_BYTES } from '../workspace/huge-pages.ts';
import { namesIn, writeUnderFreeName } from './write-under-free-name.ts';
import { markdownPageName } from './markdown-page-name.ts';

/** Where dropped files go. All of these create only, and refuse a taken name with `NameTaken`. */
export interface DropTarget {
  files: Pick<FileStore, 'abs' | 'readDir'>;
  /** Writes a page or a canvas, so that it has a history from the start. */
  writeDocument: (path: string, text: string) => Promise<void>;
  copyFile: (source: string, path: string) => Promise<void>;
  makeFolder: (path: string) => Promise<void>;
}

interface DropResult {
  /** The workspace paths of all files that were written. */
  imported: string[];
  /** Sources that were not copied, by their paths on this computer. */
  failed: FailedPage[];
}

const FILES_AT_ONCE = 16;

class NotCopied extends Error {
  readonly code: string;
  constructor(code: string) {
    super(code);
    this.code = code;
  }
}

interface Place {
  folder: string;
  taken: Set<string>;
}

/** Copies files and folders from anywhere on this computer into a workspace folder, under names free there. */
export async function copyDroppedFiles(
  target: DropTarget,
  sources: readonly string[],
  folder: string,
): Promise<DropResult> {
  const failed: FailedPage[] = [];
  const targetOnDisk = await realpath(target.files.abs(folder));
  const items: Item[] = [];
  for (const source of sources) {
    await reporting(source, failed, async () => {
      const kind = await kindOf(source);
      if (!kind) throw new NotCopied(NOT_A_FILE);
      if (kind === 'folder' && isInside(targetOnDisk, await realpath(source))) throw new NotCopied(FOLDER_CYCLE);
      const name = nameFor(source);
      if (hiddenFromListing(name)) throw new NotCopied(UNSAFE_FILE_NAME);
      items.push({ source, name, kind });
    });
  }
  const place = { folder, taken: await namesIn(target.files, folder) };
  return { imported: await copyAll(target, items, place, failed), failed };
}

interface Item {
  source: string;
  name: string;
  kind: 'file' | 'folder';
}

/** Files go in groups, since each spends most of its time waiting for the disk; folders one after another. */
async function copyAll(
  target: DropTarget,
  items: readonly Item[],
  place: Place,
  failed: FailedPage[],
): Promise<string[]> {
  const copyOne = async (item: Item): Promise<string[]> =>
    (await reporting(item.source, failed, () => copy(target, item, place, failed))) ?? [];
  const imported: string[][] = [];
  const files = items.filter(({ kind }) => kind === 'file');
  for (let at = 0; at < files.length; at += FILES_AT_ONCE) {
    imported.push(...(await Promise.all(files.slice(at, at + FILES_AT_ONCE).map(copyOne))));
  }
  for (const folder of items.filter(({ kind }) => kind === 'folder')) imported.push(await copyOne(folder));
  return imported.flat();
}

async function copy(
  target: DropTarget,
  { source, name, kind }: Item,
  place: Place,
  failed: FailedPage[],
): Promise<string[]> {
  const write = (as: string, create: (path: string) => Promise<void>): Promise<string> =>
    writeUnderFreeName(as, kind === 'folder', place.folder, place.taken, create);

  if (kind === 'folder') {
    const children = await readdir(source, { withFileTypes: true });
    const folder = await write(name, (path) => target.makeFolder(path));
    const items: Item[] = [];
    for (const child of children) {
      const path = join(source, child.name);
      await reporting(path, failed, () => void items.push(...childItems(path, child)));
    }
    return copyAll(target, items, { folder, taken: new Set<string>() }, failed);
  }
  const documentName = markdownPageName(name) ?? (isCanvasPath(name) ? name : null);
  if (documentName) {
    const create = async (path: string): Promise<void> =>
      !isCanvasPath(path) && (await lstat(source)).size > LARGEST_PAGE_BYTES
        ? target.copyFile(source, path)
        : target.writeDocument(path, readableText(await readFile(source)));
    return [await write(documentName, create)];
  }
  return [await write(name, (path) => target.copyFile(source, path))];
}

/** What nobody dropped by itself is passed over in silence when it is hidden, a link or a device. */
function childItems(source: string, entry: Dirent): Item[] {
  const kind = entry.isDirectory() ? 'folder' : entry.isFile() ? 'file' : null;
  if (!kind || hiddenFromListing(entry.name)) return [];
  const name = nameFor(source);
  return hiddenFromListing(name) ? [] : [{ source, name, kind }];
}

async function reporting<T>(source: string, failed: FailedPage[], work: () => Promise<T> | T): Promise<T | undefined> {
  try {
    return await work();
  } catch (error) {
    failed.push({ path: source, code: error instanceof NotCopied ? error.code : failedPageCode(error) });
    return undefined;
  }
}

async function kindOf(source: string): Promise<Item['kind'] | null> {
  const found = await lstat(source);
  if (found.isDirectory()) return 'folder';
  return found.isFile() ? 'file' : null;
}

function nameFor(source: string): string {
  try {
    return safeFileName(basename(source).normalize('NFC'));
  } catch {
    throw new NotCopied(UNSAFE_FILE_NAME);
  }
}

function isInside(path: string, folder: string): boolean {
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
