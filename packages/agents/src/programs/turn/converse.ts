// The part of a program's turn that may fail in any way: the program is started, asked, listened to and ended.
import type { ContentBlock, StopReason } from '@agentclientprotocol/sdk';
import type { ThreadMessage } from '@corvelane/protocol';
import { reasonOf } from '@corvelane/storage';
import { askingTools, chatApprovals } from '../../runtime/calls/chat-approvals.ts';
import { GO_ON_TEXT } from '../../runtime/model/request-messages.ts';
import { threadLineage } from '../../runtime/run/run-record.ts';
import { storeMessage } from '../../runtime/turn/store-message.ts';
import { promptWithDeadline } from '../session/deadlines.ts';
import { messageOfFailure } from '../session/failures.ts';
import { fileBlocks } from './file-blocks.ts';
import { handedTo, questionOf, type Question } from './handed-prompt.ts';
import { openProgram } from './open-program.ts';
import type { OpenSession } from './open-session.ts';
import { missedBy, outcomesIn, unanswered } from './replay.ts';
import { settleCards } from './settle-cards.ts';
import { endAsFailed, endAsTold, retelling } from './turn-end.ts';
import type { ExternalTurn } from './turn-state.ts';

/** Notes on the run how it ended. Nothing that it started is left when it answers. */
export async function converse(turn: ExternalTurn): Promise<void> {
  // An error from any step of the conversation is noted on the run and does not reject the call.
  try {
    endAsTold(turn, await talk(turn));
  } catch (error) {
    endAsFailed(turn, error);
  }
  // Runs after both endings, because a turn that failed halfway may have left a server, a program
  // or folders behind.
  await putAway(turn);
}

/**
 * The order matters: the run is stored before the program starts, the cards are settled before the
 * messages are read, and the prompt is built from what was read.
 */
async function talk(turn: ExternalTurn): Promise<StopReason> {
  const { params, identity, setup, run, waiting, label, deadline, spend } = turn;
  const { store } = params;
  const { threadId, meta } = identity;
  const { decisions, files } = setup;
  const approvedForChat = await chatApprovals(store, meta, setup, waiting);
  await store.startRun(run, threadLineage(params), params);
  // The listener gets a copy, so later changes to the run do not alter the event it holds.
  params.onEvent?.({ type: 'started', run: structuredClone(run) });
  const question = await questionOf(turn);
  // A continuing turn brings no new message to store.
  if (!setup.continuing) await storeMessage(params, turn);

  const handed = await handedTo(turn);
  const { agent, init, session } = await openProgram(turn, handed, new Set(askingTools(turn, approvedForChat)));
  // Can run twice in a turn. The prompt is noted before it is sent, the usage once an answer
  // comes, so a prompt that fails adds none here.
  const ask = async (prompt: ContentBlock[]): Promise<StopReason> => {
    handed.addPrompt(prompt);
    const answer = await promptWithDeadline(agent.connection, { sessionId: session.sessionId, prompt }, deadline, {
      onAbandoned: (why) => files.warn(`${label} failed the turn it was already told to stop: ${why}`),
    });
    spend.addAnswer(answer);
    return answer.stopReason;
  };

  // Runs the approved calls and settles the declined ones. The read that follows then finds their
  // outcomes, which go into the prompt.
  await settleCards({ store, threadId, runId: run.id, decisions, tools: handed.tools, signal: deadline });
  const messages = await store.readMessagesSinceDigest(threadId);
  const texts = textsFor(turn, session, question, messages);
  const takes = init.agentCapabilities?.promptCapabilities ?? {};
  // Files come from each message the program has not answered yet, so a retry after a failed turn
  // sends the earlier attachments again. `Promise.all` keeps them in the order of the messages.
  const attached = await Promise.all(unanswered(messages).map((message) => fileBlocks(message, files, takes)));
  const stopReason = await ask([...texts.map(textBlock), ...attached.flat()]);
  // The answer to the second prompt is returned unchecked, so refused edits are explained at most
  // once a turn.
  return needsRetelling(turn, stopReason) ? ask([textBlock(retelling(turn.refusedEdits))]) : stopReason;
}

const textBlock = (text: string): ContentBlock => ({ type: 'text', text });

/** The question, after all that the program has not heard of yet. */
function textsFor(
  { run, agentId, label, setup }: ExternalTurn,
  { resumed, lost }: OpenSession,
  { said, isTrailing: asksTrailing, framed }: Question,
  messages: readonly ThreadMessage[],
): string[] {
  // A lost session is no failure: the turn goes on in a new one, and the run carries a warning.
  if (lost !== undefined) {
    const why = `${label} no longer has this conversation's session (${messageOfFailure(lost)})`;
    setup.files.warn(`${why}, so a new one started from the transcript.`);
  }
  // In a resumed session the program already knows its own turns, so what it missed depends on
  // `resumed`.
  const missed = missedBy({ agentId, resumed: resumed !== null, runId: run.id, asksTrailing }, messages);
  const outcomes = outcomesIn(messages);
  const isToldToGoOn = setup.continuing && outcomes.length === 0; // an outcome is reason enough
  // Empty parts fall away. With one approved call and no new message, the outcome can thus be the
  // whole prompt.
  return [missed, ...outcomes, framed(said || (isToldToGoOn ? GO_ON_TEXT : ''))].filter(Boolean);
}

function needsRetelling(
  { vendor, deadline, spend, refusedEdits, caps }: ExternalTurn,
  stopReason: StopReason,
): boolean {
  // The program must have cancelled the turn itself; after the deadline a new prompt would only
  // prolong a stopped run.
  if (!vendor.retellsRefusedEdits || stopReason !== 'cancelled' || deadline.aborted) return false;
  // The second prompt needs a step and money left, hence the checks of the step limit and the
  // budget.
  return refusedEdits.length > 0 && caps.maxSteps > 1 && !spend.overBudget;
}

async function putAway({ label, setup, server, agent, folders }: ExternalTurn): Promise<void> {
  // Either may be undefined when the turn failed early, which counts as settled. Waiting for both
  // means that a failure of one does not cut the other short.
  const closed = await Promise.allSettled([server?.close(), agent?.close()]);
  // Folders go after the program and the server have been closed, as both may still use them until
  // then.
  const disposed = await Promise.allSettled([folders?.dispose?.()]);
  for (const ended of [...closed, ...disposed]) {
    if (ended.status === 'rejected') {
      setup.files.warn(`${label} did not shut down cleanly: ${reasonOf(ended.reason)}`);
    }
  }
}
