import {
  CANVAS_VERSION_BREACH,
  isCanvasPath,
  isDocumentPath,
  isPagePath,
  parentPathOf,
  RpcError,
  safeFileName,
  schemeRelative,
  INVALID_CANVAS,
  UNSAFE_FILE_NAME,
  type Actor,
  type Checkpoint,
} from '@corvelane/protocol';
import { CanvasDocument, parseCanvas } from '@corvelane/protocol/model/canvas/canvas';
import {
  canvasOrEmpty,
  findCanvasVersionBreach,
  type CanvasCheckpointBody,
} from '@corvelane/protocol/model/canvas/canvas-checkpoint';
import type { TextEncoding } from '@corvelane/protocol/util/file-text';
import { encodeText, NameTaken, type FileStore } from '@corvelane/storage';
import { ORIGIN_AGENT, YjsShadowDoc } from '../documents/shadow-doc.ts';
import { extractFile, officeTargetFor, renderOffice } from '../formats/index.ts';
import { recordsCanvasHistory } from '../history/canvas-writes.ts';
import type { WriteWitness } from '../history/rows.ts';
import { refuseHugePage } from '../workspace/huge-pages.ts';
import { pageChanged, raisePageEvent, treeChanged } from './announce.ts';
import { land, standAgain, went } from './adrift.ts';
import { diskText, isAbsent, type DiskText } from './disk-text.ts';
import { assertFolder } from './folder-there.ts';
import { indexDocument, indexMeaning } from './indexing.ts';
import { lockPath } from './locks.ts';
import { cancelRender, scheduleRender, standsAt } from './open-pages.ts';
import { markOwnWrite } from './own-changes.ts';
import { prepareAgain } from './prepared-edits.ts';
import { staleOverwrite } from './refusals.ts';
import { isWritten, mergeOutsideText, writeOpenPage } from './render-page.ts';
import { readFinished, replaceFile, SavedMeanwhile } from './replace-file.ts';
import { stamp, type EngineState, type LiveDocument } from './state.ts';

/** As many pages as the disk can sync together. */
export const PAGES_AT_ONCE = 16;

export interface Conversation {
  runId?: string | undefined;
  threadId?: string | undefined;
  toolCallId?: string | undefined;
}

export interface WriteThroughOptions extends Conversation {
  /** "immediate" records the change at once; otherwise the caller keeps the history itself. */
  checkpoint?: 'immediate' | 'none';
  /** The name must be free. */
  create?: boolean;
  /** The text goes to the end of what the file says when the write has its turn. */
  append?: boolean | undefined;
  /** The text that the caller last read. */
  basedOn?: string | undefined;
  writtenAt?: string;
  /** A prepared edit of the page's document, applied instead of replacing the text. */
  edit?: Uint8Array;
  /** The saved document of a page that comes back from the trash. */
  document?: Uint8Array | undefined;
  restoring?: string;
  restoringId?: string | undefined;
  /** The name was in the workspace before, or is made from one that was: other programs allow more than people may choose here. */
  keepsName?: boolean;
  /** Of a new file; one that is there keeps its own. */
  encoding?: TextEncoding | undefined;
  /** Who drove the actor. */
  via?: string | undefined;
}

/** The page's document lacks the text that a prepared edit builds on. */
export class EditWouldWait extends Error {}

export function assertNameIsSafe(path: string): void {
  const name = schemeRelative(path).split('/').at(-1) ?? '';
  let safe: string;
  try {
    safe = safeFileName(name);
  } catch (error) {
    throw new RpcError(error instanceof Error ? error.message : String(error), UNSAFE_FILE_NAME);
  }
  if (safe !== name) throw new RpcError(`unsafe file name: ${name} (use ${JSON.stringify(safe)})`, UNSAFE_FILE_NAME);
}

/** What a path says now: an open page's text with what was typed a moment ago, else the file's. */
export async function currentText(engine: EngineState, path: string, files: FileStore = engine.files): Promise<string> {
  const open = engine.pages.at.get(path);
  if (open) return open.shadow.text();
  refuseHugePage(files, path);
  try {
    if (!officeTargetFor(path)) return await files.read(path);
    return (await files.stat(path)).size === 0 ? '' : (await extractFile(files, path)).text;
  } catch (error) {
    if (isAbsent(error)) return '';
    throw error;
  }
}

/**
 * The one road to a text file. Under the path's lock it checks the name and the caller's base, takes the page's document
 * along, writes the file, and tells indexes, history and windows.
 */
export async function writeThrough(
  engine: EngineState,
  path: string,
  text: string,
  actor: Actor,
  options: WriteThroughOptions = {},
): Promise<Checkpoint | null> {
  await engine.files.land(path);
  try {
    return await lockPath(engine, path, () => writeLocked(engine, path, text, actor, options));
  } catch (error) {
    // The write took the place of the page's pending render; what was typed before it still has to reach the file.
    const open = engine.pages.at.get(path);
    if (open) scheduleRender(engine, open);
    throw error;
  }
}

