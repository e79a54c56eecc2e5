import { readdir, readFile, stat } from 'node:fs/promises';
import { extname, join } from 'node:path';
import {
  indexWikiLinkTargets,
  isDocumentPath,
  safeFileName,
  wikiTargetFor,
  type ImportKind,
} from '@corvelane/protocol';
import { canonicalResource } from '@corvelane/protocol/model/paths/canonical-resource';
import { readableText } from '@corvelane/protocol/util/file-text';
import { hiddenFromListing } from '@corvelane/storage';
import { openZip } from '@corvelane/storage/archive/zip-entries';
import { resolveAssetDest } from '../links/asset-links.ts';
import { relativeLink, uniqueAttachmentName } from '../workspace/attachments.ts';
import { fixLogseqAssetLinks, logseqFileToPath, logseqToPage } from './logseq.ts';
import { markdownPageName } from './markdown-page-name.ts';
import { notionBodyToPage, notionPlaces, stripNotionId, type NotionTarget } from './notion.ts';

export interface ImportItem {
  /** What the source calls it. */
  name: string;
  /** Where the collection's own links look for it. */
  linkedAs: string;
  /** Its place below the import's destination. */
  target: string;
  isPage: boolean;
  /** A page's text here, or a file's bytes. */
  content(): Promise<string | Uint8Array>;
}

interface SourceFile {
  name: string;
  read: () => Promise<Uint8Array> | Uint8Array;
}

export const isZip = (path: string): boolean => extname(path).toLowerCase() === '.zip';

/**
 * Everything that an import would write, in order. Nothing is read yet but names. The workspace's own folders, which may
 * lie in the source, are passed over.
 */
export async function importItems(
  kind: ImportKind,
  source: string,
  own: readonly string[] = [],
): Promise<ImportItem[]> {
  if (kind === 'notion' && isZip(source)) return notionItems(filesOfArchive(await readFile(source)));
  const found = await stat(source).catch(() => null);
  if (!found?.isDirectory()) throw new Error(`not a folder: ${source}`);
  // The folders of a graph have their meaning by where they stand in it.
  const inner = kind === 'logseq' ? await wrappedFolder(source) : '';
  const files = (await walkFiles(join(source, inner), own)).map((name): SourceFile => ({
    name,
    read: () => readFile(join(source, inner, name)),
  }));
  return kind === 'notion' ? notionItems(files) : plainItems(kind, files, inner);
}

const LOGSEQ_FOLDERS = new Set(['pages', 'journals', 'assets', 'logseq']);

/** Unpacking an archive often makes a folder around the one that is meant. Answers the way in, with a slash at its end. */
export async function wrappedFolder(folder: string, way = ''): Promise<string> {
  const entries = await readdir(join(folder, way), { withFileTypes: true });
  const [only, ...others] = entries.filter(({ name }) => !name.startsWith('.'));
  if (!only?.isDirectory() || others.length > 0 || LOGSEQ_FOLDERS.has(only.name)) return way;
  return wrappedFolder(folder, `${way}${only.name}/`);
}

