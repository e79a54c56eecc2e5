// One answer of one agent in one conversation, from the person's message to the stored end.
import type { ThreadMeta } from '@corvelane/protocol';
import type { AgentRuntime } from '../agent-runtime.ts';
import { answer } from './answer.ts';
import { beginTurn } from './begin-turn.ts';
import { prepareTurn } from '../prepare/prepare-turn.ts';
import { endRun } from '../run/run-end.ts';
import { carryEarlierAttempt, earlierAttemptOf, newRun, noteWhatItDid, type TurnIdentity } from '../run/run-record.ts';
import type { TurnModel } from './turn-model.ts';
import type { AgentTurnParams, TurnResult } from './turn-params.ts';
import { refusedByMonthBudget } from '../run/usage.ts';
import type { WaitingCall } from '../calls/waiting-calls.ts';

export interface Conversation {
  readonly meta: ThreadMeta | null;
  readonly model: TurnModel;
  /** The questions that are open in it. */
  readonly waiting: readonly WaitingCall[];
}

/** Ends as failed when the model fails, and itself fails only when the turn cannot be prepared or stored. */
export async function runAgentTurn(
  runtime: AgentRuntime,
  params: AgentTurnParams,
  { meta, model, waiting }: Conversation,
): Promise<TurnResult> {
  const runId = params.runId ?? crypto.randomUUID();
  const identity: TurnIdentity = {
    ...model,
    runId,
    threadId: params.threadId ?? runId,
    startedAt: new Date().toISOString(),
    meta,
    info: params.registry.modelInfo(model.modelRef),
  };
  const run = newRun(params, identity);
  const earlier = await earlierAttemptOf(params, identity.threadId);
  const setup = await prepareTurn(runtime, params, identity, run);
  carryEarlierAttempt(run, setup.context, earlier);

  if (await refusedByMonthBudget(params, run)) {
    await endRun(params, setup, run, undefined);
    params.onEvent?.({ type: 'done', run: structuredClone(run) });
    return { run, responseText: '' };
  }

  const { turn, pruning } = await beginTurn({ parts: runtime.parts, params, identity, setup, run, waiting });
  const { responseText, deferred } = await answer(turn, pruning);
  if (deferred) {
    noteWhatItDid(run, setup.context, setup.connectorTools.needsReconnect);
    await params.store.writeRun(run);
    params.onEvent?.({ type: 'deferred', run: structuredClone(run), reason: deferred });
    return { run, responseText, deferred };
  }
  await endRun(params, setup, run, turn.meter);
  params.onEvent?.({ type: 'done', run: structuredClone(run) });
  return { run, responseText };
}