async function writeLocked(
  engine: EngineState,
  path: string,
  given: string,
  actor: Actor,
  asked: WriteThroughOptions,
): Promise<Checkpoint | null> {
  const options = { ...asked, writtenAt: asked.writtenAt ?? new Date().toISOString() };
  assertFolder(engine);
  const existed = await engine.files.exists(path);
  if (options.create && existed) throw new NameTaken(path);
  if (!existed && !options.keepsName) assertNameIsSafe(path);
  const open = existed ? land(engine, path) : undefined;
  if (!open) refuseHugePage(engine.files, path);
  const standing = open ? diskText(engine, path) : await readFinished(engine, path);
  // Another program may have saved an open page since the watcher last looked: its text belongs to what is changed here.
  if (open && standing) mergeOutsideText(engine, open, standing.text);

  // Nothing waits for the disk between here and the change of an open page: what was typed meanwhile would be undone.
  const office = officeTargetFor(path);
  const unopened = office ? await currentText(engine, path, engine.files.disk) : (standing?.text ?? '');
  const before = open ? open.shadow.text() : unopened;
  if (options.basedOn !== undefined && options.basedOn !== before) throw staleOverwrite(path);
  const wanted = options.append ? before + given : given;
  const written = open
    ? await writeOpen(engine, path, wanted, actor, options, open)
    : await writeClosed(engine, path, wanted, actor, options, { before, standing });

  const { text, drawn = null } = written;
  if (isDocumentPath(path)) {
    indexDocument(engine, path, text);
    indexMeaning(engine, path, text);
  } else {
    engine.own.files.add(path);
  }
  const checkpoint = drawn ?? recordWrite(engine, path, before, text, actor, options);
  if (drawn) engine.historyUpdates.add(`the history of ${path}`, () => engine.checkpoints.finalizeCanvasWrite(drawn));
  announceWrite(engine, path, actor, options, { existed, changed: before !== text });
  return checkpoint;
}

type Written = { text: string; drawn?: Checkpoint | null };

async function writeOpen(
  engine: EngineState,
  path: string,
  text: string,
  actor: Actor,
  options: WriteThroughOptions,
  open: LiveDocument,
): Promise<Written> {
  if (options.edit && open.shadow.wouldHold(options.edit)) throw new EditWouldWait();
  change(engine, open.shadow, text, actor, options);
  cancelRender(open);
  await writeOpenPage(engine, path, open, actor);
  if (standsAt(engine, open) === null) throw staleOverwrite(path);
  return { text: open.mirror.text };
}

async function writeClosed(
  engine: EngineState,
  path: string,
  wanted: string,
  actor: Actor,
  options: WriteThroughOptions & { writtenAt: string },
  { before, standing }: { before: string; standing: DiskText | null },
): Promise<Written> {
  // An editor that has the name open without a file takes in the new one, with what was typed there, once it stands.
  const waiting = standing ? undefined : engine.pages.at.get(path);
  if (waiting) went(engine, waiting);
  const { text, state } = await throughDocument(engine, path, wanted, actor, options, { before, standing });
  const scene = isCanvasPath(path)
    ? await sceneChange(path, before, text, actor, options.checkpoint === 'immediate')
    : null;
  const drawn = scene
    ? engine.checkpoints.recordCanvasWrite(path, actor, scene.body, options.runId, options, scene.witness)
    : null;
  try {
    const office = officeTargetFor(path);
    const encoding = standing?.encoding ?? options.encoding ?? 'utf-8';
    const content = office ? await renderOffice(office, text) : encodeText(text, encoding);
    const mark = (): void => markOwnWrite(engine, path, text, actor);
    if (options.create) {
      if (state) await engine.shadows.saveState(path, state);
      mark();
      await engine.files.mkdirp(parentPathOf(path));
      await engine.files.writeNew(path, content);
    } else {
      await replaceFile(engine, path, { content, state, over: standing?.text ?? null }, mark);
    }
  } catch (error) {
    if (drawn) engine.checkpoints.discard(drawn.id);
    if (options.create) await abandonCreate(engine, path);
    if (waiting) standAgain(engine, waiting);
    throw error instanceof SavedMeanwhile ? staleOverwrite(path) : error;
  }
  if (isPagePath(path)) takeInNewFile(engine, path, text, options.document && state);
  return { text, drawn };
}

/** An editor may have waited for a file at this name: with the page that comes back, or with another one. */
function takeInNewFile(engine: EngineState, path: string, text: string, restored: Uint8Array | undefined): void {
  const waiting = land(engine, path);
  if (!waiting) return;
  if (restored && waiting.shadow.isRelatedTo(restored)) {
    isWritten(engine, waiting, text, restored);
    waiting.shadow.applyEdit(restored, ORIGIN_AGENT, stamp(engine));
  } else {
    mergeOutsideText(engine, waiting, text);
  }
}

