// One answer of an agent that runs on a vendor's program: its session and its model, our tools and our conversation.
import { reasonOf } from '@corvelane/storage';
import type { AgentRuntime } from '../../runtime/agent-runtime.ts';
import { endRun } from '../../runtime/run/run-end.ts';
import { addUsage, emptyUsage } from '../../runtime/run/usage.ts';
import { endedByMonthBudget, openRun, type Conversation } from '../../runtime/turn/open-run.ts';
import { wasTakenOver } from '../../runtime/turn/taken-over.ts';
import type { AgentTurnParams, TurnResult } from '../../runtime/turn/turn-params.ts';
import { converse } from './converse.ts';
import { loadedIn } from './handed-prompt.ts';
import { externalTurn, replyOf, type ExternalTurn, type Program } from './turn-state.ts';

/** Ends as failed when the program fails, and itself fails only when the turn cannot be prepared or stored. */
export async function runExternalTurn(
  runtime: AgentRuntime,
  params: AgentTurnParams,
  conversation: Conversation,
  program: Program,
): Promise<TurnResult> {
  const opened = await openRun(runtime, params, conversation);
  // A month budget that is used up ends the turn here, before any turn state is built or the
  // program is spoken to.
  const refused = await endedByMonthBudget(params, opened);
  if (refused) return refused;

  const turn = externalTurn(opened, { parts: runtime.parts, params, waiting: conversation.waiting }, program);
  const { run, setup, mirror, reads, label, identity } = turn;
  await converse(turn);
  // Bookkeeping may fail without costing the answer: an error here becomes a warning, and the
  // reply is still stored and the run still ended.
  try {
    await noteFigures(turn);
  } catch (error) {
    const what = "The run's cost, sign-in state, window, occupancy and loaded tools";
    setup.files.warn(`${what} could not be recorded: ${reasonOf(error)}`);
  }
  reads.tellOfOthers(label);

  const reply = replyOf(turn);
  if (reply && !wasTakenOver(setup.signal)) {
    await params.store.appendMessages(identity.threadId, runtime.parts.markOffers([reply]));
  }
  // Dropped only after the reply has been appended, so a store that throws leaves the unfinished
  // state in place.
  await turn.unfinished.drop();
  // With no session at all, `undefined === null` is false, so `sentAnything` is true only for a
  // session that exists and resumed nothing.
  await endRun(params, setup, run, {
    sentAnything: turn.session?.resumed === null,
    lastRequestInput: mirror.contextUsed,
    breakdown: () => (mirror.usage.input > 0 ? turn.breakdown?.() : undefined),
  });
  // Listeners get a copy, so later changes to `run` do not reach them.
  params.onEvent?.({ type: 'done', run: structuredClone(run) });
  return { run, responseText: mirror.text };
}

async function noteFigures(turn: ExternalTurn): Promise<void> {
  const { run, setup, mirror, spend, host, agentId, identity, params, vendor } = turn;
  // Has to come before the next check: an unknown failure of a signed-out turn turns into
  // `auth_missing` and thereby also clears `signedIn`.
  if (turn.signedOut && run.status === 'failed' && run.errorKind === 'unknown') run.errorKind = 'auth_missing';
  if (run.errorKind === 'auth_missing' || run.errorKind === 'auth_expired') {
    await host.state.patch(agentId, { signedIn: false });
  }
  const { costUsd } = spend;
  Object.assign(run, { costUsd, usage: addUsage(run.usage ?? emptyUsage(), mirror.usage) });
  // The run has its cost and usage by now; a turn that was taken over must not also write to the
  // thread's metadata.
  if (wasTakenOver(setup.signal)) return;
  const loadedTools = loadedIn(turn);
  // Unknown figures are left out rather than set to undefined, because the spread below would
  // otherwise wipe the values kept from earlier turns.
  const figures = {
    ...(vendor.costIsSessionTotal && mirror.costUsd !== undefined && { costUsdCumulative: mirror.costUsd }),
    ...(mirror.contextWindow !== undefined && { contextWindow: mirror.contextWindow }),
    ...(mirror.contextUsed !== undefined && { contextUsed: mirror.contextUsed }),
    ...(loadedTools.length > 0 && { loadedTools }),
  };
  await params.store.changeMeta(identity.threadId, (meta) =>
    meta?.external ? { ...meta, external: { ...meta.external, ...figures } } : meta,
  );
}
