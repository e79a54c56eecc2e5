/*
 * Brings back what a history entry left or removed, and takes single changes back. Restoring
 * branches on the entry's intent: moves go back to their old path, deletes come from the stored
 * text or the trash, texts are written again, and canvas changes are undone field by field.
 * Whatever writes text ends in one helper, which asks for a checkpoint of its own at once, so a
 * restore is itself an entry in the history.
 */
import {
  CANVAS_CHECKPOINT_UNREADABLE,
  isCanvasPath,
  isPagePath,
  RpcError,
  UNDO_DRIFTED,
  UNDO_NOT_CANVAS,
  type Actor,
  type Checkpoint,
  type MoveResult,
} from '@corvelane/protocol';
import { parseCanvas, serializeCanvas, type CanvasDocument } from '@corvelane/protocol/model/canvas/canvas';
import {
  canvasOrEmpty,
  findCanvasUndoDrift,
  readCanvasCheckpointBody,
  type CanvasCheckpointBody,
} from '@corvelane/protocol/model/canvas/canvas-checkpoint';
import { retryStale } from '@corvelane/protocol/ipc/retry-stale';
import { mergedText } from '../../documents/merged-change.ts';
import { isUntouched } from '../../documents/untouched-change.ts';
import { moveBack } from '../../moves/renames.ts';
import { freePath } from '../../workspace/free-names.ts';
import { folderCreate } from '../deleting/deletes.ts';
import { dropRestored, trashRestore } from '../deleting/trash-bin.ts';
import { fileNotFound } from '../refusals.ts';
import type { EngineState } from '../state.ts';
import { currentText } from '../writing/disk-text.ts';
import { writeThrough } from '../writing/write-path.ts';
import { found } from './proposals.ts';

/**
 * `checkpointId` is empty where no checkpoint came of it, as with moves, folders and files taken
 * from the trash.
 */
type RestoreAnswer = { checkpointId: string; failedPages?: MoveResult['failedPages'] };

/** Brings back what an entry of the history left: the text after it, or what it moved or deleted. */
export async function restoreCheckpoint(engine: EngineState, id: string, actor: Actor): Promise<RestoreAnswer> {
  const entry = found(engine, id);
  const { intent, pagePath, after } = entry;
  if (intent === 'move') return restoreMove(engine, entry, actor);
  if (intent === 'delete') return restoreDelete(engine, entry, actor);
  if (intent === 'create_folder') {
    if (!(await engine.files.exists(pagePath))) await folderCreate(engine, pagePath, actor);
    return { checkpointId: '' };
  }
  if (isCanvasPath(pagePath)) {
    // A canvas entry holds either a record of the touched fields or a whole canvas. The record is
    // undone against the current canvas; a whole one is written back below; anything else is
    // refused before the file is touched.
    const change = readCanvasCheckpointBody(after);
    if (change) return undoCanvasChange(engine, pagePath, change, actor);
    if (!readCanvas(after)) {
      throw new RpcError(
        `Checkpoint ${id} does not hold a canvas this app can read, so it cannot be restored.`,
        CANVAS_CHECKPOINT_UNREADABLE,
      );
    }
  }
  return writeBack(engine, pagePath, after, actor);
}

/** Takes one change of a text back where it still stands, whatever was written around it since. */
export const undoCheckpoint = (engine: EngineState, id: string, actor: Actor): Promise<{ checkpointId: string }> =>
  retryStale(async () => {
    // Everything is read inside the retried function, so another attempt merges with the text that
    // made the last one stale.
    const change = found(engine, id);
    const { pagePath, before, after, intent } = change;
    if (intent !== 'write' || isCanvasPath(pagePath))
      throw new Error('Only a change of a text can be taken back alone.');
    const standing = await currentText(engine, pagePath);
    if (!isUntouched(change, standing)) {
      throw new RpcError('Others have written over this change, so it cannot be taken back alone.', UNDO_DRIFTED);
    }
    // What the change left is the common base, and the standing text and the old text are the two
    // sides. If 'one two' became 'one 2' and now reads 'one 2 three', the result is 'one two
    // three'.
    return writeBack(engine, pagePath, mergedText(after, standing, before), actor, { basedOn: standing });
  });

