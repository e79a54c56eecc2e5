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
import { failedPageCode, hiddenFromListing, type FileStore } from '@corvelane/storage';
import { decodeText } from '../formats/decode-text.ts';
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

export interface DropResult {
  /** The workspace paths of all files that were written. */
  imported: string[];
  /** Sources that were not copied, by their paths on this computer. */
  failed: FailedPage[];
}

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
  const result: DropResult = { imported: [], failed: [] };
  const targetOnDisk = await realpath(target.files.abs(folder));
  const place = { folder, taken: await namesIn(target.files, folder) };
  for (const source of sources) {
    await reporting(source, result, async () => {
      const kind = await kindOf(source);
      if (!kind) throw new NotCopied(NOT_A_FILE);
      if (kind === 'folder' && isInside(targetOnDisk, await realpath(source))) throw new NotCopied(FOLDER_CYCLE);
      const name = nameFor(source);
      if (hiddenFromListing(name)) throw new NotCopied(UNSAFE_FILE_NAME);
      await copy(target, { source, name, kind }, place, result);
    });
  }
  return result;
}

interface Item {
  source: string;
  name: string;
  kind: 'file' | 'folder';
}

async function copy(target: DropTarget, { source, name, kind }: Item, place: Place, result: DropResult): Promise<void> {
  const write = (as: string, create: (path: string) => Promise<void>): Promise<string> =>
    writeUnderFreeName(as, kind === 'folder', place.folder, place.taken, create);

  if (kind === 'folder') {
    const children = await readdir(source);
    const folder = await write(name, (path) => target.makeFolder(path));
    const inside = { folder, taken: new Set<string>() };
    for (const child of children) await copyChild(target, join(source, child), inside, result);
    return;
  }
  const documentName = markdownPageName(name) ?? (isCanvasPath(name) ? name : null);
  if (documentName) {
    const text = decodeText(await readFile(source));
    result.imported.push(await write(documentName, (path) => target.writeDocument(path, text)));
  } else {
    result.imported.push(await write(name, (path) => target.copyFile(source, path)));
  }
}

/** What nobody dropped by itself is passed over in silence when it is hidden, a link or a device. */
async function copyChild(target: DropTarget, source: string, place: Place, result: DropResult): Promise<void> {
  if (hiddenFromListing(basename(source))) return;
  await reporting(source, result, async () => {
    const kind = await kindOf(source);
    const name = kind && nameFor(source);
    if (name && !hiddenFromListing(name)) await copy(target, { source, name, kind }, place, result);
  });
}

async function reporting(source: string, result: DropResult, work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    result.failed.push({ path: source, code: error instanceof NotCopied ? error.code : failedPageCode(error) });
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
