import { ThreadWrite, threadWriteKey } from '@corvelane/protocol/model/cloud/thread-writes';
import type { ThreadId } from '@corvelane/protocol/model/threads/thread-ids';
import { now, type Tables } from './tables.ts';

const THREAD_OUTBOX_VERSION = 2;

interface QueuedThreadWrite {
  seq: number;
  write: ThreadWrite;
  /** As it is stored; a newer one may take its place while this one is on its way. */
  body: string;
}

type MetaWrite = Extract<ThreadWrite, { kind: 'meta' }>;

/** Two waiting changes of one meta go as one. */
function withWaitingChanges({ sql }: Pick<Tables, 'sql'>, write: MetaWrite): MetaWrite {
  const row = sql("SELECT body FROM thread_outbox WHERE thread_id = ? AND kind = 'meta'").get(write.threadId);
  if (!row || !write.changed) return write;
  const { changed: waiting } = JSON.parse(String(row['body'])) as MetaWrite;
  const { changed, ...whole } = write;
  return waiting ? { ...whole, changed: [...new Set([...waiting, ...changed])] } : whole;
}

export function enqueueThreadWrite({ sql }: Tables, write: ThreadWrite): void {
  const { threadId, kind } = write;
  const key = threadWriteKey(write);
  const body = JSON.stringify(write.kind === 'meta' ? withWaitingChanges({ sql }, write) : write);
  // It carries the whole transcript.
  if (kind === 'rewrite') {
    sql("DELETE FROM thread_outbox WHERE thread_id = ? AND kind IN ('append', 'rewrite')").run(threadId);
  }
  // Nothing else of the conversation is worth sending, and behind something that is refused it would wait for ever.
  if (kind === 'delete') sql('DELETE FROM thread_outbox WHERE thread_id = ?').run(threadId);
  if (key !== null) {
    const replaced = sql('UPDATE thread_outbox SET body = ? WHERE thread_id = ? AND kind = ? AND key = ?');
    if (replaced.run(body, threadId, kind, key).changes !== 0) return;
  }
  sql('INSERT INTO thread_outbox (version, thread_id, kind, key, body, created_at) VALUES (?, ?, ?, ?, ?, ?)').run(
    THREAD_OUTBOX_VERSION,
    threadId,
    kind,
    key,
    body,
    now(),
  );
}

const queuedWrite = ({ seq, body }: Record<string, unknown>): QueuedThreadWrite => {
  const text = String(body);
  return { seq: Number(seq), write: ThreadWrite.parse(JSON.parse(text)), body: text };
};

export const pendingThreadWrites = ({ sql }: Tables): QueuedThreadWrite[] =>
  sql('SELECT seq, body FROM thread_outbox ORDER BY seq').all().map(queuedWrite);

/** The first that waits behind that place. Whole conversations may wait, too many to hold them all at once. */
export function nextThreadWrite({ sql }: Tables, after: number): QueuedThreadWrite | null {
  const row = sql('SELECT seq, body FROM thread_outbox WHERE seq > ? ORDER BY seq LIMIT 1').get(after);
  return row ? queuedWrite(row) : null;
}

export const dropThreadWrites = ({ sql }: Tables, threadId: ThreadId): void =>
  void sql('DELETE FROM thread_outbox WHERE thread_id = ?').run(threadId);

export const threadWritesWaiting = ({ sql }: Tables, threadId: ThreadId): boolean =>
  sql('SELECT 1 FROM thread_outbox WHERE thread_id = ?').get(threadId) !== undefined;

/** The write was sent as `body`. A newer one that took its place meanwhile stays. */
export const settleThreadWrite = ({ sql }: Tables, seq: number, body: string): void =>
  void sql('DELETE FROM thread_outbox WHERE seq = ? AND body = ?').run(seq, body);

/** Stands for a conversation in a form that this version could not read. */
const UNREAD = -1;

/** The cloud's revision of the transcript that stands in this folder. */
export const threadRevision = ({ sql }: Tables, threadId: ThreadId): number =>
  Math.max(0, Number(sql('SELECT revision FROM thread_revision WHERE thread_id = ?').get(threadId)?.['revision'] ?? 0));

export const unreadThreads = ({ sql }: Tables): ThreadId[] =>
  sql('SELECT thread_id FROM thread_revision WHERE revision = ?')
    .all(UNREAD)
    .map((row) => String(row['thread_id']));

export const setThreadUnread = (tables: Tables, threadId: ThreadId): void =>
  setThreadRevision(tables, threadId, UNREAD);

export const setThreadRevision = ({ sql }: Tables, threadId: ThreadId, revision: number): void =>
  void sql('INSERT OR REPLACE INTO thread_revision (thread_id, revision) VALUES (?, ?)').run(threadId, revision);