async function writeBack(
  engine: EngineState,
  path: string,
  text: string,
  actor: Actor,
  options: Parameters<typeof writeThrough>[4] = {},
): Promise<RestoreAnswer> {
  // Comes after the spread, so the options cannot turn the checkpoint off.
  const checkpoint = await writeThrough(engine, path, text, actor, { ...options, checkpoint: 'immediate' });
  return { checkpointId: checkpoint?.id ?? '' };
}

async function restoreMove(
  engine: EngineState,
  { pagePath, before }: Checkpoint,
  actor: Actor,
): Promise<RestoreAnswer> {
  // For a move, `before` is the old path.
  if (!before) throw new Error(`move of ${pagePath} has no path to go back to`);
  if (!(await engine.files.exists(pagePath))) {
    throw fileNotFound(pagePath);
  }
  // The old path may be taken by now, and what is there must not be overwritten.
  const target = await freePath(before, (path) => engine.files.exists(path));
  const { failedPages } = await moveBack(engine, pagePath, target, actor, { keepsName: true });
  return { checkpointId: '', failedPages };
}

async function restoreDelete(engine: EngineState, entry: Checkpoint, actor: Actor): Promise<RestoreAnswer> {
  const { pagePath, before, trashId } = entry;
  if (isPagePath(pagePath) && before) {
    // The trash copy is a help, not a condition: without it the page still comes back, from the
    // text in the entry.
    const kept = trashId ? await engine.trash.read(trashId) : null;
    const gone = !(await engine.files.exists(pagePath));
    const answer = await writeBack(
      engine,
      pagePath,
      before,
      actor,
      gone
        ? {
            restoring: pagePath,
            restoringId: kept?.entry.resourceId,
            document: kept?.document ?? undefined,
            encoding: kept?.encoding,
            keepsName: true,
          }
        : {},
    );
    // Dropped only after the write has succeeded, so a failure leaves the copy in the trash.
    if (trashId) await dropRestored(engine, trashId, pagePath);
    return answer;
  }
  // Other files, and pages whose entry holds no text, can come from the trash alone.
  if (!trashId) throw new Error(`${pagePath} is no longer in the trash`);
  await trashRestore(engine, trashId, actor);
  return { checkpointId: '' };
}

/** Takes back only the fields that the change touched, against the canvas as it is now. */
async function undoCanvasChange(
  engine: EngineState,
  path: string,
  body: CanvasCheckpointBody,
  actor: Actor,
): Promise<RestoreAnswer> {
  const text = await currentText(engine, path);
  const current = readCanvas(text);
  if (!current) throw new RpcError(`Cannot undo: ${path} is no longer a valid canvas.`, UNDO_NOT_CANVAS, { path });
  const drift = findCanvasUndoDrift(current, body);
  // One drifted element refuses the whole undo before anything is written, so a canvas is not left
  // half undone.
  if (drift) {
    const element = `element "${drift.id}"`;
    const what =
      drift.reason === 'gone'
        ? `${element} is no longer on this canvas.`
        : `${element} (${drift.keys.join(', ')}) changed since.`;
    throw new RpcError(`Cannot undo this change to ${path}: ${what}`, UNDO_DRIFTED, { path });
  }
  const { undoCanvasCheckpoint } = await import('@corvelane/scene');
  const undone = serializeCanvas(undoCanvasCheckpoint(current, body));
  // Based on the text that was checked for drift, so a save in between cannot be overwritten
  // unnoticed.
  return writeBack(engine, path, undone, actor, { basedOn: text });
}

/**
 * Turns a parse failure into null, so that each caller can refuse with its own code.
 */
function readCanvas(text: string): CanvasDocument | null {
  try {
    return text ? parseCanvas(text) : canvasOrEmpty(text);
  } catch {
    return null;
  }
}
