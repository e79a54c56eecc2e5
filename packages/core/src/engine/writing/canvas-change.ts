import { type Actor, CANVAS_VERSION_BREACH, INVALID_CANVAS, RpcError } from '@corvelane/protocol';
import { type CanvasDocument, parseCanvas } from '@corvelane/protocol/model/canvas/canvas';
import {
  type CanvasCheckpointBody,
  canvasOrEmpty,
  findCanvasVersionBreach,
} from '@corvelane/protocol/model/canvas/canvas-checkpoint';
import { recordsCanvasHistory } from '../../history/canvas-writes.ts';
import type { WriteWitness } from '../../history/rows.ts';
import type { EngineState } from '../state.ts';

/** What an agent or another program changes in a canvas, with what proves at the next start that it reached the disk. */
export async function sceneChange(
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
