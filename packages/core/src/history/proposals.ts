/*
 * Stores proposed page changes as pending checkpoints, then reshapes, withdraws, settles or lists
 * them. A new shape, status or refusal is written first and announced afterwards, while the trash
 * id and the sent mark are stored without an event. Two flags steer the exchange with other
 * places: `received` keeps entries that came from elsewhere out of some queries, and `sent` is set
 * by `markSent` and cleared by `updatePending`, so that `unsent` offers a changed proposal again.
 */
import { RpcError, type Actor } from '@corvelane/protocol';
import {
  statusRises,
  type Checkpoint,
  type CheckpointStatus,
  type ProposalShape,
} from '@corvelane/protocol/model/pages/checkpoints';
import type { Stamp } from './change-groups.ts';
import { conversationOf, type HistoryEntries } from './entries.ts';
import { fromRow } from './rows.ts';

interface ProposalOptions extends Stamp {
  at?: string;
  intent?: Checkpoint['intent'];
  edit?: string | undefined;
}

/** Which of a page's waiting proposals are meant. */
const CHOICES = {
  all: '',
  madeHere: ' AND received = 0',
  writtenOnAPage: " AND before_text <> ''",
} as const;
type ProposalChoice = keyof typeof CHOICES;

export function propose(
  entries: HistoryEntries,
  path: string,
  actor: Actor,
  before: string,
  after: string,
  runId?: string,
  options: ProposalOptions = {},
): Checkpoint {
  const at = options.at ?? new Date().toISOString();
  // The `runId` argument replaces the one in `options`, even when it is undefined. Optional fields
  // left undefined are dropped by `add`.
  return entries.add({
    ...conversationOf({ ...options, runId }),
    id: crypto.randomUUID(),
    pagePath: path,
    actor,
    status: 'pending',
    startedAt: at,
    endedAt: at,
    before,
    after,
    intent: options.intent ?? 'write',
    via: options.via,
    edit: options.edit,
  });
}

/** Replaces the whole change of a waiting proposal, so that a reviewer never approves a fragment of a run's work. */
export function updatePending(entries: HistoryEntries, id: string, shape: ProposalShape): Checkpoint {
  const { status } = entries.found(id);
  if (status !== 'pending') {
    throw new RpcError(`checkpoint ${id} is ${status}, not pending`, 'checkpoint_not_pending');
  }
  const updated = takeShape(entries, id, shape);
  // Without this, a proposal already marked as sent would stay out of `unsent`, and its new shape
  // would not be offered.
  entries.run('UPDATE checkpoints SET sent = 0 WHERE id = ?', id);
  return updated;
}

/**
 * Less strict than `updatePending`: of the statuses, only withdrawn is refused here, so a rejected
 * or applied entry can still take a new shape. The `sent` mark stays as it is.
 */
export function takeShape(entries: HistoryEntries, id: string, shape: ProposalShape): Checkpoint {
  const present = entries.get(id);
  if (present?.status === 'withdrawn') {
    throw new RpcError(`checkpoint ${id} is withdrawn`, 'checkpoint_status_stands');
  }
  // The new shape and the removal of its double go through one `together`, and the event follows
  // only when both are done.
  entries.together(() => {
    entries.run(
      'UPDATE checkpoints SET before_text = ?, after_text = ?, ended_at = ?, edit = ?, run_id = ?, tool_call_id = ? WHERE id = ?',
      shape.before,
      shape.after,
      shape.endedAt,
      shape.edit ?? null,
      shape.runId ?? null,
      shape.toolCallId ?? null,
      id,
    );
    // The double is found by its end time, so this passes the new `endedAt` from the shape and not
    // the earlier one of `present`. A shape without an edit removes nothing.
    if (present && shape.edit) dropServerVersion(entries, present.pagePath, present.actor.id, shape.endedAt, id);
  });
  return entries.announceUpdated(id);
}

