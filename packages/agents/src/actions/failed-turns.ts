/*
 * Closes or adds a run record, so that a turn that could not start still shows as failed, with its
 * reason.
 */
import type { AgentRun } from '@corvelane/protocol';
import { reasonOf } from '@corvelane/storage';
import type { ThreadStore } from '../threads/store.ts';

/** Records that a conversation's agent could not take up a report or a follow-up. The same failure is noted once. */
export async function failReportTurn(store: ThreadStore, threadId: string, error: unknown): Promise<AgentRun> {
  const last = (await store.readRuns(threadId)).at(-1);
  if (last?.status === 'failed' && last.trigger === 'report') return last;
  const endedAt = new Date().toISOString();
  const end = { status: 'failed', endedAt, errorMessage: reasonOf(error), errorKind: 'unknown' } as const;
  // A run that had begun is ended in place: end is spread last and replaces the status, while the
  // id and trigger stay, so one attempt leaves one run.
  if (last?.status === 'running') {
    const failed: AgentRun = { ...last, ...end };
    await store.writeRun(failed);
    await store.recordRunEnd(failed);
    return failed;
  }
  // No run was open, so this one starts and ends at the same instant.
  const run: AgentRun = {
    id: crypto.randomUUID(),
    threadId,
    agentId: (await store.readMeta(threadId))?.agentId ?? '',
    trigger: 'report',
    title: '',
    startedAt: endedAt,
    costUsd: 0,
    costStatus: 'estimated',
    touchedPages: [],
    sources: [],
    ...end,
  };
  await store.startRun(run);
  await store.recordRunEnd(run);
  return run;
}
