/*
 * Stores each run as a record in its conversation's folder and keeps the conversation's meta in
 * step. startRun writes the meta and then the run; recordRunEnd later adds the run to the meta's
 * totals but leaves the run's own record to writeRun. Runs that a closed app left as running are
 * found by reconcileInterruptedRuns and closed by markInterrupted. A damaged record throws on a
 * direct read, while listRuns and reconcileInterruptedRuns pass over the conversation that holds
 * it.
 */
import { join } from 'node:path';
import { SAFE_ID, type AgentRun, type ThreadMeta } from '@corvelane/protocol';
import { keysIn } from './folder.ts';
import { released } from './messages/claims.ts';
import {
  endedMeta,
  startedMeta,
  type RunEndOptions,
  type ThreadChoices,
  type ThreadLineage,
} from './metas/meta-changes.ts';
import { changeMeta, threadIds } from './metas/metas.ts';
import { parseRun, THREAD_RUN_VERSION, unlessUnreadable } from './records.ts';
import { byTime, changeThread, now, readRecord, share, writeRecord, type ThreadState } from './state.ts';
import { rewriteMessages } from './transcripts/transcripts.ts';
import { keepUnfinished } from './transcripts/unfinished-replies.ts';

export async function readRunFile(threads: ThreadState, threadId: string, runId: string): Promise<AgentRun | null> {
  const path = threads.folders.run(threadId, runId);
  return readRecord(threads, { threadId, file: `runs/${runId}.json`, path }, parseRun);
}

export async function writeRun(threads: ThreadState, run: AgentRun): Promise<void> {
  await changeThread(threads, run.threadId, async () => {
    // An unreadable record is not replaced.
    const before = await readRunFile(threads, run.threadId, run.id);
    // A mark once set stays: the run's own comes first, then the stored one. Only a run with
    // neither gets this folder's id, and a cloud run gets none, as it did not run here.
    const replicaId = run.replicaId ?? before?.replicaId ?? (run.ranOn === 'cloud' ? null : threads.remote?.replicaId);
    const marked: AgentRun = replicaId ? { ...run, replicaId } : run;
    const path = threads.folders.run(run.threadId, run.id);
    await share(threads, { threadId: run.threadId, kind: 'run', run: marked }, () =>
      writeRecord(path, { runVersion: THREAD_RUN_VERSION, ...marked }),
    );
  });
}

/**
 * Only a conversation whose runCount is still 0 or missing gets a started meta. From 1 on the
 * callback answers null, so the lineage and choices passed here change nothing.
 */
export async function startRun(
  threads: ThreadState,
  run: AgentRun,
  lineage: ThreadLineage,
  choices: ThreadChoices,
): Promise<void> {
  // The meta goes first: the cloud refuses a run of a conversation it was not sent.
  await changeMeta(threads, run.threadId, (meta) => (meta?.runCount ? null : startedMeta(run, meta, lineage, choices)));
  await writeRun(threads, run);
}

/**
 * To be called once for a run: endedMeta adds usage, cost and one to runCount each time, so a
 * second call would turn a count of 3 into 4 for the same run.
 */
export const recordRunEnd = (threads: ThreadState, run: AgentRun, options: RunEndOptions): Promise<ThreadMeta> =>
  changeMeta(threads, run.threadId, (meta) => endedMeta(run, options, meta, now()));

export async function readRuns(threads: ThreadState, threadId: string): Promise<AgentRun[]> {
  const ids = await keysIn(join(threads.folders.of(threadId), 'runs'), '.json');
  const runs = await Promise.all(ids.filter((id) => SAFE_ID.test(id)).map((id) => readRunFile(threads, threadId, id)));
  return runs.filter((run) => run !== null).toSorted((a, b) => byTime(a.startedAt, b.startedAt));
}

export async function readRun(
  threads: ThreadState,
  runId: string,
): Promise<{ run: AgentRun; threadId: string } | null> {
  if (!SAFE_ID.test(runId)) return null;
  for (const threadId of await threadIds(threads)) {
    const run = await readRunFile(threads, threadId, runId);
    if (run) return { run, threadId };
  }
  return null;
}

export async function dismissRun(threads: ThreadState, runId: string, at: string): Promise<AgentRun | null> {
  const run = (await readRun(threads, runId))?.run;
  // A run that was dismissed before keeps its first time.
  if (!run || run.status === 'running' || run.dismissedAt) return run ?? null;
  const dismissed = { ...run, dismissedAt: at };
  await writeRun(threads, dismissed);
  return dismissed;
}

export async function listRuns(threads: ThreadState, agentId?: string): Promise<AgentRun[]> {
  const ids = await threadIds(threads);
  const runs = await Promise.all(ids.map((threadId) => unlessUnreadable(readRuns(threads, threadId))));
  return runs
    .flatMap((found) => found ?? [])
    .filter((run) => agentId === undefined || run.agentId === agentId)
    .toSorted((a, b) => byTime(b.startedAt, a.startedAt));
}

export async function reconcileInterruptedRuns(
  threads: ThreadState,
  liveRunIds: readonly string[],
  tell: (run: AgentRun) => void,
): Promise<number> {
  let closed = 0;
  // A run that starts while this looks around is as live as those named.
  const begun = now();
  // This app's closing says nothing about a cloud run. The comparison is strict, so a run that
  // starts in the very millisecond of `begun` is left alone.
  const isInterrupted = ({ id, status, ranOn, startedAt }: AgentRun): boolean =>
    status === 'running' && ranOn !== 'cloud' && startedAt < begun && !liveRunIds.includes(id);
  for (const threadId of await threadIds(threads)) {
    const runs = (await unlessUnreadable(readRuns(threads, threadId))) ?? [];
    const interrupted = runs.filter(isInterrupted);
    const marked = (await unlessUnreadable(markInterrupted(threads, threadId, interrupted))) ?? [];
    marked.forEach(tell);
    closed += interrupted.length;
  }
  return closed;
}

/** Says of runs that they did not end by themselves, nor by the person's will. */
export async function markInterrupted(
  threads: ThreadState,
  threadId: string,
  interrupted: readonly AgentRun[],
): Promise<AgentRun[]> {
  // Without this return, a conversation with nothing to close would still be marked failed below.
  if (interrupted.length === 0) return [];
  const at = now();
  const marked = interrupted.map((run): AgentRun => ({
    ...run,
    status: 'failed',
    endedAt: run.endedAt ?? at,
    errorKind: 'interrupted',
    errorMessage: 'The app closed before this run finished.',
  }));
  // Each run's record is written last. If the app dies before that, the run still reads as running
  // and the next reconcile takes it up again, so the two steps ahead of it may happen twice.
  for (const run of marked) {
    await keepUnfinished(threads, run);
    await rewriteMessages(threads, threadId, (held) => released(held, run.id, () => null));
    await writeRun(threads, run);
  }
  // runCount stays as it was. After a first run that was cut off, startRun therefore builds the
  // meta anew, and the lastStatus set here makes startedMeta keep fields such as `hidden` and
  // reportHome.
  await changeMeta(threads, threadId, (meta) => meta && { ...meta, lastStatus: 'failed', updatedAt: at });
  return marked;
}
