// A conversation that others told something gets a turn to read it.
import type { ThreadStore } from '@corvelane/agents';
import { threadHasOpenQuestion } from '@corvelane/agents/actions/derive';
import { failReportTurn } from '@corvelane/agents/actions/failed-turns';
import { MAX_REPORT_TURNS, reportTurnsSincePerson } from '@corvelane/agents/actions/relayed-messages';
import { emitRunEnded } from '@corvelane/agents/orchestrator/forward-run-event';
import type { AgentRun, ThreadMessage } from '@corvelane/protocol';
import { isPersonsWord } from '@corvelane/protocol/model/threads/threads';
import { inBackground } from '../../background.ts';
import type { BroughtConversations } from '../../brought/conversations.ts';
import type { SchedulerState } from '../state.ts';
import { wakesFor } from './own-work.ts';

/**
 * Gives a conversation the turn that it is owed, and answers once that has begun. Answers false when it is owed one that
 * it cannot have now.
 */
export async function wake(state: SchedulerState, threadId: string): Promise<boolean> {
  const { waking } = state;
  if (waking.has(threadId)) return false;
  waking.add(threadId);
  try {
    let due = await owed(state, threadId);
    if (due === 'now') {
      // The person may have gone on elsewhere, or been asked something there.
      await state.orchestrator.bringUpToDate(threadId);
      due = await owed(state, threadId);
    }
    if (due === 'now') await startTurn(state, threadId);
    return due !== 'later';
  } finally {
    waking.delete(threadId);
  }
}

async function owed(
  { projects, brought, orchestrator: { store } }: SchedulerState,
  threadId: string,
): Promise<'now' | 'later' | 'no'> {
  const meta = await store.readMeta(threadId);
  if (!meta) return 'no';
  const runs = await store.readRuns(threadId);
  if (runs.some(({ status }) => status === 'running')) return 'later';
  const messages = await store.readMessages(threadId);
  const unread = unreadIn(messages, runs);
  if (!unread || !(await wakesFor(store, unread, runs))) return 'no';
  if (brought.has(threadId) && !(await comesFromHere(store, brought, unread))) return 'no';
  // From here on it is the person's word that lets it go on, and with it comes a turn anyway.
  if (threadHasOpenQuestion(messages)) return 'no';
  // A project that gets ahead may take more turns, and says why when it takes none.
  if (meta.projectRole !== 'coordinator' && reportTurnsSincePerson(messages) > MAX_REPORT_TURNS) return 'no';
  if (meta.projectId === undefined) return 'now';
  if (!projects) return 'later';
  return (await projects.mayWake(meta)) ? 'now' : 'later';
}

/** Whether the message comes from a conversation in which the person had an agent work on this device. */
async function comesFromHere(
  store: ThreadStore,
  brought: BroughtConversations,
  { metadata }: ThreadMessage,
): Promise<boolean> {
  const from = metadata?.reportOf ?? metadata?.noticeThreadId;
  return from !== undefined && !brought.has(from) && (await store.readMeta(from)) !== null;
}

/** The last thing that came from elsewhere, as long as nobody has looked at it. */
export function unreadIn(messages: readonly ThreadMessage[], runs: readonly AgentRun[]): ThreadMessage | undefined {
  const at = messages.findLastIndex((message) => message.role === 'user' && !isPersonsWord(message));
  const last = messages[at];
  if (!last || messages.slice(at).some(({ role }) => role === 'assistant')) return undefined;
  const told = last.metadata?.at ?? '';
  return runs.some(({ startedAt }) => startedAt > told) ? undefined : last;
}

async function startTurn({ followUps, orchestrator, events }: SchedulerState, threadId: string): Promise<void> {
  const failed = async (error: unknown): Promise<void> =>
    emitRunEnded(events, await failReportTurn(orchestrator.store, threadId, error));
  try {
    const elsewhere = await followUps?.continueElsewhere?.(threadId);
    const { finished } = elsewhere ?? (await orchestrator.continueThread(threadId, { trigger: 'report' }));
    inBackground(finished.catch(failed), `conversation ${threadId} could not be told what its agent missed`);
  } catch (error) {
    await failed(error);
  }
}