/** A status only ever rises: pending, rejected, withdrawn, applied. */
export function setStatus(
  entries: HistoryEntries,
  id: string,
  status: CheckpointStatus,
  at = new Date().toISOString(),
): Checkpoint {
  const present = entries.found(id);
  if (!statusRises(present.status, status)) {
    const stands = `checkpoint ${id} is ${present.status} and does not become ${status}`;
    throw new RpcError(stands, 'checkpoint_status_stands');
  }
  // `ended_at` becomes the time of the status change, which also moves the entry up in lists
  // ordered by newest end.
  entries.run('UPDATE checkpoints SET status = ?, ended_at = ? WHERE id = ?', status, at, id);
  return entries.announceUpdated(id);
}

export function setRefused(entries: HistoryEntries, id: string, refused: Checkpoint['refused'] | null): void {
  entries.run('UPDATE checkpoints SET refused = ? WHERE id = ?', refused ?? null, id);
  // `announceUpdated` throws for an entry it cannot find; this check lets a missing one pass
  // quietly.
  if (entries.get(id)) entries.announceUpdated(id);
}

export function setTrashId(entries: HistoryEntries, id: string, trashId: string): void {
  entries.run('UPDATE checkpoints SET trash_id = ? WHERE id = ?', trashId, id);
}

export function pendingOn(entries: HistoryEntries, path: string, choice: ProposalChoice = 'all'): string[] {
  // Only fixed fragments from `CHOICES` are joined into the SQL, while the path is bound. Pending
  // deletions and new folders are not listed, so `withdrawPending` leaves them waiting.
  const waiting = `SELECT id FROM checkpoints
    WHERE page_path = ? AND status = 'pending' AND intent IN ('write', 'move')${CHOICES[choice]}`;
  return entries.all(waiting, path).map((row) => String(row['id']));
}

/** Withdraws what waits on a page that goes: kept, it would later land on whatever text stands at the path then. */
export function withdrawPending(
  entries: HistoryEntries,
  path: string,
  choice: ProposalChoice = 'all',
  ids?: readonly string[],
): void {
  const waiting = pendingOn(entries, path, choice);
  // Given ids only narrow the choice: with `a` and `b` waiting, the ids `b` and `x` withdraw `b`
  // alone. An empty list withdraws nothing, whereas leaving the list out withdraws all that wait.
  for (const id of ids ?? waiting) if (waiting.includes(id)) setStatus(entries, id, 'withdrawn');
}

export function pendingMadeHere(entries: HistoryEntries, path: string): Checkpoint[] {
  return entries
    .rows(
      `SELECT * FROM checkpoints WHERE finalized = 1 AND page_path = ? AND status = 'pending' AND intent = 'write'
      AND edit IS NOT NULL AND received = 0`,
      path,
    )
    .map(fromRow);
}

/**
 * An unknown id answers false, just like a received one.
 */
export function madeHere(entries: HistoryEntries, id: string): boolean {
  return entries.all('SELECT 1 FROM checkpoints WHERE id = ? AND received = 0', id).length > 0;
}

export function unsent(entries: HistoryEntries): Checkpoint[] {
  return entries
    .rows(
      `SELECT * FROM checkpoints WHERE finalized = 1 AND status = 'pending' AND received = 0 AND sent = 0
      AND thread_id IS NOT NULL`,
    )
    .map(fromRow);
}

export function markSent(entries: HistoryEntries, id: string): void {
  entries.run('UPDATE checkpoints SET sent = 1 WHERE id = ?', id);
}

/**
 * The time is compared as exact text, and the status plays no part: a rejected or withdrawn entry
 * with an edit counts too.
 */
export function holdsWrite(entries: HistoryEntries, path: string, actorId: string, at: string): boolean {
  const held = 'SELECT 1 FROM checkpoints WHERE page_path = ? AND actor_id = ? AND ended_at = ? AND edit IS NOT NULL';
  return entries.all(held, path, actorId, at).length > 0;
}

/** Drops the cloud's own version of a write for which a proposal stands. */
export function dropServerVersion(
  entries: HistoryEntries,
  path: string,
  actorId: string,
  at: string,
  id: string,
): void {
  // The version to drop shares page, actor and end time with the proposal, but has neither a
  // thread nor an edit. The last condition spares the proposal itself.
  entries.run(
    `DELETE FROM checkpoints WHERE page_path = ? AND actor_id = ? AND ended_at = ? AND thread_id IS NULL
      AND edit IS NULL AND id <> ?`,
    path,
    actorId,
    at,
    id,
  );
}
