// Open pages and the names that they stand at. A page is its name: whatever stands under the name is the page, and only
// when the name is empty is the file looked for elsewhere. This is the one place that hears that a path went, came back
// or moved, and tells everybody who keeps something under it.
import { documentBasename, isPagePath } from '@corvelane/protocol';
import type { PagePlace } from '@corvelane/protocol/ipc/doc-channel';
import { freePath } from '../../workspace/free-names.ts';
import { folderIsThere } from '../folder-there.ts';
import type { EngineState, LiveDocument } from '../state.ts';
import { fileAt, folderOf } from '../writing/disk-text.ts';
import { scheduleRender, standsAt } from './open-pages.ts';

/** Programs often replace a file by removing it first. */
export const GRACE_MS = 350;
const NEXT_LOOK_MS = 5000;

/** Editors hear of each change of a page's place once. The cloud has no use for a page that is gone. */
export function tellPlace(engine: EngineState, document: LiveDocument, place: PagePlace, isRenamed = false): void {
  const before = document.place;
  if (before === place && !isRenamed) return;
  document.place = place;
  engine.docPlace.emit(document);
  if ((before === 'gone') === (place === 'gone')) return;
  const { path, shadow } = document;
  engine.documents.emit({ kind: place === 'gone' ? 'closed' : 'opened', path, shadow });
}

/** An open page's file is gone. Its text stays with its editors, and nothing is written until the name is taken again. */
export function went(engine: EngineState, document: LiveDocument): void {
  const { at, adrift } = engine.pages;
  // What was just typed belongs to the history of this name.
  engine.checkpoints.flushAll();
  if (at.get(document.path) === document) at.delete(document.path);
  adrift.set(document.path, document);
  setTimeout(() => lookAgain(engine, document), GRACE_MS).unref();
}

function lookAgain(engine: EngineState, document: LiveDocument): void {
  if (document.isOver || standsAt(engine, document) !== null) return;
  if (!folderIsThere(engine)) setTimeout(() => lookAgain(engine, document), NEXT_LOOK_MS).unref();
  else if (land(engine, document.path) !== document) tellPlace(engine, document, 'gone');
}

/**
 * Whoever is about to work on a path calls this first: when a file stands there again, the page that waited for it takes
 * its place, and takes in the text with the next write. Answers the page open there.
 */
export function land(engine: EngineState, path: string): LiveDocument | undefined {
  const { at, adrift } = engine.pages;
  const waiting = adrift.get(path);
  const file = waiting && !at.has(path) ? fileAt(engine, path) : null;
  if (!waiting || file === null) return at.get(path);
  adrift.delete(path);
  at.set(path, waiting);
  waiting.file = file;
  waiting.folder = folderOf(engine, path);
  waiting.deleted = null;
  tellPlace(engine, waiting, 'here');
  scheduleRender(engine, waiting);
  return waiting;
}

/** Its name was wanted for a file that then did not come. */
export function standAgain({ pages }: EngineState, document: LiveDocument): void {
  const { path } = document;
  if (!document.makesFile || pages.adrift.get(path) !== document || pages.at.has(path)) return;
  pages.adrift.delete(path);
  pages.at.set(path, document);
}

/**
 * The person wants a page written that is not: at once, or, when it is gone, where it was or beside the page that has its
 * name now.
 */
export async function putBack(engine: EngineState, handle: string): Promise<void> {
  const { at, adrift, byHandle } = engine.pages;
  const document = byHandle.get(handle);
  if (!document) return;
  if (land(engine, document.path) === document) return document.write();
  const mine = adrift.get(document.path) === document;
  const isTaken = (path: string): boolean =>
    at.has(path) || (adrift.has(path) && !(mine && path === document.path)) || fileAt(engine, path) !== null;
  const path = await freePath(document.path, isTaken);
  if (document.isOver || standsAt(engine, document) !== null || isTaken(path)) return;
  if (mine) adrift.delete(document.path);
  const isRenamed = path !== document.path;
  document.path = path;
  document.file = null;
  document.makesFile = true;
  document.deleted = null;
  at.set(path, document);
  tellPlace(engine, document, 'here', isRenamed);
  scheduleRender(engine, document);
}

/** Whether the file at a path is that of an open page: by itself, or by its name in the folder that the page was in. */
export function isFileOf(engine: EngineState, page: LiveDocument, path: string): boolean {
  const file = fileAt(engine, path);
  if (file === null || !isPagePath(path)) return false;
  if (file === page.file) return true;
  return documentBasename(path) === documentBasename(page.path) && folderOf(engine, path) === page.folder;
}

/** The open page whose file stands at this path now, because another program renamed it. */
export function cameFrom(engine: EngineState, path: string): string | null {
  const { at, adrift, all } = engine.pages;
  if (all.size === 0 || at.has(path)) return null;
  const hasName = (page: LiveDocument): boolean => at.get(page.path) === page || adrift.get(page.path) === page;
  const isMoved = (page: LiveDocument): boolean =>
    hasName(page) && isFileOf(engine, page, path) && fileAt(engine, page.path) === null;
  return [...all].find(isMoved)?.path ?? null;
}

/** A file belongs to the page at its name, whichever had it before. */
export function holdsFile(engine: EngineState, document: LiveDocument): void {
  const file = fileAt(engine, document.path);
  for (const other of engine.pages.all) if (other !== document && other.file === file) other.file = null;
  document.file = file;
  document.folder = folderOf(engine, document.path);
}

/** Takes along all that is kept under a path. Who waited for a file at the new name waits in vain. */
export async function carry(engine: EngineState, from: string, to: string, upTo?: number): Promise<void> {
  const { at, adrift, movedTo } = engine.pages;
  const displaced = at.get(to);
  if (displaced && from !== to) went(engine, displaced);
  movedTo.delete(to);
  movedTo.set(from, to);
  for (const pages of [at, adrift]) {
    const document = pages.get(from);
    if (!document) continue;
    pages.delete(from);
    document.path = to;
    document.folder = folderOf(engine, to);
    pages.set(to, document);
  }
  // What was typed a moment ago belongs to the history that moves along.
  engine.checkpoints.flushAll();
  engine.historyUpdates.add(`the new name of ${from}`, () => engine.checkpoints.renamePage(from, to, upTo));
  engine.indexUpdates.add(`the new name of ${from}`, () => {
    if (engine.index.knownMtime(from) !== null) engine.index.renamePage(from, to);
  });
  engine.indexUpdates.add(`the meaning of ${from}`, () => engine.semantic?.renamePage(from, to));
  engine.opened.moved(from, to);
  await engine.shadows.move(from, to);
}

/** A path that nothing stands at is found no more. */
export function unlist(engine: EngineState, path: string): void {
  engine.indexUpdates.add(`the index entry of ${path}`, () => engine.index.removePage(path));
  engine.indexUpdates.add(`the meaning of ${path}`, () => engine.semantic?.removePage(path));
  engine.opened.removed(path);
}

/**
 * Drops what was kept for a file in case it came back, unless it did. The saved document stays as long as an editor may
 * still offer its text.
 */
export async function forget(engine: EngineState, path: string, proposals: readonly string[]): Promise<void> {
  if (!folderIsThere(engine) || fileAt(engine, path) !== null) return;
  engine.historyUpdates.add(`the proposals for ${path}`, () =>
    engine.checkpoints.withdrawPending(path, 'all', proposals),
  );
  if (!engine.pages.adrift.has(path)) await engine.shadows.remove(path);
}