/** What each kind of collection makes of a page: where its links look for it, and its text there. */
const PAGES = {
  obsidian: { place: (path: string) => path, text: (text: string) => text },
  markdown: { place: (path: string) => path, text: (text: string) => text },
  logseq: {
    place: (path: string) => logseqFileToPath(path.replace(/^pages\//, '').replace(/^journals\//, 'Journals/')),
    text: (text: string, place: string) => fixLogseqAssetLinks(logseqToPage(text), place.split('/').length - 1),
  },
};

function plainItems(kind: keyof typeof PAGES, files: readonly SourceFile[], inner: string): ImportItem[] {
  const placeFor = freePlaces();
  const { place, text } = PAGES[kind];
  return files.map(({ name, read }) => {
    const pageName = markdownPageName(name);
    const wanted = pageName === null ? name : place(pageName);
    // In a folder on this computer it is part of a name, and parts no folders.
    const free = placeFor(wanted.replaceAll('\\', ' '), pageName !== null);
    const content = async () => (pageName === null ? read() : text(readableText(await read()), free));
    return { name: inner + name, linkedAs: wanted, target: inner + free, isPage: pageName !== null, content };
  });
}

/** Gives each file a place of its own. Two may come to the same, such as "Plan.md" and "Plan.markdown". */
function freePlaces(): (wanted: string, isMended: boolean) => string {
  const taken = new Set<string>();
  return (wanted, isMended) => {
    const free = uniqueAttachmentName(isMended ? withSafeName(wanted) : wanted, (path) => taken.has(path));
    taken.add(free);
    return free;
  };
}

/** Other programs allow signs in names that some systems refuse. Links are compared without them. */
function withSafeName(path: string): string {
  const start = path.lastIndexOf('/') + 1;
  try {
    return path.slice(0, start) + safeFileName(path.slice(start));
  } catch {
    return path;
  }
}

function notionItems(files: readonly SourceFile[]): ImportItem[] {
  const placeFor = freePlaces();
  const wanted = notionPlaces(files.map(({ name }) => markdownPageName(name) ?? name));
  // An archive may name places outside the content. Those names stay as they are, and are refused.
  const isMended = (name: string, place: string): boolean =>
    markdownPageName(name) !== null && canonicalResource(place) !== null;
  const places = new Map(Array.from(wanted, ([name, place]) => [name, placeFor(place, isMended(name, place))]));
  const documents = indexWikiLinkTargets([...places.values()].filter(isDocumentPath));
  return files.map(({ name, read }) => {
    const pageName = markdownPageName(name);
    const target = places.get(pageName ?? name)!;
    const find = (path: string): NotionTarget | undefined => {
      const place = places.get(resolveAssetDest(name, path) ?? '');
      return place === undefined
        ? undefined
        : { path: relativeLink(target, place), title: wikiTargetFor(place, documents) };
    };
    const title = stripNotionId(name.slice(name.lastIndexOf('/') + 1)).replace(/\.(?:md|markdown)$/i, '');
    const content = async () =>
      pageName === null ? read() : notionBodyToPage(readableText(await read()), title, find);
    return { name, linkedAs: target, target, isPage: pageName !== null, content };
  });
}

/** A name that begins with a dot, anywhere in the path. */
const HIDDEN = /(?:^|\/)\.(?!\.?\/)/;

function filesOfArchive(bytes: Uint8Array): SourceFile[] {
  try {
    return filesInZip(bytes);
  } catch (cause) {
    throw new Error('That archive is damaged. Export it again.', { cause });
  }
}

function filesInZip(bytes: Uint8Array, mayHoldArchives = true): SourceFile[] {
  const { names, read } = openZip(bytes);
  const shown = names.filter((name) => !HIDDEN.test(name));
  // Larger exports come as archives within the archive.
  if (mayHoldArchives && shown.length > 0 && shown.every(isZip)) {
    return shown.flatMap((name) => filesInZip(read(name), false));
  }
  return shown.map((name) => ({ name, read: () => read(name) }));
}

/**
 * The files below a folder, by their paths in it. What no workspace would show, links and the given folders are passed
 * over. A folder that may not be read is listed like a file, and is told of when that cannot be read either.
 */
async function walkFiles(folder: string, without: readonly string[], below = ''): Promise<string[]> {
  const files: string[] = [];
  for (const entry of await readdir(join(folder, below), { withFileTypes: true })) {
    if (hiddenFromListing(entry.name)) continue;
    const path = below + entry.name;
    if (without.includes(join(folder, path))) continue;
    if (entry.isDirectory()) files.push(...(await walkFiles(folder, without, `${path}/`).catch(() => [path])));
    else if (entry.isFile()) files.push(path);
  }
  return files;
}
