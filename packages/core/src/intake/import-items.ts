import { readdir, readFile, stat } from 'node:fs/promises';
import { extname, join } from 'node:path';
import type { ImportKind } from '@corvelane/protocol';
import { importedText } from '../formats/decode-text.ts';
import { fixLogseqAssetLinks, logseqFileToPath, logseqToPage } from './logseq.ts';
import { markdownPageName } from './markdown-page-name.ts';
import { notionBodyToPage, stripNotionIds } from './notion.ts';
import { openZip } from '@corvelane/storage/archive/zip-entries';

export interface ImportItem {
  /** What the source calls it. */
  name: string;
  /** Its place below the import's destination. */
  target: string;
  isPage: boolean;
  /** A page's text here, or a file's bytes. */
  content(): Promise<string | Uint8Array>;
}

/** What each kind of collection makes of a page: its new place, and its text there. */
const PAGES: Record<ImportKind, { place: (path: string) => string; text: (text: string, target: string) => string }> = {
  obsidian: { place: (path) => path, text: (text) => text },
  markdown: { place: (path) => path, text: (text) => text },
  logseq: {
    place: (path) => logseqFileToPath(path.replace(/^pages\//, '').replace(/^journals\//, 'Journals/')),
    text: (text, target) => fixLogseqAssetLinks(logseqToPage(text), target.split('/').length - 1),
  },
  notion: {
    place: stripNotionIds,
    text: (text, target) => notionBodyToPage(text, titleOf(target)),
  },
};

export const isZip = (path: string): boolean => extname(path).toLowerCase() === '.zip';

/** Everything that an import would write, in order. Nothing is read yet but names. */
export async function importItems(kind: ImportKind, source: string): Promise<ImportItem[]> {
  if (kind === 'notion' && isZip(source)) return zipItems(await readFile(source));
  const found = await stat(source).catch(() => null);
  if (!found?.isDirectory()) throw new Error(`not a folder: ${source}`);
  return (await walkFiles(source)).map((name) => itemOf(kind, name, () => readFile(join(source, name))));
}

function itemOf(kind: ImportKind, name: string, read: () => Promise<Uint8Array>): ImportItem {
  const pageName = markdownPageName(name);
  if (pageName === null) {
    const target = kind === 'notion' ? stripNotionIds(name) : name;
    return { name, target, isPage: false, content: read };
  }
  const { place, text } = PAGES[kind];
  const target = place(pageName);
  return { name, target, isPage: true, content: async () => text(importedText(await read()), target) };
}

/** A name that begins with a dot, anywhere in the path. */
const HIDDEN = /(?:^|\/)\.(?!\.?\/)/;

function zipItems(bytes: Uint8Array, mayHoldArchives = true): ImportItem[] {
  const { names, read } = openZip(bytes);
  const shown = names.filter((name) => !HIDDEN.test(name));
  // Larger exports come as archives within the archive.
  if (mayHoldArchives && shown.length > 0 && shown.every(isZip)) {
    return shown.flatMap((name) => zipItems(read(name), false));
  }
  return shown.map((name) => itemOf('notion', name, async () => read(name)));
}

const titleOf = (path: string): string => path.slice(path.lastIndexOf('/') + 1).replace(/\.md$/i, '');

/** The files below a folder, by their paths in it. Hidden ones and links are passed over. */
export async function walkFiles(folder: string, below = ''): Promise<string[]> {
  const files: string[] = [];
  for (const entry of await readdir(join(folder, below), { withFileTypes: true })) {
    if (entry.name.startsWith('.')) continue;
    const path = below + entry.name;
    if (entry.isDirectory()) files.push(...(await walkFiles(folder, `${path}/`)));
    else if (entry.isFile()) files.push(path);
  }
  return files;
}
