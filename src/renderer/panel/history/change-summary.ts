import { type Checkpoint, type CheckpointGist, isCloudActor } from '@corvelane/protocol';
import { canvasDeltaEntries, readCanvasCheckpointBody } from '@corvelane/protocol/model/canvas/canvas-checkpoint';
import type { DiffRow } from '../../parts/chat/review/diff-rows.ts';
import { counted } from '../../ui/format/counted.ts';

type Change = Pick<CheckpointGist, 'intent' | 'before' | 'after' | 'linesGained'>;

/** What a recorded change did, in a few words. */
export function changeSummary({ intent, before, after, linesGained }: Change): string {
  if (intent === 'move') return `moved to ${after}`;
  const canvas = readCanvasCheckpointBody(after);
  if (canvas) return `changed ${counted(canvasDeltaEntries(canvas).length, 'element')}`;
  if (intent === 'create_folder') return 'created the folder';
  if (intent === 'delete' || after === '') return 'deleted the page';
  if (before === '') return 'created the page';
  return linesGained === 0 ? 'edited' : `${linesGained > 0 ? '+' : ''}${linesGained} lines`;
}

const CANVAS_ROWS = { added: 'add', removed: 'remove', updated: 'context' } as const;

/** The elements that a change of a canvas touched; null for a change of text. */
export function canvasRows({ after }: Pick<Checkpoint, 'after'>): DiffRow[] | null {
  const canvas = readCanvasCheckpointBody(after);
  return canvas
    ? canvasDeltaEntries(canvas).map(({ id, kind }) => ({ kind: CANVAS_ROWS[kind], text: `${kind} ${id}` }))
    : null;
}

export function authorOf({ actor }: Pick<Checkpoint, 'actor'>): string {
  if (actor.kind === 'external') return 'Edited outside the app';
  // A plugin is known by its folder, which is a name.
  return actor.displayName ?? (actor.kind === 'plugin' ? actor.id : 'Unknown author');
}

export function authorIcon({ actor }: Pick<Checkpoint, 'actor'>): string {
  if (actor.kind === 'agent') return 'lucideBot';
  if (isCloudActor(actor)) return 'lucideCloud';
  if (actor.kind === 'plugin') return 'lucidePuzzle';
  return actor.kind === 'external' ? 'lucideWrench' : 'lucideUser';
}
