// One answer of one agent in one conversation, from the person's message to the stored end.
import type { AgentRuntime } from '../agent-runtime.ts';
import { endRun } from '../run/run-end.ts';
import { noteWhatItDid } from '../run/run-record.ts';
import { answer } from './answer/answer.ts';
import { beginTurn } from './begin-turn.ts';
import { endedByMonthBudget, openRun, type Conversation } from './open-run.ts';
import type { AgentTurnParams, TurnResult } from './turn-params.ts';

/** Ends as failed when the model fails, and itself fails only when the turn cannot be prepared or stored. */
export async function runAgentTurn(
  runtime: AgentRuntime,
  params: AgentTurnParams,
  conversation: Conversation,
): Promise<TurnResult> {
  const opened = await openRun(runtime, params, conversation);
  const { run, setup } = opened;
  const refused = await endedByMonthBudget(params, opened);
  if (refused) return refused;

  const { waiting } = conversation;
  const { turn, pruning } = await beginTurn({ ...opened, parts: runtime.parts, params, waiting });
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