function change(
  engine: EngineState,
  document: YjsShadowDoc,
  text: string,
  actor: Actor,
  { edit, writtenAt }: WriteThroughOptions,
): void {
  const origin = actor.kind === 'agent' ? ORIGIN_AGENT : `write:${actor.kind}`;
  const writer = stamp(engine, actor, writtenAt);
  if (edit) document.applyEdit(edit, origin, writer);
  else document.setText(text, origin, writer);
}

/** A closed page's text passes through its document; the answer is what the document then holds, and its state. */
async function throughDocument(
  engine: EngineState,
  path: string,
  text: string,
  actor: Actor,
  options: WriteThroughOptions & { writtenAt: string },
  { before, standing }: { before: string; standing: DiskText | null },
): Promise<{ text: string; state?: Uint8Array }> {
  if (!isPagePath(path)) return { text };
  const { doc, fresh } = standing
    ? await engine.shadows.open(path, before)
    : {
        doc: options.document ? YjsShadowDoc.fromState(options.document) : YjsShadowDoc.empty(),
        fresh: !options.document,
      };
  try {
    if (options.edit && doc.wouldHold(options.edit)) {
      if (fresh) {
        prepareAgain(engine, path, doc);
        await engine.shadows.saveState(path, doc.encode());
      }
      throw new EditWouldWait();
    }
    change(engine, doc, text, actor, options);
    if (fresh && !options.edit) prepareAgain(engine, path, doc, options.writtenAt);
    return { text: doc.text(), state: doc.encode() };
  } finally {
    doc.destroy();
  }
}

/** What an agent or another program changes in a canvas, with what proves at the next start that it reached the disk. */
async function sceneChange(
  path: string,
  before: string,
  text: string,
  actor: Actor,
  recorded: boolean,
): Promise<{ body: CanvasCheckpointBody; witness: WriteWitness } | null> {
  let after: CanvasDocument;
  try {
    after = parseCanvas(text);
  } catch {
    throw new RpcError(`${path} is not a valid canvas; refusing to write it.`, INVALID_CANVAS);
  }
  if (!recordsCanvasHistory(actor)) return null;
  const former = canvasOrEmpty(before);
  const breach = findCanvasVersionBreach(former, after);
  if (breach) {
    const what =
      breach.reason === 'nonce'
        ? 'its "versionNonce" did not change, so this edit is invisible to history'
        : 'its "version" did not advance, so this edit loses every merge against a peer';
    throw new RpcError(
      `Refusing to write ${path}: element "${breach.id}" changed but ${what}. Edit a canvas through the canvas tools, which maintain both.`,
      CANVAS_VERSION_BREACH,
    );
  }
  if (!recorded || before === text) return null;
  const { canvasCheckpointBody } = await import('@corvelane/scene');
  const body = canvasCheckpointBody(former, after);
  return body ? { body, witness: canvasWriteWitness(body, after) } : null;
}

function canvasWriteWitness({ delta }: CanvasCheckpointBody, after: CanvasDocument): WriteWitness {
  const nonces = new Map(after.elements.map((element) => [element.id, element.versionNonce]));
  const touched = [delta.added, delta.removed, delta.updated].flatMap((group) => Object.keys(group));
  return Object.fromEntries(touched.map((id) => [id, (nonces.get(id) as number | undefined) ?? null]));
}

function recordWrite(
  engine: EngineState,
  path: string,
  before: string,
  text: string,
  actor: Actor,
  options: WriteThroughOptions & { writtenAt: string },
): Checkpoint | null {
  if (isCanvasPath(path) || options.checkpoint !== 'immediate' || before === text) return null;
  engine.checkpoints.record(path, actor, before, text, options.runId, options);
  return engine.checkpoints.flush(path, actor, options.writtenAt);
}

function announceWrite(
  engine: EngineState,
  path: string,
  actor: Actor,
  options: WriteThroughOptions,
  { existed, changed }: { existed: boolean; changed: boolean },
): void {
  pageChanged(engine, path, 'local');
  if (!existed || changed) raisePageEvent(engine, existed ? 'page.changed' : 'page.created', path, actor);
  if (existed) return;
  engine.operations.emit(
    options.restoring === undefined
      ? { kind: 'created', path, folder: false }
      : {
          kind: 'restored',
          path,
          originalPath: options.restoring,
          ...(options.restoringId && { resourceId: options.restoringId }),
          ...(isPagePath(path) && options.document && { sameDocument: true }),
        },
  );
  treeChanged(engine, [path]);
}

/** A new name that somebody else took first: nothing of the write may stay behind. */
async function abandonCreate(engine: EngineState, path: string): Promise<void> {
  engine.own.texts.delete(path);
  engine.own.files.delete(path);
  engine.own.lastWriters.delete(path);
  if (!engine.pages.at.has(path)) await engine.shadows.remove(path);
}
