/*
 * Prepares a turn up to the point where its run can be stored, and ends the run right there when
 * the month's budget is spent. openRun fixes the identity, makes the run from it and lets
 * prepareTurn work out the setup. What an earlier attempt left is carried over last, because that
 * needs the setup's context.
 */
import type { AgentRun, ThreadMeta } from '@corvelane/protocol';
import type { AgentRuntime } from '../agent-runtime.ts';
import type { WaitingCall } from '../calls/waiting-calls.ts';
import { prepareTurn } from '../prepare/prepare-turn.ts';
import type { TurnSetup } from '../prepare/turn-setup.ts';
import { endRun } from '../run/run-end.ts';
import { carryEarlierAttempt, earlierAttemptOf, newRun, type TurnIdentity } from '../run/run-record.ts';
import { refusedByMonthBudget } from '../run/usage.ts';
import type { TurnModel } from './turn-model.ts';
import type { AgentTurnParams, TurnResult } from './turn-params.ts';

export interface Conversation {
  readonly meta: ThreadMeta | null;
  readonly model: TurnModel;
  /** The questions that are open in it. */
  readonly waiting: readonly WaitingCall[];
}

export interface OpenRun {
  readonly identity: TurnIdentity;
  readonly run: AgentRun;
  readonly setup: TurnSetup;
}

/** Makes a turn's record and settles what it works with. Nothing is stored yet. */
export async function openRun(
  runtime: AgentRuntime,
  params: AgentTurnParams,
  { meta, model }: Conversation,
): Promise<OpenRun> {
  // Without a threadId the run's id names the thread too. Passing both ids again lets a later
  // attempt carry on the same run in the same thread.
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
  return { identity, run, setup };
}

/** The end of a run whose agent has spent its month's budget; null for any other. */
export async function endedByMonthBudget(params: AgentTurnParams, { run, setup }: OpenRun): Promise<TurnResult | null> {
  // A refused run sends done without a started before it, and its reply is empty. Listeners get a
  // copy, so later changes to the run do not reach them.
  if (!(await refusedByMonthBudget(params, run))) return null;
  await endRun(params, setup, run, undefined);
  params.onEvent?.({ type: 'done', run: structuredClone(run) });
  return { run, responseText: '' };
}
