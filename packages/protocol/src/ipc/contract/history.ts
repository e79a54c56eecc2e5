import { Checkpoint, CheckpointGist, CheckpointStatus } from '../../model/pages/checkpoints.ts';
import { FilePath } from '../../model/paths/path-records.ts';
import { Actor } from '../../model/vocabulary.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { CHECKPOINT_LIST_IDS, MaybeFailedPages, MaybeRefused } from '../shared-fields.ts';
import { byId, recorded, Texts } from './fields.ts';

const ids = Texts.max(CHECKPOINT_LIST_IDS).optional();
const Checkpoints = record({ checkpoints: z.array(Checkpoint) });

export const historyMethods = {
  /** Newest first. An empty list of ids matches nothing. */
  'checkpoint.list': method(
    record({ path: FilePath.optional(), status: CheckpointStatus.optional(), runIds: ids, threadIds: ids }),
    Checkpoints,
  ),
  /** What was done to a file, newest first. */
  'checkpoint.gists': method(record({ path: FilePath }), record({ gists: z.array(CheckpointGist) })),
  'checkpoint.get': method(byId, record({ checkpoint: Checkpoint.nullable() })),
  /** Texts can be cut after their first characters: whole, those of two hundred changes are megabytes. */
  'activity.list': method(
    record({ limit: z.int().min(1).max(200).default(30), textsUpTo: z.int().min(1).optional() }),
    Checkpoints,
  ),
  /** Proposals that still wait are never removed. */
  'checkpoint.prune': method(record({ olderThanDays: z.int().min(1) }), record({ removed: z.number() })),
  /** What a waiting change would make of its page as it is now: others may have changed that since. */
  'checkpoint.preview': method(byId, record({ before: z.string(), after: z.string() })),
  'checkpoint.apply': method(byId, record({ ...MaybeFailedPages, ...MaybeRefused })),
  'checkpoint.reject': method(byId, record(MaybeRefused)),
  /** Undoes a move, a delete or a canvas change, and brings back the text that any other change left. */
  'checkpoint.restore': method(record({ id: z.string(), actor: Actor }), record({ ...recorded, ...MaybeFailedPages })),
  /** Takes a change of a text back, and leaves what was written before and after it. */
  'checkpoint.undo': method(record({ id: z.string(), actor: Actor }), record(recorded)),
  /** Only a window can tell that a proposed canvas does not draw. Answers whether the agent has no try left. */
  'checkpoint.renderFailed': method(record({ id: z.string(), error: z.string() }), record({ exhausted: z.boolean() })),
};
