import { EXTERNAL_ACTOR, RpcError } from '@corvelane/protocol';
import { REOPEN_CONFLICT, type DocSeed } from '@corvelane/protocol/ipc/doc-channel';
import { encodeText } from '@corvelane/storage';
import type { Awareness } from 'y-protocols/awareness';
import { ORIGIN_EXTERNAL, ORIGIN_LOCAL_EDITOR, YjsShadowDoc } from '../documents/shadow-doc.ts';
import { refuseHugePage } from '../workspace/huge-pages.ts';
import { raisePageEvent, treeChanged } from './announce.ts';
import { diskText } from './disk-text.ts';
import { indexDocument } from './indexing.ts';
import { lockPath } from './locks.ts';
import { markOwnWrite, textHash } from './own-changes.ts';
import { prepareAgain } from './prepared-edits.ts';
import { replaceFile } from './replace-file.ts';
import { stamp, type EngineState, type LiveDocument } from './state.ts';

const ORIGIN_RENDER = 'render-sync';
/** Somebody who types without a pause still finds the page in its file within two seconds, the write included. */
const LONGEST_UNWRITTEN_MS = 1500;
/** A disk that is full, or a folder that is read-only, is tried again after this long. */
const NEXT_TRY_MS = 5000;

/** The document of a handle or of a page path. A handle follows its document through renames. */
export function liveDoc(engine: EngineState, reference: string): LiveDocument | undefined {
  return engine.handles.get(reference) ?? engine.openDocs.get(reference);
}

/** Opens of one page run one after another, so that two who come together share one document. */
export function docOpen(
  engine: EngineState,
  path: string,
  seed?: DocSeed,
): Promise<{ document: LiveDocument; seeded: boolean }> {
  const before = engine.opening.get(path) ?? Promise.resolve();
  const open = before.then(() => openAfter(engine, path, seed));
  const settled = open.then(
    () => undefined,
    () => undefined,
  );
  engine.opening.set(path, settled);
  void settled.then(() => {
    if (engine.opening.get(path) === settled) engine.opening.delete(path);
  });
  return open;
}

async function openAfter(
  engine: EngineState,
  path: string,
  seed?: DocSeed,
): Promise<{ document: LiveDocument; seeded: boolean }> {
  if (!engine.openDocs.has(path)) refuseHugePage(engine.files, path);
  const base = seed?.base === undefined ? undefined : await baseOnDisk(engine, path, seed);
  const present = engine.openDocs.get(path);
  const document = present ?? (await lockPath(engine, path, () => register(engine, path)));
  document.refCount += 1;
  if (seed) takeSeed(engine, document, { text: seed.text, base });
  return { document, seeded: seed !== undefined };
}

/** What an editor typed since its base is added to what others have typed in the page by now. */
function takeSeed(engine: EngineState, { shadow, disk }: LiveDocument, { text, base }: DocSeed): void {
  if (disk.text() !== base) return void shadow.setText(text, ORIGIN_LOCAL_EDITOR, stamp(engine));
  const typed = YjsShadowDoc.fromState(disk.encode());
  typed.setText(text, ORIGIN_LOCAL_EDITOR, stamp(engine));
  shadow.applyUpdate(typed.diffFrom(shadow.stateVector()), ORIGIN_LOCAL_EDITOR);
  typed.destroy();
}

/**
 * An editor that comes back after an outage must not bring back a deleted page or undo a change made meanwhile. What the
 * last engine wrote, and went before it could say so, is no such change.
 */
async function baseOnDisk(engine: EngineState, path: string, { text, base, writing }: DocSeed): Promise<string> {
  const onDisk = diskText(engine, path)?.text ?? null;
  if (onDisk !== null && (onDisk === base || onDisk === text || textHash(onDisk) === writing)) return onDisk;
  const what = onDisk === null ? 'is gone from disk; it was deleted' : 'changed on disk';
  throw new RpcError(`${path} ${what} while the workspace engine was down.`, REOPEN_CONFLICT, { onDisk });
}

async function register(engine: EngineState, path: string): Promise<LiveDocument> {
  const shadow = await documentToOpen(engine, path);
  const document: LiveDocument = {
    path,
    shadow,
    disk: YjsShadowDoc.fromState(shadow.encode()),
    awareness: null,
    refCount: 0,
    unsubscribe: () => undefined,
    renderTimer: null,
    unwrittenSince: null,
  };
  document.unsubscribe = followChanges(engine, document);
  engine.openDocs.set(path, document);
  engine.documents.emit({ kind: 'opened', path, shadow });
  return document;
}

async function documentToOpen(engine: EngineState, path: string): Promise<YjsShadowDoc> {
  const onDisk = diskText(engine, path);
  // A page the cloud names and this device has no file for: the relay brings its text.
  return onDisk ? savedOrNew(engine, path, onDisk.text) : YjsShadowDoc.empty();
}

