/*
 * Translates between rows of the `checkpoints` table and shared `Checkpoint` records. A null
 * column becomes an absent field on the way out, and an absent field becomes null on the way in.
 * The columns `finalized`, `write_witness`, `received` and `sent` pass through neither direction,
 * so code that needs them has to set or query them itself.
 */
import type { Actor } from '@corvelane/protocol';
import { Checkpoint, CheckpointRefusal } from '@corvelane/protocol/model/pages/checkpoints';

/** Element id to the version nonce that a canvas write gave it, or null where it removed the element. */
export type WriteWitness = Record<string, number | null>;

/** A row of the history's one table; what never leaves this device is not part of the shared record. */
export interface CheckpointRow {
  id: string;
  page_path: string;
  actor_kind: string;
  actor_id: string;
  actor_name: string | null;
  status: string;
  started_at: string;
  ended_at: string;
  /**
   * Some queries put only the beginning of a text here and in `after_text`, so a converted row
   * does not always hold the whole change.
   */
  before_text: string;
  after_text: string;
  run_id: string | null;
  thread_id: string | null;
  tool_call_id: string | null;
  intent: string;
  via: string | null;
  trash_id: string | null;
  finalized: number;
  write_witness: string | null;
  edit: string | null;
  resource_id: string | null;
  received: number;
  sent: number;
  refused: string | null;
}

/**
 * `fromRow` loops over these pairs, but `toRow` names its columns by hand, so a new optional field
 * has to be added in both. `refused` is not listed because it is validated separately.
 */
const OPTIONAL = {
  runId: 'run_id',
  threadId: 'thread_id',
  toolCallId: 'tool_call_id',
  via: 'via',
  trashId: 'trash_id',
  edit: 'edit',
  resourceId: 'resource_id',
} as const;

export function fromRow(row: CheckpointRow): Checkpoint {
  const checkpoint: Checkpoint = {
    id: row.id,
    pagePath: row.page_path,
    actor: actorOf(row),
    status: row.status as Checkpoint['status'],
    startedAt: row.started_at,
    endedAt: row.ended_at,
    before: row.before_text,
    after: row.after_text,
    intent: parseIntent(row.intent),
  };
  for (const [field, column] of Object.entries(OPTIONAL)) {
    const value = row[column];
    // Only null means absent; an empty string is carried over.
    if (value !== null) checkpoint[field] = value;
  }
  // A stored value that the schema does not accept leaves the field off, instead of making the
  // whole row unreadable.
  const refused = CheckpointRefusal.safeParse(row.refused);
  if (refused.success) checkpoint.refused = refused.data;
  return checkpoint;
}

export function toRow(
  checkpoint: Checkpoint,
): Omit<CheckpointRow, 'finalized' | 'write_witness' | 'received' | 'sent'> {
  return {
    id: checkpoint.id,
    page_path: checkpoint.pagePath,
    actor_kind: checkpoint.actor.kind,
    actor_id: checkpoint.actor.id,
    actor_name: checkpoint.actor.displayName ?? null,
    status: checkpoint.status,
    started_at: checkpoint.startedAt,
    ended_at: checkpoint.endedAt,
    before_text: checkpoint.before,
    after_text: checkpoint.after,
    run_id: checkpoint.runId ?? null,
    thread_id: checkpoint.threadId ?? null,
    tool_call_id: checkpoint.toolCallId ?? null,
    intent: checkpoint.intent,
    via: checkpoint.via ?? null,
    trash_id: checkpoint.trashId ?? null,
    edit: checkpoint.edit ?? null,
    resource_id: checkpoint.resourceId ?? null,
    refused: checkpoint.refused ?? null,
  };
}

export function actorOf(row: Pick<CheckpointRow, 'actor_kind' | 'actor_id' | 'actor_name'>): Actor {
  const actor: Actor = { kind: row.actor_kind as Actor['kind'], id: row.actor_id };
  return row.actor_name === null ? actor : { ...actor, displayName: row.actor_name };
}

/**
 * Any other stored intent reads as a write, so an unknown word such as `rename` becomes `write`.
 */
function parseIntent(intent: string): Checkpoint['intent'] {
  return intent === 'delete' || intent === 'move' || intent === 'create_folder' ? intent : 'write';
}

/**
 * Answers null for a null column, broken JSON or a wrong shape. One bad value rejects the whole
 * witness: `{"a":5,"b":null}` is accepted, `{"a":5,"b":"6"}` is not. An empty object passes.
 */
export function readWitness(text: string | null): WriteWitness | null {
  let witness: unknown;
  try {
    witness = JSON.parse(text ?? 'null');
  } catch {
    return null;
  }
  // Arrays and null also have the type `object` in JavaScript, so both are ruled out by name.
  if (typeof witness !== 'object' || witness === null || Array.isArray(witness)) return null;
  const sound = Object.values(witness).every((nonce) => nonce === null || typeof nonce === 'number');
  return sound ? (witness as WriteWitness) : null;
}
