import {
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
import { encodeText, NameTaken, type FileStore, type TextEncoding } from '@corvelane/storage';
import { ORIGIN_AGENT, YjsShadowDoc } from '../documents/shadow-doc.ts';
import { extractFile, officeTargetFor, renderOffice } from '../formats/index.ts';
import { Checkpoints } from '../history/checkpoints.ts';
import type { WriteWitness } from '../history/rows.ts';
import { refuseHugePage } from '../workspace/huge-pages.ts';
import { pageChanged, raisePageEvent, treeChanged } from './announce.ts';
import {
  announceOnDisk,
  announceWriting,
  cancelRender,
  dropTabOnNothing,
  mergeOutsideText,
  scheduleRender,
  takeForDisk,
} from './live-documents.ts';
import { diskText, isAbsent } from './disk-text.ts';
import { indexDocument, indexMeaning } from './indexing.ts';
import { lockPath } from './locks.ts';
import { markOwnWrite } from './own-changes.ts';
import { prepareAgain } from './prepared-edits.ts';
import { staleOverwrite } from './refusals.ts';
import { replaceFile } from './replace-file.ts';
import { stamp, type EngineState } from './state.ts';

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
  const open = engine.openDocs.get(path);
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
    const open = engine.openDocs.get(path);
    if (open) scheduleRender(engine, open);
    throw error;
  }
}

async function writeLocked(
  engine: EngineState,
  path: string,
  given: string,
  actor: Actor,
  options: WriteThroughOptions,
): Promise<Checkpoint | null> {
  const writtenAt = options.writtenAt ?? new Date().toISOString();
  const existed = await engine.files.exists(path);
  if (options.create && existed) throw new NameTaken(path);
  if (!existed && !options.keepsName) assertNameIsSafe(path);
  else if (!engine.openDocs.has(path)) refuseHugePage(engine.files, path);
  const standing = diskText(engine, path);
  const witness = standing?.text ?? '';
  // Another program may have saved an open page since the watcher last looked: its text belongs to what is changed here.
  const opened = engine.openDocs.get(path);
  if (opened && standing) mergeOutsideText(engine, opened, standing.text);

  // Nothing waits for the disk between here and the change of an open page: what was typed meanwhile would be undone.
  const office = officeTargetFor(path);
  const before = office || engine.openDocs.has(path) ? await currentText(engine, path, engine.files.disk) : witness;
  if (options.basedOn !== undefined && options.basedOn !== before) throw staleOverwrite(path);
  const sameDocument = isPagePath(path) && !existed && options.document !== undefined;
  if (sameDocument) dropTabOnNothing(engine, path);

  const open = engine.openDocs.get(path);
  const wanted = options.append ? before + given : given;
  const passed = await throughDocument(engine, path, wanted, actor, { ...options, writtenAt }, before, sameDocument);
  const taken = open && takeForDisk(open);
  const { text, state } = taken ?? passed;
  const scene = isCanvasPath(path)
    ? await sceneChange(path, before, text, actor, options.checkpoint === 'immediate')
    : null;

  const drawn = scene
    ? engine.checkpoints.recordCanvasWrite(path, actor, scene.body, options.runId, options, scene.witness)
    : null;
  if (open) announceWriting(engine, open, text);
  try {
    const encoding = standing?.encoding ?? options.encoding ?? 'utf-8';
    const content = office ? await renderOffice(office, text) : encodeText(text, encoding);
    if (options.create) {
      if (state) await engine.shadows.saveState(path, state);
      markOwnWrite(engine, path, text, actor);
      await engine.files.mkdirp(parentPathOf(path));
      await engine.files.writeNew(path, content);
    } else {
      await replaceFile(engine, path, { content, state }, async () => {
        if ((diskText(engine, path)?.text ?? '') !== witness) throw staleOverwrite(path);
        markOwnWrite(engine, path, text, actor);
      });
    }
  } catch (error) {
    if (drawn) engine.checkpoints.discard(drawn.id);
    if (options.create) await abandonCreate(engine, path);
    throw error;
  }
  if (open && taken) open.disk.applyUpdate(taken.rendered, 'render-sync');

  if (isDocumentPath(path)) {
    indexDocument(engine, path, text);
    indexMeaning(engine, path, text);
  } else {
    engine.selfFileWrites.add(path);
  }
  if (open) announceOnDisk(engine, open, text);

  const checkpoint = drawn ?? recordWrite(engine, path, before, text, actor, { ...options, writtenAt });
  if (drawn) engine.historyUpdates.add(`the history of ${path}`, () => engine.checkpoints.finalizeCanvasWrite(drawn));
  announceWrite(engine, path, actor, options, { existed, changed: before !== text, sameDocument });
  return checkpoint;
}

/** A page's text passes through its document; the answer is what the document then holds, and a closed one's state. */
async function throughDocument(
  engine: EngineState,
  path: string,
  text: string,
  actor: Actor,
  options: WriteThroughOptions & { writtenAt: string },
  before: string,
  sameDocument: boolean,
): Promise<{ text: string; state?: Uint8Array }> {
  if (!isPagePath(path)) return { text };
  const change = (document: YjsShadowDoc): void => {
    const origin = actor.kind === 'agent' ? ORIGIN_AGENT : `write:${actor.kind}`;
    const writer = stamp(engine, actor, options.writtenAt);
    if (options.edit) document.applyEdit(options.edit, origin, writer);
    else document.setText(text, origin, writer);
  };
  const open = engine.openDocs.get(path);
  if (open) {
    if (options.edit && open.shadow.wouldHold(options.edit)) throw new EditWouldWait();
    change(open.shadow);
    cancelRender(open);
    return { text: open.shadow.text() };
  }
  const { doc, fresh } =
    sameDocument && options.document
      ? { doc: YjsShadowDoc.fromState(options.document), fresh: false }
      : await engine.shadows.open(path, before);
  try {
    if (options.edit && doc.wouldHold(options.edit)) {
      if (fresh) {
        prepareAgain(engine, path, doc);
        await engine.shadows.saveState(path, doc.encode());
      }
      throw new EditWouldWait();
    }
    change(doc);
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
  if (!Checkpoints.recordsCanvasHistory(actor)) return null;
  const former = canvasOrEmpty(before);
  const breach = findCanvasVersionBreach(former, after);
  if (breach) {
    const what =
      breach.reason === 'nonce'
        ? 'its "versionNonce" did not change, so this edit is invisible to history'
        : 'its "version" did not advance, so this edit loses every merge against a peer';
    throw new RpcError(
      `Refusing to write ${path}: element "${breach.id}" changed but ${what}. Edit a canvas through the canvas tools, which maintain both.`,
      'canvas_version_breach',
    );
  }
  if (!recorded || before === text) return null;
  const { canvasCheckpointBody } = await import('@corvelane/scene');
  const body = canvasCheckpointBody(former, after);
  return body ? { body, witness: canvasWriteWitness(body, after) } : null;
}

export function canvasWriteWitness({ delta }: CanvasCheckpointBody, after: CanvasDocument): WriteWitness {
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
  { existed, changed, sameDocument }: { existed: boolean; changed: boolean; sameDocument: boolean },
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
          ...(sameDocument && { sameDocument: true }),
        },
  );
  treeChanged(engine, [path]);
}

/** A new name that somebody else took first: nothing of the write may stay behind. */
async function abandonCreate(engine: EngineState, path: string): Promise<void> {
  engine.selfWrites.delete(path);
  engine.selfFileWrites.delete(path);
  engine.lastWrites.delete(path);
  if (!engine.openDocs.has(path)) await engine.shadows.remove(path);
}
