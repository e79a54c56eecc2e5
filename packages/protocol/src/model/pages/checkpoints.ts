import { openRecord, z } from '../../util/schema.ts';
import { FilePath } from '../paths/path-records.ts';
import { Actor } from '../vocabulary.ts';

export const CheckpointStatus = z.enum(['applied', 'pending', 'rejected', 'withdrawn']);
export type CheckpointStatus = z.infer<typeof CheckpointStatus>;

/** A status only ever rises, and of two devices' copies the one that rose higher holds. */
export const STATUS_RANK: Readonly<Record<CheckpointStatus, number>> = {
  pending: 0,
  rejected: 1,
  withdrawn: 2,
  applied: 3,
};

export const statusRises = (present: CheckpointStatus, next: CheckpointStatus): boolean =>
  STATUS_RANK[next] > STATUS_RANK[present];

/** Why a change that the person approved still waits in the cloud. */
export const CheckpointRefusal = z.enum(['file_changed', 'page_not_synced']);
export type CheckpointRefusal = z.infer<typeof CheckpointRefusal>;

/** One change of one page, file, canvas or folder; while "pending", a proposal. */
export const Checkpoint = openRecord({
  id: z.string(),
  /** For a move, the new path. */
  pagePath: FilePath,
  actor: Actor,
  status: CheckpointStatus,
  startedAt: z.string(),
  endedAt: z.string(),
  /** The text before; for a move, the old path. */
  before: z.string(),
  /** The text after; for a move, the new path; for a canvas written directly, the JSON text of its delta. */
  after: z.string(),
  runId: z.string().optional(),
  threadId: z.string().optional(),
  toolCallId: z.string().optional(),
  intent: z.enum(['write', 'delete', 'move', 'create_folder']).default('write'),
  /** Who drove the change when the actor acted on someone's behalf. */
  via: z.string().optional(),
  trashId: z.string().optional(),
  /** A page proposal as a Yjs update in Base64. Its item ids are fixed, so that it lands the same on every device. */
  edit: z.string().optional(),
  /** Locates the page on another device, even after a move. */
  resourceId: z.string().optional(),
  refused: CheckpointRefusal.optional(),
});
export type Checkpoint = z.infer<typeof Checkpoint>;

/** A change as a list shows it: a long page's texts, once for each of its changes, would be hundreds of megabytes. */
export const CheckpointGist = Checkpoint.extend({
  /** The first character, which tells whether there was a text; whole for a move and for a canvas. */
  before: z.string(),
  after: z.string(),
  /** How many lines the text gained; negative when it lost some. */
  linesGained: z.int(),
});
export type CheckpointGist = z.infer<typeof CheckpointGist>;

/** What is replaced together when a newer version of the same proposal arrives. */
export const ProposalShape = Checkpoint.pick({
  before: true,
  after: true,
  endedAt: true,
  edit: true,
  runId: true,
  toolCallId: true,
}).strict();
export type ProposalShape = z.infer<typeof ProposalShape>;

/** Absent fields are named too, so that spreading a shape over a checkpoint also clears what it no longer has. */
export const shapeOf = ({ before, after, endedAt, edit, runId, toolCallId }: ProposalShape): ProposalShape => ({
  before,
  after,
  endedAt,
  edit,
  runId,
  toolCallId,
});

/** Every device decides the same way: by time, then by the edit's text. */
export function laterShape(incoming: ProposalShape, held: ProposalShape): boolean {
  if (incoming.endedAt !== held.endedAt) return incoming.endedAt > held.endedAt;
  return (incoming.edit ?? '') > (held.edit ?? '');
}
