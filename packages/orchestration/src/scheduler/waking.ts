// A conversation that others told something gets a turn to read it.
import { threadHasOpenQuestion } from '@corvelane/agents/actions/derive';
import { failReportTurn } from '@corvelane/agents/actions/failed-turns';
import { MAX_REPORT_TURNS, reportTurnsSincePerson } from '@corvelane/agents/actions/relayed-messages';
import { emitRunEnded } from '@corvelane/agents/orchestrator/forward-run-event';
import type { AgentRun, ThreadMessage } from '@corvelane/protocol';
import { isRelayedMessage } from '@corvelane/protocol/model/threads/threads';
import { inBackground } from '../background.ts';
import type { SchedulerState } from './state.ts';

/**
 * Starts the turn that a conversation is owed, and does not wait for it. Answers false when it is owed one that it cannot
 * have now.
 */
export async function wake(state: SchedulerState, threadId: string): Promise<boolean> {
  const { waking, projects, orchestrator } = state;
  const { store } = orchestrator;
  if (waking.has(threadId)) return false;
  waking.add(threadId);
  let starts = false;
  try {
    const meta = await store.readMeta(threadId);
    if (!meta) return true;
    const runs = await store.readRuns(threadId);
    if (runs.some(({ status }) => status === 'running')) return false;
    const messages = await store.readMessages(threadId);
    if (!owesTurn(messages, runs)) return true;
    // From here on it is the person's word that lets it go on, and with it comes a turn anyway.
    if (reportTurnsSincePerson(messages) > MAX_REPORT_TURNS || threadHasOpenQuestion(messages)) return true;
    if (meta.projectId !== undefined && !((await projects?.mayWake(meta)) ?? true)) return false;
    starts = true;
    inBackground(takeTurn(state, threadId), `conversation ${threadId} could not be told what its agent missed`);
    return true;
  } finally {
    if (!starts) waking.delete(threadId);
  }
}

/** Whether nobody has looked at the last thing that came from elsewhere. */
function owesTurn(messages: readonly ThreadMessage[], runs: readonly AgentRun[]): boolean {
  const at = messages.findLastIndex(({ metadata }) => isRelayedMessage(metadata));
  const last = messages[at];
  if (!last || messages.slice(at).some(({ role }) => role === 'assistant')) return false;
  const told = last.metadata?.at ?? '';
  return !runs.some(({ startedAt }) => startedAt > told);
}

async function takeTurn(state: SchedulerState, threadId: string): Promise<void> {
  const { waking, followUps, orchestrator, events } = state;
  try {
    const elsewhere = await followUps?.continueElsewhere?.(threadId);
    const { finished } = elsewhere ?? (await orchestrator.continueThread(threadId, { trigger: 'report' }));
    waking.delete(threadId);
    await finished;
  } catch (error) {
    emitRunEnded(events, await failReportTurn(orchestrator.store, threadId, error));
  } finally {
    waking.delete(threadId);
  }
}
