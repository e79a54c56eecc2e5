import { ancestorFolders, isDocumentPath, isPagePath, parentPathOf } from '@corvelane/protocol';
import { ORIGIN_EXTERNAL } from '../../documents/shadow-doc.ts';
import { refreshIndex } from '../../search/open-index.ts';
import { embedLater } from '../../search/workspace-search.ts';
import { isHugePage, startOfHugePage } from '../../workspace/huge-pages.ts';
import { pageChanged, raisePageEvent, treeChanged } from '../announce.ts';
import { folderIsThere, wasEmptiedAtOnce } from '../folder-there.ts';
import { indexDocument } from '../indexing.ts';
import { lockPath, lockPaths } from '../locks.ts';
import { cameFrom, carry, forget, GRACE_MS, holdsFile, isFileOf, land, unlist, went } from '../pages/adrift.ts';
import { scheduleRender } from '../pages/open-pages.ts';
import { couldNotWrite, mergeOutsideText } from '../pages/render-page.ts';
import { stamp, type EngineState, type LiveDocument } from '../state.ts';
import { diskText, fileAt } from '../writing/disk-text.ts';
import { takeMark, takeOwnWrite } from './own-changes.ts';

/** Takes in a file that was made or changed on disk, unless the engine itself did it. */
export async function ingestExternalChange(
  engine: EngineState,
  path: string,
  seen: 'create' | 'update' = 'update',
): Promise<void> {
  const moved = takeMark(engine.own.renames, path);
  takeMark(engine.own.deletes, path);
  if (!isDocumentPath(path)) {
    const own = takeMark(engine.own.files, path) || moved;
    if (!own) raisePageEvent(engine, seen === 'create' ? 'page.created' : 'page.changed', path);
    treeChanged(engine, [path]);
    return;
  }
  const from = cameFrom(engine, path);
  if (from !== null) {
    await ingestExternalMove(engine, from, path);
    raisePageEvent(engine, 'page.created', path);
  }
  try {
    // A text read just before one of the engine's own writes would, taken in just after it, undo that write.
    await lockPath(engine, path, () => takeInDocument(engine, path, moved));
  } catch (error) {
    const open = engine.pages.at.get(path);
    if (!open) throw error;
    couldNotWrite(engine, open, error);
  }
}

function takeInDocument(engine: EngineState, path: string, moved: boolean): void {
  const open = land(engine, path);
  const text = textOf(engine, path);
  // Gone again: its next change is taken in as usual.
  if (text === null) return;
  const isOwn = takeOwnWrite(engine, path, text);
  if (open) {
    holdsFile(engine, open);
    if (!mergeOutsideText(engine, open, text)) return;
    indexDocument(engine, path, open.shadow.text());
    pageChanged(engine, path, 'external');
    if (!moved) raisePageEvent(engine, 'page.changed', path);
  } else {
    if (isOwn) return;
    announceTaken(engine, path, text, moved);
  }
  embedLater(engine, path);
}

export function announceTaken(engine: EngineState, path: string, text: string, quiet: boolean): void {
  const known = engine.index.knownMtime(path) !== null;
  indexDocument(engine, path, text);
  if (known) pageChanged(engine, path, 'external');
  else treeChanged(engine, [path]);
  if (!quiet) raisePageEvent(engine, known ? 'page.changed' : 'page.created', path);
}

function textOf(engine: EngineState, path: string): string | null {
  const isHuge = !engine.pages.at.has(path) && isHugePage(engine.files, path);
  return isHuge ? startOfHugePage(engine.files, path) : (diskText(engine, path)?.text ?? null);
}

export const ingestExternalDelete = (engine: EngineState, path: string): Promise<void> =>
  ingestDelete(engine, path, engine.outsideMoves);

/**
 * Takes in a file that went. What belongs to it is kept until a follower has looked for it under other names, or until
 * whoever removed it has had the time to put it back.
 */
