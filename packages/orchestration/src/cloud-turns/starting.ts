// Asking the cloud for a run, and what came of it.
import type { TurnResult } from '@corvelane/agents';
import type { StartedTurn } from '@corvelane/agents/orchestrator/orchestrator';
import { textOf } from '@corvelane/agents/threads/messages/messages';
import type { Persona } from '@corvelane/protocol';
import { pathId } from '@corvelane/protocol/model/cloud/cloud-requests';
import { RunId, ThreadRunReceipt } from '@corvelane/protocol/model/cloud/cloud-runs';
import type { ThreadRecord } from '@corvelane/protocol/model/cloud/cloud-threads';
import { isAnswerLost } from '@corvelane/storage/cloud/failures';
import { NO_ANSWER } from '@corvelane/storage/cloud/request';
import type { Funding } from '@corvelane/storage/cloud/scope';
import { isGivenUp } from './beginning.ts';
import { follow, readConversation, streamReaders } from './following.ts';
import type { CloudTurnsState } from './state.ts';

export interface TurnInCloud {
  readonly persona: Pick<Persona, 'id' | 'model'>;
  readonly threadId: string;
}

interface StartOptions {
  /** Aborted when nobody waits for the turn any more. */
  readonly given: AbortSignal;
  /** A run that stopped at a limit and goes on. */
  readonly continues?: string | undefined;
}

/** Has the cloud answer the conversation as it stands. */
export async function start(
  state: CloudTurnsState,
  turn: TurnInCloud,
  { given, continues }: StartOptions,
): Promise<StartedTurn> {
  const { scope, threads, assistantTrusted } = state;
  const { threadId } = turn;
  scope.signedIn();
  // Without the message the cloud would answer a question that nobody asked.
  await threads.flushThread(threadId);
  const body = {
    version: 1,
    scope: null,
    ...(await fundingOf(state, turn)),
    assistantTrusted: await assistantTrusted(),
    ...(continues !== undefined && { continues: RunId.parse(continues) }),
  };
  given.throwIfAborted();
  const path = `/api/threads/${pathId(threadId)}/runs`;
  const runId = await askForRun(state, threadId, () => scope.request(path, { method: 'POST', body }, ThreadRunReceipt));
  const finished = follow(state, runId, threadId).then((there) => resultOf(state, runId, threadId, there));
  // Whoever wants only the run's id does not wait for this.
  finished.catch(() => undefined);
  if (isGivenUp(given)) await endRun(state, runId);
  return { runId, finished };
}

export const endRun = ({ scope }: CloudTurnsState, runId: string): Promise<void> =>
  scope.request(`/api/runs/${pathId(runId)}/end`, { method: 'POST' }, NO_ANSWER);

async function fundingOf(
  { scope, store, workspaceModelRef }: CloudTurnsState,
  { persona, threadId }: TurnInCloud,
): Promise<Funding> {
  const meta = await store.readMeta(threadId);
  const modelRef = meta?.runModelRef || persona.model || (await workspaceModelRef());
  return modelRef ? scope.funding(modelRef) : { funding: 'corvelane' };
}

/**
 * When the answer to the request is lost, the run goes on all the same. Asked again, the cloud would do the work twice, so
 * one that this device did not know is taken for the one that was asked for.
 */
export async function askForRun(
  state: CloudTurnsState,
  threadId: string,
  request: () => Promise<ThreadRunReceipt>,
): Promise<string> {
  await streamReaders();
  const known = new Set((await state.store.readRuns(threadId)).map(({ id }) => id));
  try {
    return (await request()).runId;
  } catch (error) {
    if (!isAnswerLost(error)) throw error;
    const there = await readConversation(state, threadId).catch(() => null);
    const begun = there?.runs.findLast(({ id, ranOn }) => ranOn === 'cloud' && !known.has(id));
    if (!begun) throw error;
    return begun.id;
  }
}

async function resultOf(
  { store }: CloudTurnsState,
  runId: string,
  threadId: string,
  there: ThreadRecord | null,
): Promise<TurnResult> {
  const run = there?.runs.find(({ id }) => id === runId) ?? (await store.readRunFile(threadId, runId));
  if (!run) throw new Error(`run ${runId} left no record on ${threadId}`);
  const messages = there?.messages ?? (await store.readMessages(threadId));
  const reply = messages.findLast(({ role, metadata }) => role === 'assistant' && metadata?.runId === runId);
  return { run, responseText: reply ? textOf(reply) : '' };
}
