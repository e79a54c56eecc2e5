/*
 * Wraps the `checkpoints` table for the modules that read and change history, and tells listeners
 * about new and changed entries. Reads go through `rows` or `all` and changes through `run`, while
 * `fromRow` and `toRow` translate between columns and shared checkpoints. Storing and announcing
 * are separate steps: `insert` and `run` emit nothing, `add` emits once its insert is done, and
 * code that changes a row with `run` has to call `announceUpdated` if listeners should hear of it.
 */
import type { DatabaseSync, SQLInputValue, SQLOutputValue } from 'node:sqlite';
import type { Actor } from '@corvelane/protocol';
import type { Checkpoint } from '@corvelane/protocol/model/pages/checkpoints';
import { Emitter } from '@corvelane/storage';
import { statementsOf, type Statements } from '../db/statements.ts';
import { transaction } from '../db/transaction.ts';
import type { Stamp } from './change-groups.ts';
import { fromRow, toRow, type CheckpointRow, type WriteWitness } from './rows.ts';

export interface HistoryEvent {
  kind: 'created' | 'updated';
  checkpoint: Checkpoint;
}

/** The history's one table, and who hears of its changes. */
export class HistoryEntries {
  readonly events = new Emitter<HistoryEvent>();
  readonly #db: DatabaseSync;
  readonly #statement: Statements;

  constructor(db: DatabaseSync) {
    this.#db = db;
    this.#statement = statementsOf(db);
  }

  rows(sql: string, ...values: SQLInputValue[]): CheckpointRow[] {
    return this.all(sql, ...values) as unknown as CheckpointRow[];
  }

  all(sql: string, ...values: SQLInputValue[]): Record<string, SQLOutputValue>[] {
    return this.#db.prepare(sql).all(...values);
  }

  /** Answers how many entries it changed. */
  run(sql: string, ...values: SQLInputValue[]): number {
    return Number(this.#statement(sql).run(...values).changes);
  }

  together<T>(work: () => T): T {
    return transaction(this.#db, work);
  }

  get(id: string): Checkpoint | null {
    // An entry with `finalized = 0` counts as absent here, so `found` throws for it and
    // `announceUpdated` cannot emit it.
    const [row] = this.rows('SELECT * FROM checkpoints WHERE id = ? AND finalized = 1', id);
    return row ? fromRow(row) : null;
  }

  found(id: string): Checkpoint {
    const checkpoint = this.get(id);
    if (!checkpoint) throw new Error(`checkpoint not found: ${id}`);
    return checkpoint;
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
    // Names and values come from the same object, which keeps each placeholder in step with its
    // column. With `ignoreKnown`, a row that breaks a uniqueness constraint is skipped and the
    // answer is 0 instead of an error.
    const columns = Object.keys(row);
    return this.run(
      `INSERT${options.ignoreKnown ? ' OR IGNORE' : ''} INTO checkpoints (${columns.join(', ')})
        VALUES (${columns.map(() => '?').join(', ')})`,
      ...Object.values(row),
    );
  }

  add(draft: Checkpoint): Checkpoint {
    const checkpoint = withoutAbsent(draft);
    this.insert(checkpoint);
    this.events.emit({ kind: 'created', checkpoint });
    return checkpoint;
  }

  announceUpdated(id: string): Checkpoint {
    // Reads the row back, so that listeners get what is stored now; call it after the change.
    const checkpoint = this.found(id);
    this.events.emit({ kind: 'updated', checkpoint });
    return checkpoint;
  }
}

/** What every entry says of a change that has just been made. */
export function appliedNow(pagePath: string, actor: Actor, stamp: Stamp) {
  const now = new Date().toISOString();
  const when = { startedAt: now, endedAt: now };
  return { ...conversationOf(stamp), id: crypto.randomUUID(), pagePath, actor, status: 'applied' as const, ...when };
}

export function conversationOf({ runId, threadId, toolCallId }: Stamp): Stamp {
  return withoutAbsent({ runId, threadId, toolCallId });
}

/**
 * Drops only undefined fields: `{ runId: 'r', threadId: undefined }` becomes `{ runId: 'r' }`,
 * while null and empty strings stay.
 */
function withoutAbsent<T extends object>(value: T): T {
  return Object.fromEntries(Object.entries(value).filter(([, field]) => field !== undefined)) as T;
}
