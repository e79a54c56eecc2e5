// What the cloud has of a conversation comes into its folder, and nothing that only the folder has is lost by it.
import { createHash } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { AgentRun, ThreadMeta } from '@corvelane/protocol';
import type { ThreadRecord } from '@corvelane/protocol/model/cloud/cloud-threads';
import type { Checkpoint } from '@corvelane/protocol/model/pages/checkpoints';
import { SAFE_ID } from '@corvelane/protocol/model/vocabulary';
import { CommandRefused } from '@corvelane/storage/cloud/failures';
import { landChange } from './landing.ts';
import { mergeTranscripts } from './merging.ts';
import { lacking, readThere } from './reading.ts';
import { keepEqual, owe } from './sharing.ts';
import { connected, type Connection, isHeld, type ThreadSyncState } from './state.ts';

/** The cloud holds a form of it that only a newer version reads. */
export const UNREADABLE = 'unreadable';

const isGone = (error: unknown): boolean =>
  error instanceof CommandRefused && (error.code === 'not_found' || error.code === 'thread_deleted');

/** Answers the cloud's copy, or null when there is none to have now. */
export async function pull(
  state: ThreadSyncState,
  threadId: string,
  overruled: (change: Checkpoint) => void,
): Promise<ThreadRecord | typeof UNREADABLE | null> {
  const connection = connected(state);
  return connection && pullFrom(connection, threadId, overruled);
}

async function pullFrom(
  { cloud, state }: Connection,
  threadId: string,
  overruled: (change: Checkpoint) => void,
): Promise<ThreadRecord | typeof UNREADABLE | null> {
  const { due, taken, cache, pulled } = state;
  if (isHeld(state, threadId)) return null;
  let there: ThreadRecord | null;
  try {
    there = await readThere(cloud, threadId);
  } catch (error) {
    if (!isGone(error)) throw error;
    due.delete(threadId);
    return null;
  }
  if (!there) return UNREADABLE;
  if (isHeld(state, threadId)) return null;
  const digest = createHash('sha256').update(JSON.stringify(there)).digest('base64');
  const isNew = taken.get(threadId) !== digest || !(await cache.readMeta(threadId));
  if (isNew) await take(state, there, digest);
  let all = true;
  for (const change of there.checkpoints) all = (await landChange(state, threadId, change, overruled)) && all;
  if (all) due.delete(threadId);
  else due.add(threadId);
  if (isNew) pulled.emit({ threadId });
  return there;
}

async function take(state: ThreadSyncState, there: ThreadRecord, digest: string): Promise<void> {
  const { cache, registry, taken } = state;
  const { meta, messages, revision, runs } = there;
  const { id: threadId } = meta;
  await takeMeta(state, meta);
  const lacked = await lacking(state, there);
  for (const write of lacked) owe(state, write);
  let isAhead = false;
  await cache.changeMessages(threadId, (held) => {
    const merged = mergeTranscripts(messages, held);
    isAhead = merged !== messages;
    // Noted together, so that a crash before the folder is written leaves the merged transcript to be written from here.
    if (isAhead) {
      registry.together(() => {
        registry.setThreadRevision(threadId, revision);
        owe(state, { kind: 'rewrite', threadId, messages: merged, revision });
      });
    }
    return keepEqual(held, merged);
  });
  // Until then the folder had an older transcript than this revision's.
  if (!isAhead) registry.setThreadRevision(threadId, revision);
  await takeRuns(state, threadId, runs);
  if (!isAhead && lacked.length === 0) taken.set(threadId, digest);
}

export const takeMeta = ({ cache }: ThreadSyncState, meta: ThreadMeta): Promise<ThreadMeta | null> =>
  cache.changeMeta(meta.id, (held) => {
    const { metaVersion: _, ...known } = held ?? { metaVersion: 0 };
    const { metaVersion: __, ...next } = meta;
    return isDeepStrictEqual(known, next) ? null : meta;
  });

/**
 * Leaves out a run that is still going on another device, which a restart here would take for interrupted, and one that
 * was changed here.
 */
export async function takeRuns(state: ThreadSyncState, threadId: string, runs: readonly AgentRun[]): Promise<void> {
  const { cache, registry, runPulled } = state;
  const own = registry.threadWritesWaiting(threadId)
    ? registry.pendingThreadWrites().flatMap(({ write }) => (write.kind === 'run' ? write.run.id : []))
    : [];
  for (const run of runs) {
    // Its id names a file.
    if (!SAFE_ID.test(run.id) || run.threadId !== threadId || own.includes(run.id)) continue;
    if (run.status === 'running' && run.ranOn !== 'cloud') continue;
    const held = await cache.readRunFile(threadId, run.id);
    const taken = held?.replicaId && !run.replicaId ? { ...run, replicaId: held.replicaId } : run;
    if (isDeepStrictEqual(held, taken)) continue;
    await cache.writeRun(taken);
    runPulled.emit(taken);
  }
}
