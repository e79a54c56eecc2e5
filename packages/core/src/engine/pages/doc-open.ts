import { RpcError } from '@corvelane/protocol';
import { REOPEN_CONFLICT, type DocSeed } from '@corvelane/protocol/ipc/doc-channel';
import { FileMirror } from '../../documents/file-mirror.ts';
import { ORIGIN_LOCAL_EDITOR, YjsShadowDoc } from '../../documents/shadow-doc.ts';
import { refuseHugePage } from '../../workspace/huge-pages.ts';
import { assertFolder } from '../folder-there.ts';
import { lockPath } from '../locks.ts';
import { prepareAgain } from '../review/prepared-edits.ts';
import { stamp, type EngineState, type LiveDocument } from '../state.ts';
import { fileAt, folderOf } from '../writing/disk-text.ts';
import { readFinished } from '../writing/replace-file.ts';
import { land } from './adrift.ts';
import { discardUnused, writeWhenDue } from './doc-close.ts';
import { scheduleRender, standsAt } from './open-pages.ts';

interface OpenOptions {
  /**
   * A window asks: a page without a file is one that went, unless a new text is to stand there. The cloud opens pages that
   * have no file here yet.
   */
  inWindow?: boolean;
}

/** Opens of one page run one after another, so that two who come together share one document. */
export function docOpen(
  engine: EngineState,
  asked: string,
  seed?: DocSeed,
  options: OpenOptions = {},
): Promise<{ document: LiveDocument; seeded: boolean }> {
  const path = whereNow(engine, asked);
  return engine.pages.opening.run(path, async () => {
    let document = await findOrOpen(engine, path, seed, options);
    // Its last editor may have ended it just before the answer came. What is typed there would be nowhere.
    while (document.isOver) document = await findOrOpen(engine, path, seed, options);
    const now = whereNow(engine, path);
    if (now !== path && document.refCount === 0 && standsAt(engine, document) === null) {
      discardUnused(engine, document);
      return docOpen(engine, now, seed, options);
    }
    // Nothing waits between comparing a text and taking it.
    if (seed) refuseUnlessItFits(engine, document, seed);
    document.refCount += 1;
    if (seed) takeSeed(engine, document, seed);
    return { document, seeded: seed !== undefined };
  });
}

/** Somebody may ask for a page under the name that it has just lost. */
function whereNow(engine: EngineState, path: string): string {
  let now = path;
  for (let next = engine.pages.movedTo.get(now); next !== undefined && fileAt(engine, now) === null;) {
    now = next;
    next = engine.pages.movedTo.get(now);
  }
  return now;
}

async function findOrOpen(
  engine: EngineState,
  path: string,
  seed: DocSeed | undefined,
  { inWindow = false }: OpenOptions,
): Promise<LiveDocument> {
  const open = land(engine, path) ?? engine.pages.adrift.get(path);
  if (open) return open;
  refuseHugePage(engine.files, path);
  return lockPath(engine, path, async () => {
    const meanwhile = land(engine, path) ?? engine.pages.adrift.get(path);
    const isNew = seed !== undefined && seed.base === undefined;
    return meanwhile ?? register(engine, path, seed, inWindow && !isNew && !engine.namesHeld?.(path));
  });
}

async function register(
  engine: EngineState,
  path: string,
  seed: DocSeed | undefined,
  isGoneWithoutFile: boolean,
): Promise<LiveDocument> {
  assertFolder(engine);
  const standing = await readFinished(engine, path);
  const isGone = !standing && isGoneWithoutFile;
  const { shadow, edited } = standing
    ? await savedOrNew(engine, path, standing.text)
    : { shadow: isGone ? await lastKnown(engine, path, seed) : YjsShadowDoc.empty(), edited: false };
  const document: LiveDocument = {
    path,
    shadow,
    mirror: FileMirror.of(shadow),
    file: fileAt(engine, path),
    folder: folderOf(engine, path),
    makesFile: !standing && !isGone,
    wasAsSaved: !edited,
    place: isGone ? 'gone' : 'here',
    deleted: null,
    awareness: null,
    refCount: 0,
    closings: 0,
    unsubscribe: () => undefined,
    renderTimer: null,
    unwrittenSince: null,
    write: () => writeWhenDue(engine, document),
    isOver: false,
  };
  document.unsubscribe = followChanges(engine, document);
  engine.pages.all.add(document);
  (isGone ? engine.pages.adrift : engine.pages.at).set(path, document);
  if (!isGone) engine.documents.emit({ kind: 'opened', path, shadow });
  return document;
}

