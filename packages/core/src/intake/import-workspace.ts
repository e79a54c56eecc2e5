import { readdir } from 'node:fs/promises';
import { isDocumentPath, withoutTrailingSlash, type Actor, type ImportKind } from '@corvelane/protocol';
import { canonicalResource } from '@corvelane/protocol/model/paths/canonical-resource';
import { reasonOf, type FileStore } from '@corvelane/storage';
import { planMoves, rewriteLinksForMoves, type LinkMoves } from '../links/wiki-links.ts';
import { importItems, isZip, type ImportItem } from './import-items.ts';

/** What an import needs of the engine. */
export interface ImportTarget {
  readonly files: Pick<FileStore, 'exists' | 'writeBinary'>;
  readonly pageWrite: (path: string, text: string, actor: Actor) => Promise<unknown>;
}

export interface ImportSource {
  kind: ImportKind;
  /** A folder, or a zip that Notion made. */
  path: string;
  /** The workspace folder that everything lands in; the content's root without one. */
  destination?: string | undefined;
}

export interface ImportOptions {
  /** Only counts. */
  dryRun?: boolean | undefined;
  onProgress?: ((done: number, total: number, name: string) => void) | undefined;
  shouldCancel?: (() => boolean) | undefined;
}

export interface ImportResult {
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
  const names = await readdir(path).catch((): string[] => []);
  if (names.includes('.obsidian')) return 'obsidian';
  if (names.includes('logseq') || (names.includes('journals') && names.includes('pages'))) return 'logseq';
  return names.some((name) => NOTION_NAME.test(name)) ? 'notion' : 'markdown';
}

/** Copies a collection of notes into the workspace. What stands there already is never replaced. */
export async function importWorkspace(
  engine: ImportTarget,
  { kind, path, destination = '' }: ImportSource,
  { dryRun = false, onProgress, shouldCancel }: ImportOptions = {},
): Promise<ImportResult> {
  const items = await importItems(kind, path);
  const links = linksBelow(destination, items);
  const result: ImportResult = {
    kind,
    pages: 0,
    assets: 0,
    skipped: [],
    errors: [],
    cancelled: false,
    total: items.length,
  };
  for (const [index, item] of items.entries()) {
    if (shouldCancel?.()) {
      result.cancelled = true;
      break;
    }
    try {
      const target = contentPath(destination, item.target);
      if (await engine.files.exists(target)) result.skipped.push(target);
      else {
        const content = dryRun ? null : await item.content();
        if (typeof content === 'string') {
          await engine.pageWrite(
            target,
            rewriteLinksForMoves(content, links, { fromPage: item.target, toPage: target }).markdown,
            IMPORT_ACTOR,
          );
        } else if (content) await engine.files.writeBinary(target, content);
        result[item.isPage ? 'pages' : 'assets'] += 1;
      }
    } catch (error) {
      result.errors.push({ path: item.name, message: reasonOf(error) });
    }
    onProgress?.(index + 1, items.length, item.name);
  }
  return result;
}

const placeBelow = (destination: string, target: string): string =>
  destination ? `${withoutTrailingSlash(destination)}/${target}` : target;

/** Links that name a folder count from the collection's root, which is now a folder itself. */
function linksBelow(destination: string, items: readonly ImportItem[]): LinkMoves {
  const documents = destination ? items.map(({ target }) => target).filter(isDocumentPath) : [];
  return planMoves(new Map(documents.map((path) => [path, placeBelow(destination, path)])), documents);
}

/** Names come from outside: one that led to an agent, a skill or the app's own files would do more than add a note. */
function contentPath(destination: string, target: string): string {
  const path = canonicalResource(placeBelow(destination, target));
  if (path === null) throw new Error(`${target} is not a place for a file in this workspace.`);
  return path;
}
