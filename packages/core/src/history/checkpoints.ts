import type { DatabaseSync, SQLInputValue, SQLOutputValue } from 'node:sqlite';
import { RpcError, type Actor } from '@corvelane/protocol';
import {
  readCanvasCheckpointBody,
  type CanvasCheckpointBody,
} from '@corvelane/protocol/model/canvas/canvas-checkpoint';
import {
  statusRises,
  type Checkpoint,
  type CheckpointStatus,
  type ProposalShape,
} from '@corvelane/protocol/model/pages/checkpoints';
import { Emitter } from '@corvelane/storage';
import { isBusyOrFull } from '../db/migrations.ts';
import { statementsOf, type Statements } from '../db/statements.ts';
import { transaction } from '../db/transaction.ts';
import { ChangeGroups, type ChangeGroup, type Stamp } from './change-groups.ts';
import { actorOf, fromRow, readWitness, toRow, type CheckpointRow, type WriteWitness } from './rows.ts';

export interface HistoryEvent {
  kind: 'created' | 'updated';
  checkpoint: Checkpoint;
}

interface Note {
  intent: 'delete' | 'move';
  before: string;
  after: string;
  runId?: string | undefined;
  threadId?: string | undefined;
  toolCallId?: string | undefined;
  trashId?: string | undefined;
}

interface ProposalOptions extends Stamp {
  at?: string;
  intent?: Checkpoint['intent'];
  edit?: string | undefined;
}

interface HistoryFilter {
  pagePath?: string | undefined;
  status?: CheckpointStatus | undefined;
  runIds?: readonly string[] | undefined;
  threadIds?: readonly string[] | undefined;
}

/** Which of a page's waiting proposals are meant. */
const CHOICES = {
  all: '',
  madeHere: ' AND received = 0',
  writtenOnAPage: " AND before_text <> ''",
} as const;
type ProposalChoice = keyof typeof CHOICES;

const DAY_MS = 86_400_000;

/** The history of every change made to a workspace, and the proposals that wait for review. */
export class Checkpoints {
  readonly events = new Emitter<HistoryEvent>();
  readonly #db: DatabaseSync;
  readonly #statement: Statements;
  readonly #groups: ChangeGroups;