/** The page's saved document, or a new one that takes the waiting proposals and is saved before anything builds on it. */
async function savedOrNew(
  engine: EngineState,
  path: string,
  text: string,
): Promise<{ shadow: YjsShadowDoc; edited: boolean }> {
  const { doc, fresh, edited } = await engine.shadows.open(path, text);
  if (fresh) {
    prepareAgain(engine, path, doc);
    // A page can be read on a full disk too. Whoever opens it next makes the same document of the same text.
    await engine.shadows
      .saveState(path, doc.encode())
      .catch((error: unknown) => console.error(`the document of ${path} could not be saved`, error));
  }
  return { shadow: doc, edited };
}

/** What there is of a page that went while nobody had it open. */
async function lastKnown(engine: EngineState, path: string, seed: DocSeed | undefined): Promise<YjsShadowDoc> {
  const saved = await engine.shadows.load(path);
  return saved ?? YjsShadowDoc.seedFromText(seed?.base ?? '');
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

/** An editor that comes back after an outage must neither bring back a deleted page nor undo a change made meanwhile. */
function refuseUnlessItFits(engine: EngineState, document: LiveDocument, { text, base, document: own }: DocSeed): void {
  if (base === undefined || text === base) return;
  const stands = standsAt(engine, document) !== null;
  const file = document.mirror.text;
  // What the last engine wrote, and went before it could say so, is no change of somebody else.
  const isOurs = own !== undefined && document.wasAsSaved && document.shadow.isRelatedTo(own);
  if (stands ? file === base || file === text || isOurs : own !== undefined) return;
  discardUnused(engine, document);
  const what = stands ? 'changed on disk' : 'is gone from disk; it was deleted';
  const onDisk = stands ? file : null;
  throw new RpcError(`${document.path} ${what} while the workspace engine was down.`, REOPEN_CONFLICT, { onDisk });
}

/**
 * What an editor typed since its base is added to what others have typed in the page by now. A text that is offered twice
 * is there once.
 */
function takeSeed(engine: EngineState, document: LiveDocument, { text, base, document: given }: DocSeed): void {
  const { shadow } = document;
  if (text === base || shadow.text() === text) return;
  const writer = stamp(engine);
  if (base === undefined) return void shadow.setText(text, ORIGIN_LOCAL_EDITOR, writer);
  const own = given && shadow.isRelatedTo(given) ? given : null;
  if (own) shadow.applyEdit(own, ORIGIN_LOCAL_EDITOR, writer);
  if (own && standsAt(engine, document) === null) {
    // The first editor knows best what the file said.
    if (document.refCount === 1) document.mirror = document.mirror.rememberedBy(own, base);
    return;
  }
  if (own && base !== document.mirror.text) return;
  // The file is what the editor knew: made from it, the text reads as it did there.
  shadow.applyEdit(document.mirror.typed(text, own, writer), ORIGIN_LOCAL_EDITOR, writer);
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
    const open = land(engine, path);
    if (open) return work(open.shadow);
    refuseHugePage(engine.files, path);
    const standing = await readFinished(engine, path);
    const document = standing ? (await savedOrNew(engine, path, standing.text)).shadow : YjsShadowDoc.empty();
    try {
      return await work(document);
    } finally {
      document.destroy();
    }
  });
}