export async function ingestDelete(
  engine: EngineState,
  path: string,
  installed: EngineState['outsideMoves'],
): Promise<void> {
  const own = takeMark(engine.own.deletes, path);
  const follower = own ? null : installed;
  if (await engine.files.disk.named(path)) return;
  if (!own && (!folderIsThere(engine) || wasEmptiedAtOnce(engine))) return;

  const tags = isDocumentPath(path) ? engine.index.tagsOfPage(path) : undefined;
  const gone = await lockPath(engine, path, async () => {
    if (await engine.files.disk.named(path)) return false;
    const open = engine.pages.at.get(path);
    if (open) went(engine, open);
    if (follower) {
      const document = isDocumentPath(path) ? await engine.shadows.loadState(path) : null;
      engine.left.set(path, { document, upTo: engine.checkpoints.latest() });
    }
    unlist(engine, path);
    return true;
  });
  if (!gone) return;
  // A page's new place is told after all that went with its folder, when its editors have long given it up.
  const open = engine.pages.adrift.get(path);
  const renamed = open && !follower ? await renamedTo(engine, open) : null;
  if (renamed !== null) await ingestExternalMove(engine, path, renamed);
  if (!own) raisePageEvent(engine, 'page.deleted', path, undefined, tags);
  treeChanged(engine, [path]);
  const proposals = engine.checkpoints.pendingOn(path);
  if (follower) {
    await follower(path).catch((error: unknown) => console.error(`${path} could not be looked for`, error));
    engine.left.delete(path);
    await forget(engine, path, proposals);
  } else {
    const forgetLater = (): void =>
      void forget(engine, path, proposals).catch(logged(`${path} could not be forgotten`));
    setTimeout(forgetLater, GRACE_MS).unref();
  }
}

/** Where an open page's file is now, if the page or a folder above it has got another name beside the old one. */
async function renamedTo(engine: EngineState, document: LiveDocument): Promise<string | null> {
  const { path } = document;
  const old = [...ancestorFolders(path), path].find((part) => fileAt(engine, part) === null);
  if (old === undefined) return null;
  const beside = await engine.files.readDir(parentPathOf(old));
  const places = beside.map((entry) => entry.path + path.slice(old.length));
  return places.find((place) => isFileOf(engine, document, place)) ?? null;
}

/** Takes in a rename made outside, when the file that left one path was found at another. */
export async function ingestExternalMove(engine: EngineState, from: string, to: string): Promise<void> {
  await lockPaths(engine, [from, to], async () => {
    const { at, adrift } = engine.pages;
    const hasLeft = fileAt(engine, from) === null;
    const upTo = engine.left.get(from)?.upTo;
    if (hasLeft && !at.has(to) && (at.has(from) || adrift.has(from))) {
      await carry(engine, from, to, upTo);
      engine.events.emit({ type: 'path.moved', from, to });
      land(engine, to);
      treeChanged(engine, [from, to]);
    } else {
      const kept = engine.left.get(from);
      const document = kept ? kept.document : await engine.shadows.loadState(from);
      if (document && isPagePath(from) && isPagePath(to)) await giveDocument(engine, to, document);
      if (hasLeft && !adrift.has(from)) await engine.shadows.remove(from);
      engine.historyUpdates.add(`the new name of ${from}`, () => engine.checkpoints.renamePage(from, to, upTo));
    }
    engine.left.delete(from);
  });
}

/**
 * A tab that opened the file under its new name made a document of its own, which beside the page's would hold the text
 * twice: the tab's text is taken out, the page's document put in, and the text set again as an edit of it.
 */
async function giveDocument(engine: EngineState, path: string, document: Uint8Array): Promise<void> {
  const open = engine.pages.at.get(path);
  if (!open) return engine.shadows.saveState(path, document);
  if (open.shadow.isRelatedTo(document)) return;
  const text = open.shadow.text();
  open.shadow.setText('', ORIGIN_EXTERNAL);
  open.shadow.applyUpdate(document, ORIGIN_EXTERNAL);
  open.shadow.setText(text, ORIGIN_EXTERNAL, stamp(engine));
}

/** Looks at everything again, when the watcher may have missed changes. */
export async function rescan(engine: EngineState): Promise<void> {
  if (!folderIsThere(engine)) return;
  await refreshIndex(engine.index, engine.files);
  for (const document of Array.from(engine.pages.all)) {
    await lockPath(engine, document.path, () => lookAt(engine, document)).catch(
      logged(`${document.path} could not be looked at again`),
    );
  }
  treeChanged(engine);
}

/** The person says that the files were deleted and not moved away. */
export async function believeEmptied(engine: EngineState): Promise<void> {
  engine.folder.isEmptied = false;
  await rescan(engine);
}

function lookAt(engine: EngineState, document: LiveDocument): void {
  if (land(engine, document.path) !== document) return;
  const standing = diskText(engine, document.path);
  if (standing) mergeOutsideText(engine, document, standing.text);
  else if (!document.makesFile) went(engine, document);
  // What could not be written meanwhile need not wait any longer.
  if (document.shadow.text() !== document.mirror.text) scheduleRender(engine, document);
}

const logged =
  (what: string) =>
  (error: unknown): void =>
    console.error(what, error);

/** Installs who looks for files that left their path; answers how to remove them again. */
export function followOutsideMoves(
  engine: EngineState,
  follower: NonNullable<EngineState['outsideMoves']>,
): () => void {
  engine.outsideMoves = follower;
  return () => {
    if (engine.outsideMoves === follower) engine.outsideMoves = null;
  };
}