  constructor(db: DatabaseSync, options: { idleMs?: number; maxMs?: number } = {}) {
    this.#db = db;
    this.#statement = statementsOf(db);
    this.#groups = new ChangeGroups({
      idleMs: options.idleMs ?? 3000,
      maxMs: options.maxMs ?? 60_000,
      due: (group) => this.#flushDue(group),
    });
  }

  /** Adds an edit to the page's open group of this actor. */
  record(path: string, actor: Actor, before: string, after: string, runId?: string, stamp: Stamp = {}): void {
    this.#groups.add(path, actor, before, after, { ...conversationOf({ ...stamp, runId }), via: stamp.via });
  }

  /**
   * Closes the group; text that came back to where it began leaves no trace. While the database is locked or full the
   * group stays open, and is tried again: what it tells of stands in its file.
   */
  flush(path: string, actor: Actor, endedAt = new Date().toISOString()): Checkpoint | null {
    const group = this.#groups.take(path, actor);
    if (!group || group.before === group.after) return null;
    const { path: pagePath, startedAt, ...rest } = group;
    try {
      return this.#add({
        ...rest,
        id: crypto.randomUUID(),
        pagePath,
        status: 'applied',
        intent: 'write',
        startedAt: endedAt < startedAt ? endedAt : startedAt,
        endedAt,
      });
    } catch (error) {
      if (!isBusyOrFull(error)) throw error;
      console.error(`the history of ${path} could not be written`, error);
      this.#groups.putBack(group);
      return null;
    }
  }

  flushAll(): void {
    for (const { path, actor } of this.#groups.all()) this.flush(path, actor);
  }

  #flushDue({ path, actor }: ChangeGroup): void {
    try {
      this.flush(path, actor);
    } catch (error) {
      console.error(`the history of ${path} could not be written`, error);
    }
  }

  /** A move or a delete: one entry at once. */
  note(path: string, actor: Actor, note: Note): Checkpoint {
    const now = new Date().toISOString();
    return this.#add({
      ...conversationOf(note),
      id: crypto.randomUUID(),
      pagePath: path,
      actor,
      status: 'applied',
      startedAt: now,
      endedAt: now,
      intent: note.intent,
      before: note.before,
      after: note.after,
      trashId: note.trashId,
    });
  }

  /** A person's drawing has its own undo in the canvas editor. */
  static recordsCanvasHistory(actor: Actor): boolean {
    return actor.kind === 'agent' || actor.kind === 'external';
  }

  /** Records a canvas write that is about to reach the disk; unseen until it is finalized. */
  recordCanvasWrite(
    path: string,
    actor: Actor,
    body: CanvasCheckpointBody,
    runId?: string,
    stamp: Stamp = {},
    witness: WriteWitness | null = null,
  ): Checkpoint | null {
    if (!Checkpoints.recordsCanvasHistory(actor)) return null;
    const now = new Date().toISOString();
    const checkpoint: Checkpoint = {
      ...conversationOf({ ...stamp, runId }),
      id: crypto.randomUUID(),
      pagePath: path,
      actor,
      status: 'applied',
      startedAt: now,
      endedAt: now,
      before: '',
      after: JSON.stringify(body),
      intent: 'write',
    };
    this.insert(checkpoint, { finalized: false, witness });
    return checkpoint;
  }

  finalizeCanvasWrite(checkpoint: Checkpoint): void {
    this.#run('UPDATE checkpoints SET finalized = 1, write_witness = NULL WHERE id = ?', checkpoint.id);
    this.events.emit({ kind: 'created', checkpoint });
  }

  discard(id: string): void {
    this.#run('DELETE FROM checkpoints WHERE id = ? AND finalized = 0', id);
  }

  unfinalized(): { checkpoint: Checkpoint; witness: WriteWitness | null }[] {
    return this.#rows('SELECT * FROM checkpoints WHERE finalized = 0').map((row) => ({
      checkpoint: fromRow(row),
      witness: readWitness(row.write_witness),
    }));
  }

  canvasDeltaOrNull(checkpoint: Checkpoint): CanvasCheckpointBody | null {
    return readCanvasCheckpointBody(checkpoint.after) ?? null;
  }

  canvasDeltaOf(checkpoint: Checkpoint): CanvasCheckpointBody {
    const body = this.canvasDeltaOrNull(checkpoint);
    if (!body) throw new Error(`Checkpoint ${checkpoint.id} holds no canvas delta and cannot be undone.`);
    return body;
  }

  propose(
    path: string,
    actor: Actor,
    before: string,
    after: string,
    runId?: string,
    options: ProposalOptions = {},
  ): Checkpoint {
    const at = options.at ?? new Date().toISOString();
    return this.#add({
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
  updatePending(id: string, shape: ProposalShape): Checkpoint {
    const { status } = this.#found(id);
    if (status !== 'pending') {
      throw new RpcError(`checkpoint ${id} is ${status}, not pending`, 'checkpoint_not_pending');
    }
    const updated = this.takeShape(id, shape);
    this.#run('UPDATE checkpoints SET sent = 0 WHERE id = ?', id);
    return updated;
  }

  takeShape(id: string, shape: ProposalShape): Checkpoint {
    const present = this.get(id);
    if (present?.status === 'withdrawn') {
      throw new RpcError(`checkpoint ${id} is withdrawn`, 'checkpoint_status_stands');
    }
    transaction(this.#db, () => {
      this.#run(
        'UPDATE checkpoints SET before_text = ?, after_text = ?, ended_at = ?, edit = ?, run_id = ?, tool_call_id = ? WHERE id = ?',
        shape.before,
        shape.after,
        shape.endedAt,
        shape.edit ?? null,
        shape.runId ?? null,
        shape.toolCallId ?? null,
        id,
      );
      if (present && shape.edit) this.dropServerVersion(present.pagePath, present.actor.id, shape.endedAt, id);
    });
    return this.#announceUpdated(id);
  }

  /** A status only ever rises: pending, rejected, withdrawn, applied. */
  setStatus(id: string, status: CheckpointStatus, at = new Date().toISOString()): Checkpoint {
    const present = this.#found(id);
    if (!statusRises(present.status, status)) {
      const stands = `checkpoint ${id} is ${present.status} and does not become ${status}`;
      throw new RpcError(stands, 'checkpoint_status_stands');
    }
    this.#run('UPDATE checkpoints SET status = ?, ended_at = ? WHERE id = ?', status, at, id);
    return this.#announceUpdated(id);
  }

  setRefused(id: string, refused: Checkpoint['refused'] | null): void {
    this.#run('UPDATE checkpoints SET refused = ? WHERE id = ?', refused ?? null, id);
    if (this.get(id)) this.#announceUpdated(id);
  }

  setTrashId(id: string, trashId: string): void {
    this.#run('UPDATE checkpoints SET trash_id = ? WHERE id = ?', trashId, id);
  }

  pendingOn(path: string, choice: ProposalChoice = 'all'): string[] {
    const waiting = `SELECT id FROM checkpoints
      WHERE page_path = ? AND status = 'pending' AND intent IN ('write', 'move')${CHOICES[choice]}`;
    return this.#all(waiting, path).map((row) => String(row['id']));
  }

  /** Withdraws what waits on a page that goes: kept, it would later land on whatever text stands at the path then. */
  withdrawPending(path: string, choice: ProposalChoice = 'all', ids?: readonly string[]): void {
    const waiting = this.pendingOn(path, choice);
    for (const id of ids ?? waiting) if (waiting.includes(id)) this.setStatus(id, 'withdrawn');
  }

  pendingMadeHere(path: string): Checkpoint[] {
    return this.#rows(
      `SELECT * FROM checkpoints WHERE finalized = 1 AND page_path = ? AND status = 'pending' AND intent = 'write'
        AND edit IS NOT NULL AND received = 0`,
      path,
    ).map(fromRow);
  }

  madeHere(id: string): boolean {
    return this.#all('SELECT 1 FROM checkpoints WHERE id = ? AND received = 0', id).length > 0;
  }

  unsent(): Checkpoint[] {
    return this.#rows(
      `SELECT * FROM checkpoints WHERE finalized = 1 AND status = 'pending' AND received = 0 AND sent = 0
        AND thread_id IS NOT NULL`,
    ).map(fromRow);
  }

  markSent(id: string): void {
    this.#run('UPDATE checkpoints SET sent = 1 WHERE id = ?', id);
  }

  holdsWrite(path: string, actorId: string, at: string): boolean {
    const held = 'SELECT 1 FROM checkpoints WHERE page_path = ? AND actor_id = ? AND ended_at = ? AND edit IS NOT NULL';
    return this.#all(held, path, actorId, at).length > 0;
  }

  /** Drops the cloud's own version of a write for which a proposal stands. */
  dropServerVersion(path: string, actorId: string, at: string, id: string): void {
    this.#run(
      `DELETE FROM checkpoints WHERE page_path = ? AND actor_id = ? AND ended_at = ? AND thread_id IS NULL
        AND edit IS NULL AND id <> ?`,
      path,
      actorId,
      at,
      id,
    );
  }

  get(id: string): Checkpoint | null {
    const [row] = this.#rows('SELECT * FROM checkpoints WHERE id = ? AND finalized = 1', id);
    return row ? fromRow(row) : null;
  }

  /** Newest first. */
  list({ pagePath, status, runIds, threadIds }: HistoryFilter = {}, limit?: number): Checkpoint[] {
    const where = ['finalized = 1'];
    const values: SQLInputValue[] = [];
    const narrow = (condition: string, ...given: readonly string[]): void => {
      where.push(condition);
      values.push(...given);
    };
    if (pagePath !== undefined) narrow('page_path = ?', pagePath);
    if (status) narrow('status = ?', status);
    for (const [column, ids] of [
      ['run_id', runIds],
      ['thread_id', threadIds],
    ] as const) {
      if (ids?.length === 0) return [];
      if (ids) narrow(`${column} IN (${ids.map(() => '?').join(', ')})`, ...ids);
    }
    const cut = limit === undefined ? '' : ` LIMIT ${Number(limit)}`;
    return this.#rows(
      `SELECT * FROM checkpoints WHERE ${where.join(' AND ')} ORDER BY ended_at DESC, rowid DESC${cut}`,
      ...values,
    ).map(fromRow);
  }

  /** What happened last, with no more than the beginning of each text. */
  recent(limit: number, textsUpTo: number): Checkpoint[] {
    return this.#rows(
      `SELECT id, page_path, actor_kind, actor_id, actor_name, status, started_at, ended_at, run_id, thread_id,
          tool_call_id, intent, via, trash_id, resource_id, refused, NULL AS edit,
          substr(before_text, 1, ?) AS before_text, substr(after_text, 1, ?) AS after_text
        FROM checkpoints WHERE finalized = 1 ORDER BY ended_at DESC, rowid DESC LIMIT ?`,
      textsUpTo,
      textsUpTo,
      limit,
    ).map(fromRow);
  }

  /** The run that last wrote a file, of those writes that a run made. */
  lastRunOn(path: string): string | null {
    const [row] = this.#all(
      `SELECT run_id FROM checkpoints WHERE finalized = 1 AND page_path = ? AND status = 'applied' AND intent = 'write'
        AND run_id IS NOT NULL ORDER BY ended_at DESC, rowid DESC LIMIT 1`,
      path,
    );
    return row ? String(row['run_id']) : null;
  }

  /** Each page's last agent writer. */
  agentWrites(path?: string): { pagePath: string; actor: Actor; endedAt: string }[] {
    // With max(), SQLite takes the other columns from the row that holds it.
    return this.#rows(
      `SELECT page_path, actor_kind, actor_id, actor_name, max(ended_at) AS ended_at FROM checkpoints
        WHERE finalized = 1 AND status = 'applied' AND actor_kind = 'agent' AND intent = 'write'
        ${path === undefined ? '' : 'AND page_path = ?'} GROUP BY page_path`,
      ...(path === undefined ? [] : [path]),
    ).map((row) => ({ pagePath: row.page_path, actor: actorOf(row), endedAt: row.ended_at }));
  }

  /** History follows a moved page, up to the mark taken when the file left its path. */
  renamePage(from: string, to: string, upTo = this.latest()): void {
    this.#run('UPDATE checkpoints SET page_path = ? WHERE page_path = ? AND rowid <= ?', to, from, upTo);
  }

  latest(): number {
    return Number(this.#all('SELECT coalesce(max(rowid), 0) AS latest FROM checkpoints')[0]?.['latest']);
  }

  /** Forgets settled entries; a proposal is unfinished work, however old. */
  prune(olderThanDays: number): number {
    const cutOff = new Date(Date.now() - olderThanDays * DAY_MS).toISOString();
    return this.#run("DELETE FROM checkpoints WHERE status <> 'pending' AND ended_at < ?", cutOff);
  }

  /** Takes in an entry of another device; whether it was new. */
  import(checkpoint: Checkpoint): boolean {
    const written = transaction(this.#db, () => {
      const { pagePath, actor, endedAt, id, edit } = checkpoint;
      if (edit) this.dropServerVersion(pagePath, actor.id, endedAt, id);
      return this.insert(checkpoint, { ignoreKnown: true, received: true });
    });
    if (written) this.events.emit({ kind: 'created', checkpoint });
    return written > 0;
  }

  insert(
    checkpoint: Checkpoint,
    options: { finalized?: boolean; witness?: WriteWitness | null; ignoreKnown?: boolean; received?: boolean } = {},
  ): number {
    const row = {
      ...toRow(checkpoint),
      finalized: options.finalized === false ? 0 : 1,
      write_witness: options.witness ? JSON.stringify(options.witness) : null,
      received: options.received ? 1 : 0,
    };
    const columns = Object.keys(row);
    return this.#run(
      `INSERT${options.ignoreKnown ? ' OR IGNORE' : ''} INTO checkpoints (${columns.join(', ')})
        VALUES (${columns.map(() => '?').join(', ')})`,
      ...Object.values(row),
    );
  }

  #add(draft: Checkpoint): Checkpoint {
    const checkpoint = withoutAbsent(draft);
    this.insert(checkpoint);
    this.events.emit({ kind: 'created', checkpoint });
    return checkpoint;
  }

  #announceUpdated(id: string): Checkpoint {
    const checkpoint = this.#found(id);
    this.events.emit({ kind: 'updated', checkpoint });
    return checkpoint;
  }

  #found(id: string): Checkpoint {
    const checkpoint = this.get(id);
    if (!checkpoint) throw new Error(`checkpoint not found: ${id}`);
    return checkpoint;
  }

  #rows(sql: string, ...values: SQLInputValue[]): CheckpointRow[] {
    return this.#all(sql, ...values) as unknown as CheckpointRow[];
  }

  #all(sql: string, ...values: SQLInputValue[]): Record<string, SQLOutputValue>[] {
    return this.#db.prepare(sql).all(...values);
  }

  #run(sql: string, ...values: SQLInputValue[]): number {
    return Number(this.#statement(sql).run(...values).changes);
  }
}

function conversationOf({ runId, threadId, toolCallId }: Stamp): Stamp {
  return withoutAbsent({ runId, threadId, toolCallId });
}

function withoutAbsent<T extends object>(value: T): T {
  return Object.fromEntries(Object.entries(value).filter(([, field]) => field !== undefined)) as T;
}