/** The page's saved document, or a new one that takes the waiting proposals and is saved before anything builds on it. */
async function savedOrNew(engine: EngineState, path: string, text: string | null): Promise<YjsShadowDoc> {
  const { doc, fresh } = await engine.shadows.open(path, text ?? '');
  if (fresh) {
    if (text !== null) prepareAgain(engine, path, doc);
    // A page can be read on a full disk too. Whoever opens it next makes the same document of the same text.
    await engine.shadows
      .saveState(path, doc.encode())
      .catch((error: unknown) => console.error(`the document of ${path} could not be saved`, error));
  }
  return doc;
}

function followChanges(engine: EngineState, document: LiveDocument): () => void {
  let before = document.shadow.text();
  return document.shadow.onChange((origin) => {
    const after = document.shadow.text();
    if (origin === ORIGIN_LOCAL_EDITOR) engine.checkpoints.record(document.path, engine.userActor, before, after);
    before = after;
    scheduleRender(engine, document);
  });
}

export function scheduleRender(engine: EngineState, document: LiveDocument): void {
  // Not the time of day, which somebody may set back.
  const now = performance.now();
  document.unwrittenSince ??= now;
  const latest = document.unwrittenSince + LONGEST_UNWRITTEN_MS - now;
  renderAfter(engine, document, Math.max(0, Math.min(engine.renderDebounceMs, latest)));
}

function renderAfter(engine: EngineState, document: LiveDocument, delayMs: number): NodeJS.Timeout {
  if (document.renderTimer) clearTimeout(document.renderTimer);
  const timer = setTimeout(() => {
    document.renderTimer = null;
    renderToDisk(engine, document).catch((error: unknown) => {
      console.error(`${document.path} could not be written`, error);
      tryAgainLater(engine, document);
    });
  }, delayMs);
  document.renderTimer = timer;
  return timer;
}

/** Until it can be written, the text is nowhere but in the document. */
function tryAgainLater(engine: EngineState, document: LiveDocument): void {
  if (document.renderTimer || standsAt(engine, document) === null) return;
  renderAfter(engine, document, NEXT_TRY_MS).unref();
}

export function cancelRender(document: LiveDocument): void {
  if (document.renderTimer) clearTimeout(document.renderTimer);
  document.renderTimer = null;
  document.unwrittenSince = null;
}

/** Writes an open page to its file, wherever it stands by then. */
export async function renderToDisk(engine: EngineState, document: LiveDocument): Promise<void> {
  let path: string | null = document.path;
  while (path !== null) {
    const at: string = path;
    path = await lockPath(engine, at, () => renderStep(engine, at, document));
  }
}

/** Another program saved the file while its new text was on the way. */
class SavedMeanwhile extends Error {}

/** Answers where the document is still to be written, and nothing when it is written or closed. */
async function renderStep(engine: EngineState, path: string, document: LiveDocument): Promise<string | null> {
  if (engine.openDocs.get(path) !== document) return standsAt(engine, document);
  const standing = diskText(engine, path);
  const onDisk = standing?.text ?? null;
  // Another program may have saved the file since the watcher last looked: its text is merged, never written over.
  if (onDisk !== null) mergeOutsideText(engine, document, onDisk);

  const { text, state, rendered } = takeForDisk(document);
  if (onDisk === text) {
    document.disk.applyUpdate(rendered, ORIGIN_RENDER);
    await engine.shadows.saveState(path, state);
    announceOnDisk(engine, document, text);
    return null;
  }
  announceWriting(engine, document, text);
  try {
    const content = encodeText(text, standing?.encoding ?? 'utf-8');
    await replaceFile(engine, path, { content, state }, async () => {
      if ((diskText(engine, path)?.text ?? null) !== onDisk) throw new SavedMeanwhile();
      markOwnWrite(engine, path, text);
    });
  } catch (error) {
    if (error instanceof SavedMeanwhile) return path;
    throw error;
  }
  document.disk.applyUpdate(rendered, ORIGIN_RENDER);
  const known = engine.index.knownMtime(path) !== null;
  indexDocument(engine, path, text);
  if (!known) treeChanged(engine, [path]);
  raisePageEvent(engine, known ? 'page.changed' : 'page.created', path, engine.userActor);
  announceOnDisk(engine, document, text);
  return null;
}

/**
 * A document's text, its state, and what its disk mirror lacks, taken in one step: typing that comes while the write is
 * under way is in none of them.
 */
export function takeForDisk(document: LiveDocument): { text: string; state: Uint8Array; rendered: Uint8Array } {
  document.unwrittenSince = null;
  const { shadow, disk } = document;
  return { text: shadow.text(), state: shadow.encode(), rendered: shadow.diffFrom(disk.stateVector()) };
}

