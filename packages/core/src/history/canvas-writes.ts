/*
 * Writes a canvas change to the history in two steps around the write of its file.
 * `recordCanvasWrite` inserts a hidden row, then `finalizeCanvasWrite` reveals it and tells
 * listeners, or `discard` removes it. Rows left between the two steps can be read with their
 * witness through `unfinalized`.
 */
import type { Actor } from '@corvelane/protocol';
import type { CanvasCheckpointBody } from '@corvelane/protocol/model/canvas/canvas-checkpoint';
import type { Checkpoint } from '@corvelane/protocol/model/pages/checkpoints';
import type { Stamp } from './change-groups.ts';
import { appliedNow, type HistoryEntries } from './entries.ts';
import { fromRow, readWitness, type WriteWitness } from './rows.ts';

/** A person's drawing has its own undo in the canvas editor. */
export const recordsCanvasHistory = (actor: Actor): boolean => actor.kind === 'agent' || actor.kind === 'external';

/** Records a canvas write that is about to reach the disk; unseen until it is finalized. */
export function recordCanvasWrite(
  entries: HistoryEntries,
  path: string,
  actor: Actor,
  body: CanvasCheckpointBody,
  runId?: string,
  stamp: Stamp = {},
  witness: WriteWitness | null = null,
): Checkpoint | null {
  if (!recordsCanvasHistory(actor)) return null;
  // The `runId` argument takes precedence over one in the stamp, even when it is undefined.
  const checkpoint: Checkpoint = {
    ...appliedNow(path, actor, { ...stamp, runId }),
    before: '',
    after: JSON.stringify(body),
    intent: 'write',
  };
  entries.insert(checkpoint, { finalized: false, witness });
  return checkpoint;
}

export function finalizeCanvasWrite(entries: HistoryEntries, checkpoint: Checkpoint): void {
  // The row is updated before the event, so a listener that reads the history finds the entry
  // finalized.
  entries.run('UPDATE checkpoints SET finalized = 1, write_witness = NULL WHERE id = ?', checkpoint.id);
  entries.events.emit({ kind: 'created', checkpoint });
}

export function discard(entries: HistoryEntries, id: string): void {
  // A finalized row stays, even if its id is passed.
  entries.run('DELETE FROM checkpoints WHERE id = ? AND finalized = 0', id);
}

export function unfinalized(entries: HistoryEntries): { checkpoint: Checkpoint; witness: WriteWitness | null }[] {
  return entries.rows('SELECT * FROM checkpoints WHERE finalized = 0').map((row) => ({
    checkpoint: fromRow(row),
    witness: readWitness(row.write_witness),
  }));
}
