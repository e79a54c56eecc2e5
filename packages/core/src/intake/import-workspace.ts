import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isDocumentPath, withoutTrailingSlash, type Actor, type ImportKind } from '@corvelane/protocol';
import { canonicalResource } from '@corvelane/protocol/model/paths/canonical-resource';
import { backslashSentence } from '@corvelane/protocol/model/paths/path-records';
import { TEAM_SCHEME } from '@corvelane/protocol/model/paths/paths';
import { reasonInWords } from '@corvelane/protocol/util/system-reason';
import type { FileStore } from '@corvelane/storage';
import { rewriteAssetLinks } from '../links/asset-links.ts';
import { planMoves, rewriteLinksForMoves } from '../links/wiki-links.ts';
import { importItems, isZip, wrappedFolder, type ImportItem } from './import-items.ts';

/** What an import needs of the engine. */
export interface ImportTarget {
  readonly files: Pick<FileStore, 'abs' | 'exists' | 'writeBinary'>;
  readonly pageWrite: (path: string, text: string, actor: Actor) => Promise<unknown>;
  /** Knows what stands in the workspace already, which imported links must not come to lead to. */
  readonly index?: { allDocumentPaths(): string[] };
}

export interface ImportSource {
  kind: ImportKind;
  /** A folder, or a zip that Notion made. */
  path: string;
  /** The workspace folder that everything lands in; the content's root without one. */
  destination?: string | undefined;
}

interface ImportOptions {
  /** Only counts. */
  dryRun?: boolean | undefined;
  onProgress?: ((done: number, total: number, name: string) => void) | undefined;
  shouldCancel?: (() => boolean) | undefined;
}

interface ImportResult {
  kind: ImportKind;
  pages: number;
  assets: number;
  /** Places that were taken, and so were left alone. */
  skipped: string[];
  errors: { path: string; message: string }[];
  cancelled: boolean;
  total: number;
}

const IMPORT_ACTOR: Actor = { kind: 'user', id: 'local', displayName: 'Import' };
const NOTION_NAME = /\s[0-9a-f]{32}(?:\.\w+)?$/i;

/** Guesses which program a collection of notes comes from. */
export async function detectImportKind(path: string): Promise<ImportKind> {
  if (isZip(path)) return 'notion';
  const found = kindByNames(await namesIn(path));
  if (found) return found;
  const inner = await wrappedFolder(path).catch(() => '');
  return (inner && kindByNames(await namesIn(join(path, inner)))) || 'markdown';
}

const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(() => []);

function kindByNames(names: readonly string[]): ImportKind | null {
  if (names.includes('.obsidian')) return 'obsidian';
  if (names.includes('logseq') || (names.includes('journals') && names.includes('pages'))) return 'logseq';
  return names.some((name) => NOTION_NAME.test(name)) ? 'notion' : null;
}

/** Copies a collection of notes into the workspace. What stands there already is never replaced. */
export async function importWorkspace(
  engine: ImportTarget,
  { kind, path, destination = '' }: ImportSource,
  { dryRun = false, onProgress, shouldCancel }: ImportOptions = {},
): Promise<ImportResult> {
  const items = await importItems(
    kind,
    path,
    ['', TEAM_SCHEME].map((tree) => engine.files.abs(tree)),
  );
  const linksOf = await followLinks(engine, destination, items);
  const result: ImportResult = {
    kind,
    pages: 0,
    assets: 0,
    skipped: [],
    errors: [],
    cancelled: false,
    total: items.length,
  };
  const write = async (item: ImportItem, target: string): Promise<void> => {
    const content = await item.content();
    if (typeof content === 'string') await engine.pageWrite(target, linksOf(item, content), IMPORT_ACTOR);
    else await engine.files.writeBinary(target, content);
  };
  let done = 0;
  const take = async (item: ImportItem): Promise<void> => {
    try {
      const target = contentPath(destination, item.target);
      if (await engine.files.exists(target)) result.skipped.push(target);
      else {
        if (!dryRun) await write(item, target);
        result[item.isPage ? 'pages' : 'assets'] += 1;
      }
    } catch (error) {
      result.errors.push({ path: item.name, message: reasonInWords(error) });
    }
    done += 1;
    onProgress?.(done, items.length, item.name);
  };
  while (done < items.length) {
    if (shouldCancel?.()) {
      result.cancelled = true;
      break;
    }
    await Promise.all(items.slice(done, done + togetherAfter(done)).map(take));
  }
  return result;
}

/**
 * Writing is mostly waiting for the disk, so many go together; the first ones go alone, for somebody who sees them arrive
 * and changes their mind.
 */
const togetherAfter = (done: number): number => Math.min(Math.max(1, done >> 2), 16);

const placeBelow = (destination: string, target: string): string =>
  destination ? `${withoutTrailingSlash(destination)}/${target}` : target;

/** Lets the links of a page lead to what they led to in the collection, wherever that lands and whatever stands there. */
async function followLinks(
  { index }: ImportTarget,
  destination: string,
  items: readonly ImportItem[],
): Promise<(page: ImportItem, text: string) => string> {
  // Of two that had the same name in links the first one is meant.
  const moves = new Map(
    items.toReversed().map(({ linkedAs, target }) => [linkedAs, placeBelow(destination, target)] as const),
  );
  const documents = new Map(Array.from(moves).filter(([path]) => isDocumentPath(path)));
  const plan = await planMoves(documents, [...documents.keys()], index?.allDocumentPaths());
  return ({ linkedAs, target }, text) => {
    const page = { fromPage: linkedAs, toPage: placeBelow(destination, target), moves };
    return rewriteAssetLinks(rewriteLinksForMoves(text, plan, page).markdown, page).markdown;
  };
}

/** Names come from outside: one that led to an agent, a skill or the app's own files would do more than add a note. */
function contentPath(destination: string, target: string): string {
  const path = canonicalResource(placeBelow(destination, target));
  if (path !== null) return path;
  throw new Error(
    target.includes('\\') ? backslashSentence(target) : `${target} is not a place for a file in this workspace.`,
  );
}
