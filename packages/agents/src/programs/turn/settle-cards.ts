// Carries out what the person decided about the calls that waited. The program's turn that made them is over, so it is
// told with the next prompt what came of them.
import { isObject, textField } from '@corvelane/protocol';
import { reasonOf } from '@corvelane/storage';
import type { ToolSet } from 'ai';
import { READ_URL_TOOL } from '../../actions/derive.ts';
import { claimAnswers, releaseClaims } from '../../runtime/calls/claims.ts';
import { waitingCalls, type WaitingCall } from '../../runtime/calls/waiting-calls.ts';
import type { ApprovalDecision } from '../../runtime/turn/turn-params.ts';
import { forRun } from '../../threads/messages/claims.ts';
import type { ThreadStore } from '../../threads/store.ts';
import { callLoopTool } from './tool-server.ts';

interface Decided {
  readonly store: ThreadStore;
  readonly threadId: string;
  readonly runId: string;
  readonly decisions: readonly ApprovalDecision[];
  readonly tools: ToolSet;
  readonly signal: AbortSignal;
}

type Outcome =
  | { state: 'output-denied' }
  | { state: 'output-available'; output: unknown }
  | { state: 'output-error'; errorText: string };

const CUT_OFF = 'The application closed while this call ran. It may have taken effect.';

/**
 * Claims the answers first and reads the messages only then, so the cards are taken from what is
 * stored after the claim. They are settled one after another, each stored before the next begins;
 * a card without a decision stays as it is.
 */
export async function settleCards(decided: Decided): Promise<void> {
  const { store, threadId, runId, decisions, signal } = decided;
  await claimAnswers(store, decided, decisions);
  for (const card of waitingCalls(forRun(await store.readMessagesSinceDigest(threadId), runId))) {
    const decision = decisions.find(({ toolCallId }) => toolCallId === card.toolCallId);
    if (!decision) continue;
    // Looked at before each card, so outcomes already stored remain when the turn is stopped
    // between two of them.
    if (signal.aborted) {
      // A card that is not settled yet is for the person to answer again.
      await releaseClaims(store, decided, new Map());
      signal.throwIfAborted();
    }
    const outcome = runsOnApproval(card.toolName) ? await runCard(decided, card, decision) : answered(decision);
    await storeOutcome(decided, card, outcome);
  }
}

/**
 * A name such as `notes__search` passes by its double underscore. The replay for the next prompt
 * uses the same test to pick which outcomes it words as approved or declined calls.
 */
export const runsOnApproval = (toolName: string): boolean => toolName === READ_URL_TOOL || toolName.includes('__');

/**
 * A question that was approved without an answer, or with an empty one, is stored as declined.
 */
const answered = ({ approved, answer }: ApprovalDecision): Outcome =>
  approved && answer ? { state: 'output-available', output: answer } : { state: 'output-denied' };

/**
 * Never throws for a failing tool: the error becomes the card's outcome and the next card gets its
 * turn. A refusal is looked at before the missing tool, so declining a call to a tool that is gone
 * still counts as declined.
 */
async function runCard(decided: Decided, card: WaitingCall, { approved }: ApprovalDecision): Promise<Outcome> {
  const { toolName, toolCallId, input } = card;
  const tool = decided.tools[toolName];
  if (!approved) return { state: 'output-denied' };
  if (!tool) return { state: 'output-error', errorText: 'This agent no longer has the tool.' };
  // Before it runs: after a crash the card must not be there to be approved again.
  await storeOutcome(decided, card, { state: 'output-error', errorText: CUT_OFF });
  try {
    const output = await callLoopTool(toolName, tool, input, { toolCallId, abortSignal: decided.signal });
    return { state: 'output-available', output };
  } catch (error) {
    return { state: 'output-error', errorText: reasonOf(error) };
  }
}

/**
 * Runs twice for an approved call whose tool exists, first with the cut-off text and then with the
 * real outcome. A failed call keeps `approved: true`, since only a denied one was refused.
 */
function storeOutcome({ store, threadId }: Decided, { id, toolCallId }: WaitingCall, outcome: Outcome): Promise<void> {
  const approval = { id, approved: outcome.state !== 'output-denied' };
  const settled = (part: unknown): unknown => {
    if (!isObject(part) || textField(part, 'toolCallId') !== toolCallId) return part;
    // Takes off what an earlier write left. Otherwise a call that succeeded would carry its output
    // and still the cut-off error text from before it ran.
    const { errorText: _, output: __, claim: ___, ...call } = part;
    return { ...call, ...outcome, approval };
  };
  return store.changeMessages(threadId, (held) =>
    held.map((message) => ({ ...message, parts: message.parts.map(settled) })),
  );
}