const standsAt = (engine: EngineState, document: LiveDocument): string | null =>
  engine.openDocs.get(document.path) === document ? document.path : null;

/**
 * Takes a text that another program wrote into the open page. The difference is taken against the file as it was last
 * known, so what the person typed since stays. Answers whether the file had changed.
 */
export function mergeOutsideText(engine: EngineState, document: LiveDocument, text: string): boolean {
  const { shadow, disk, path } = document;
  if (disk.text() === text) return false;
  const before = shadow.text();
  if (before === text) {
    // The same text reached the file another way; taking it as an edit would hold it twice.
    disk.applyUpdate(shadow.diffFrom(disk.stateVector()), ORIGIN_RENDER);
    announceOnDisk(engine, document, text);
    return true;
  }
  disk.takeFromFile(text);
  shadow.applyEdit(disk.diffFrom(shadow.stateVector()), ORIGIN_EXTERNAL, stamp(engine, EXTERNAL_ACTOR));
  announceOnDisk(engine, document, text);
  const after = shadow.text();
  if (after !== before) {
    engine.checkpoints.record(path, EXTERNAL_ACTOR, before, after);
    engine.checkpoints.flush(path, EXTERNAL_ACTOR);
  }
  if (after !== text) scheduleRender(engine, document);
  return true;
}

export function announceOnDisk(engine: EngineState, document: LiveDocument, text: string): void {
  engine.docOnDisk.emit({ path: document.path, shadow: document.shadow, text });
}

/** Told beforehand, so that editors know the file for their own should the engine go in the middle of the write. */
export function announceWriting(engine: EngineState, document: LiveDocument, text: string): void {
  engine.docWriting.emit({ shadow: document.shadow, hash: textHash(text) });
}

export function docHandle(engine: EngineState, path: string): string {
  const document = engine.openDocs.get(path);
  if (!document) throw new Error(`doc not open: ${path}`);
  engine.nextHandle += 1;
  const handle = `doc:${engine.nextHandle}`;
  engine.handles.set(handle, document);
  return handle;
}

/** With `discard` nothing is written: the text never arrived, and an empty file would stand for the real page. */
export async function docClose(
  engine: EngineState,
  reference: string,
  options: { discard?: boolean } = {},
): Promise<void> {
  const document = liveDoc(engine, reference);
  if (!document) return;
  engine.handles.delete(reference);
  document.refCount -= 1;
  if (document.refCount > 0) return;
  cancelRender(document);
  if (options.discard) {
    if (standsAt(engine, document) !== null) discardDoc(engine, document);
    return;
  }
  try {
    // Twice: the second writes what reached the document during the first.
    await renderToDisk(engine, document);
    await renderToDisk(engine, document);
  } catch (error) {
    tryAgainLater(engine, document);
    throw error;
  }
  if (document.refCount > 0 || standsAt(engine, document) === null) return;
  engine.checkpoints.flushAll();
  discardDoc(engine, document);
}

/** The one way out of memory for a page. */
export function discardDoc(engine: EngineState, document: LiveDocument): void {
  cancelRender(document);
  engine.documents.emit({ kind: 'closed', path: document.path, shadow: document.shadow });
  document.unsubscribe();
  if (engine.openDocs.get(document.path) === document) engine.openDocs.delete(document.path);
  for (const [handle, named] of engine.handles) if (named === document) engine.handles.delete(handle);
  document.shadow.destroy();
  document.disk.destroy();
}

/** A tab opened where no file stood holds an empty document, which is not the page about to stand there. */
export function dropTabOnNothing(engine: EngineState, path: string): void {
  const document = engine.openDocs.get(path);
  if (!document) return;
  engine.checkpoints.flushAll();
  discardDoc(engine, document);
}

export function adoptAwareness(engine: EngineState, path: string, awareness: Awareness): void {
  const document = engine.openDocs.get(path);
  if (document) document.awareness = awareness;
}

/**
 * Runs work on a page's document under its lock: the open one, else the saved one, else a new one made from the file.
 * `first` may refuse before anything is touched.
 */
export function onPageDocument<T>(
  engine: EngineState,
  path: string,
  work: (document: YjsShadowDoc) => T | Promise<T>,
  first?: () => void | Promise<void>,
): Promise<T> {
  return lockPath(engine, path, async () => {
    await first?.();
    const open = engine.openDocs.get(path);
    if (open) return work(open.shadow);
    refuseHugePage(engine.files, path);
    const document = await savedOrNew(engine, path, diskText(engine, path)?.text ?? null);
    try {
      return await work(document);
    } finally {
      document.destroy();
    }
  });
}
