// Several devices may hold the same conversations, and exactly one of them tells those who handed work on what came of it.
import type { ThreadStore } from '@corvelane/agents';
import type { AgentRun, ThreadMessage, ThreadMeta } from '@corvelane/protocol';

/** Whether it is for this device to tell of a conversation's latest run. */
export async function tellsOf(
  store: ThreadStore,
  { id, parentThreadId = '', parentRunId = '' }: Pick<ThreadMeta, 'id' | 'parentThreadId' | 'parentRunId'>,
  runId?: string,
): Promise<boolean> {
  const own = store.replicaId;
  if (own === null) return true;
  const run = runId === undefined ? (await store.readRuns(id)).at(-1) : await store.readRunFile(id, runId);
  // A run in the cloud was made in no folder; then it is for the one that handed it its work.
  const asked = parentThreadId && parentRunId ? await store.readRunFile(parentThreadId, parentRunId) : null;
  return (run?.replicaId ?? asked?.replicaId ?? own) === own;
}

/** Whether it is for this device to have a conversation read the message. */
export async function wakesFor(
  store: ThreadStore,
  { metadata }: ThreadMessage,
  runs: readonly AgentRun[],
): Promise<boolean> {
  const own = store.replicaId;
  const childId = metadata?.reportOf ?? metadata?.noticeThreadId;
  const child = childId === undefined || own === null ? null : await store.readMeta(childId);
  if (child) return tellsOf(store, child, metadata?.reportRunId);
  return own === null || (runs.at(-1)?.replicaId ?? own) === own;
}
