import { isDocumentPath, isPagePath } from '@corvelane/protocol';
import { parseCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { encodeText } from '@corvelane/storage';
import { ORIGIN_EXTERNAL, YjsShadowDoc } from '../documents/shadow-doc.ts';
import type { WriteWitness } from '../history/rows.ts';
import { refreshIndex } from '../search/open-index.ts';
import { isHugePage, startOfHugePage } from '../workspace/huge-pages.ts';
import { pageChanged, raisePageEvent, treeChanged } from './announce.ts';
import { diskText } from './disk-text.ts';
import { discardDoc, mergeOutsideText } from './live-documents.ts';
import { lockPath, lockPaths } from './locks.ts';
import { markOwnWrite, takeMark, takeOwnWrite } from './own-changes.ts';
import { prepareAgain } from './prepared-edits.ts';
import { stamp, type EngineState } from './state.ts';
import { indexDocument, indexMeaning } from './indexing.ts';

/** Takes in a file that was made or changed on disk, unless the engine itself did it. */
export async function ingestExternalChange(
  engine: EngineState,
  path: string,
  seen: 'create' | 'update' = 'update',
): Promise<void> {
  const moved = takeMark(engine.selfRenames, path);
  takeMark(engine.selfDeletes, path);
  if (!isDocumentPath(path)) {
    const own = takeMark(engine.selfFileWrites, path) || moved;
    if (!own) raisePageEvent(engine, seen === 'create' ? 'page.created' : 'page.changed', path);
    treeChanged(engine, [path]);
    return;
  }
  // A text read just before one of the engine's own writes would, taken in just after it, undo that write.
  await lockPath(engine, path, () => takeInDocument(engine, path, moved));
}

async function takeInDocument(engine: EngineState, path: string, moved: boolean): Promise<void> {
  const text = textOf(engine, path);
  // Gone again: its next change is taken in as usual.
  if (text === null || takeOwnWrite(engine, path, text)) return;

  const open = engine.openDocs.get(path);
  if (open) {
    if (!mergeOutsideText(engine, open, text)) return;
    indexDocument(engine, path, open.shadow.text());
    pageChanged(engine, path, 'external');
    if (!moved) raisePageEvent(engine, 'page.changed', path);
    return;
  }
  announceTaken(engine, path, text, moved);
}

function announceTaken(engine: EngineState, path: string, text: string, quiet: boolean): void {
  const known = engine.index.knownMtime(path) !== null;
  indexDocument(engine, path, text);
  if (known) pageChanged(engine, path, 'external');
  else treeChanged(engine, [path]);
  if (!quiet) raisePageEvent(engine, known ? 'page.changed' : 'page.created', path);
}

function textOf(engine: EngineState, path: string): string | null {
  const isHuge = !engine.openDocs.has(path) && isHugePage(engine.files, path);
  return isHuge ? startOfHugePage(engine.files, path) : (diskText(engine, path)?.text ?? null);
}

export const ingestExternalDelete = (engine: EngineState, path: string): Promise<void> =>
  ingestDelete(engine, path, engine.outsideMoves);

/** Takes in a file that went. With a follower, what belongs to it is kept until it was looked for under other names. */
export async function ingestDelete(
  engine: EngineState,
  path: string,
  installed: EngineState['outsideMoves'],
): Promise<void> {
  const own = takeMark(engine.selfDeletes, path);
  const follower = own ? null : installed;
  if (await engine.files.disk.named(path)) return;

  let waiting: string[] = [];
  let tags: string[] | undefined;
  if (isDocumentPath(path)) {
    tags = engine.index.tagsOfPage(path);
    const gone = await lockPath(engine, path, async () => {
      if (await engine.files.disk.named(path)) return false;
      const open = engine.openDocs.get(path);
      // What was just typed belongs to the history before its mark is taken.
      if (open && follower) engine.checkpoints.flushAll();
      if (open) discardDoc(engine, open);
      if (follower) {
        const document = await engine.shadows.loadState(path);
        engine.left.set(path, { document, upTo: engine.checkpoints.latest() });
      }
      await engine.shadows.remove(path);
      waiting = leavingProposals(engine, path, follower !== null);
      engine.indexUpdates.add(`the index entry of ${path}`, () => engine.index.removePage(path));
      return true;
    });
    if (!gone) return;
    engine.indexUpdates.add(`the meaning of ${path}`, () => engine.semantic?.removePage(path));
    engine.opened.removed(path);
  } else {
    waiting = leavingProposals(engine, path, follower !== null);
    if (follower) engine.left.set(path, { document: null, upTo: engine.checkpoints.latest() });
  }
  if (!own) raisePageEvent(engine, 'page.deleted', path, undefined, tags);
  treeChanged(engine, [path]);
  if (follower) await letFollowerSpeak(engine, path, follower, waiting);
}

/** The proposals that wait on a file that went: withdrawn at once, unless the file may still be found. */
function leavingProposals(engine: EngineState, path: string, mayReturn: boolean): string[] {
  const waiting = engine.checkpoints.pendingOn(path);
  if (!mayReturn) engine.checkpoints.withdrawPending(path, 'all', waiting);
  return waiting;
}

async function letFollowerSpeak(
  engine: EngineState,
  path: string,
  follower: NonNullable<EngineState['outsideMoves']>,
  waiting: readonly string[],
): Promise<void> {
  await follower(path).catch((error: unknown) => console.error(`${path} could not be looked for`, error));
  engine.left.delete(path);
  engine.checkpoints.withdrawPending(path, 'all', waiting);
}

/** Takes in a rename made outside, when the file that left one path was found at another. */
export async function ingestExternalMove(engine: EngineState, from: string, to: string): Promise<void> {
  await lockPaths(engine, [from, to], async () => {
    const stale = engine.openDocs.get(from);
    const discarded = stale !== undefined && !(await engine.files.disk.exists(from));
    if (discarded) discardDoc(engine, stale);
    const kept = engine.left.get(from);
    if (isPagePath(from) && isPagePath(to)) {
      const document = kept ? kept.document : await engine.shadows.loadState(from);
      if (document) await giveDocument(engine, to, document);
    }
    if (kept) engine.left.delete(from);
    else await engine.shadows.remove(from);
    engine.checkpoints.renamePage(from, to, kept?.upTo);
    if (discarded) treeChanged(engine, [from, to]);
  });
}

/**
 * A tab that opened the file under its new name made a document of its own, which beside the page's would hold the text
 * twice: the tab's text is taken out, the page's document put in, and the text set again as an edit of it.
 */
async function giveDocument(engine: EngineState, path: string, document: Uint8Array): Promise<void> {
  const open = engine.openDocs.get(path);
  if (!open) return engine.shadows.saveState(path, document);
  const text = open.shadow.text();
  open.shadow.setText('', ORIGIN_EXTERNAL);
  open.shadow.applyUpdate(document, ORIGIN_EXTERNAL);
  open.shadow.setText(text, ORIGIN_EXTERNAL, stamp(engine));
}

/** Takes the cloud's text of a closed page; an open one's comes through its relay document. */
export async function ingestCloudState(engine: EngineState, path: string, state: Uint8Array): Promise<void> {
  if (!isPagePath(path)) throw new Error(`${path} is not a page`);
  await lockPath(engine, path, async () => {
    const text = takeClosed(engine, path, state);
    await engine.shadows.saveState(path, state);
    markOwnWrite(engine, path, text);
    await engine.files.disk.writeAtomic(path, encodeText(text, diskText(engine, path)?.encoding ?? 'utf-8'));
    announceTaken(engine, path, text, false);
    indexMeaning(engine, path, text);
  });
}

/** Takes the cloud's document of a page that reads the same here; the file stays as it is. */
export async function takeCloudDocument(engine: EngineState, path: string, state: Uint8Array): Promise<void> {
  await lockPath(engine, path, async () => {
    takeClosed(engine, path, state);
    await engine.shadows.saveState(path, state);
  });
}

/** The proposals made here were prepared on the document that the cloud's replaces. Answers the cloud's text. */
function takeClosed(engine: EngineState, path: string, state: Uint8Array): string {
  if (engine.openDocs.has(path)) throw new Error(`${path} is open; its relay document carries its text`);
  const document = YjsShadowDoc.fromState(state);
  try {
    prepareAgain(engine, path, document);
    return document.text();
  } finally {
    document.destroy();
  }
}

/** Looks at everything again, when the watcher may have missed changes. */
export async function rescan(engine: EngineState): Promise<void> {
  await refreshIndex(engine.index, engine.files);
  for (const [path, open] of Array.from(engine.openDocs)) {
    await lockPath(engine, path, () => {
      const text = textOf(engine, path);
      if (text !== null && engine.openDocs.get(path) === open) mergeOutsideText(engine, open, text);
    }).catch((error: unknown) => console.error(`${path} could not be looked at again`, error));
  }
  treeChanged(engine);
}

/**
 * An agent's canvas write is recorded before its file is in place. Dropping an entry whose write never landed costs one
 * undo step; keeping it could undo something that never was.
 */
export async function reconcileCanvasHistory(engine: EngineState): Promise<void> {
  for (const { checkpoint, witness } of engine.checkpoints.unfinalized()) {
    const landed = witness && (await canvasMatchesWitness(engine, checkpoint.pagePath, witness));
    if (landed) engine.checkpoints.finalizeCanvasWrite(checkpoint);
    else engine.checkpoints.discard(checkpoint.id);
  }
}

async function canvasMatchesWitness(engine: EngineState, path: string, witness: WriteWitness): Promise<boolean> {
  try {
    const { elements } = parseCanvas(await engine.files.read(path));
    const nonces = new Map(elements.map((element) => [element.id, element.versionNonce]));
    return Object.entries(witness).every(([id, nonce]) => (nonces.get(id) ?? null) === nonce);
  } catch {
    return false;
  }
}

/** A restore from the trash writes a canvas past the write path. */
export async function reindexRestoredCanvas(engine: EngineState, path: string): Promise<void> {
  const text = textOf(engine, path);
  if (text === null) return;
  indexDocument(engine, path, text);
  indexMeaning(engine, path, text);
}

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

export async function savedDocument(engine: EngineState, path: string): Promise<Uint8Array | null> {
  const kept = engine.left.get(path);
  return kept ? kept.document : engine.shadows.loadState(path);
}
