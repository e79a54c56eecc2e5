import { ThreadWrite, threadWriteKey } from '@corvelane/protocol/model/cloud/thread-writes';
import type { ThreadId } from '@corvelane/protocol/model/threads/thread-ids';
import { now, type Tables } from './tables.ts';

const THREAD_OUTBOX_VERSION = 2;

export interface QueuedThreadWrite {
  seq: number;
  write: ThreadWrite;
  /** As it is stored; a newer one may take its place while this one is on its way. */
  body: string;
}

export function enqueueThreadWrite({ sql }: Tables, write: ThreadWrite): void {
  const { threadId, kind } = write;
  const key = threadWriteKey(write);
  const body = JSON.stringify(write);
  // It carries the whole conversation.
  if (kind === 'rewrite') {
    sql("DELETE FROM thread_outbox WHERE thread_id = ? AND kind IN ('append', 'rewrite')").run(threadId);
  }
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

export const pendingThreadWrites = ({ sql }: Tables): QueuedThreadWrite[] =>
  sql('SELECT seq, body FROM thread_outbox ORDER BY seq')
    .all()
    .map(({ seq, body }) => {
      const text = String(body);
      return { seq: Number(seq), write: ThreadWrite.parse(JSON.parse(text)), body: text };
    });

export const threadWritesWaiting = ({ sql }: Tables, threadId: ThreadId): boolean =>
  sql('SELECT 1 FROM thread_outbox WHERE thread_id = ?').get(threadId) !== undefined;

/** The write was sent as `body`. A newer one that took its place meanwhile stays. */
export const settleThreadWrite = ({ sql }: Tables, seq: number, body: string): void =>
  void sql('DELETE FROM thread_outbox WHERE seq = ? AND body = ?').run(seq, body);

/** The last revision of the server's transcript that this device knows. */
export const threadRevision = ({ sql }: Tables, threadId: ThreadId): number =>
  Number(sql('SELECT revision FROM thread_revision WHERE thread_id = ?').get(threadId)?.['revision'] ?? 0);

export const setThreadRevision = ({ sql }: Tables, threadId: ThreadId, revision: number): void =>
  void sql('INSERT OR REPLACE INTO thread_revision (thread_id, revision) VALUES (?, ?)').run(threadId, revision);
