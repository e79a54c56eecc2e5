// Carries out what the person decided about the calls that waited. The program's turn that made them is over, so it is
// told the outcomes with the next prompt.
import { isObject, textField } from '@corvelane/protocol';
import { reasonOf } from '@corvelane/storage';
import type { ToolSet } from 'ai';
import { ASK_USER_TOOL, READ_URL_TOOL } from '../../actions/derive.ts';
import { claimAnswers, releaseClaims } from '../../runtime/calls/claims.ts';
import { forRun } from '../../threads/claims.ts';
import { waitingCalls, type WaitingCall } from '../../runtime/calls/waiting-calls.ts';
import type { ApprovalDecision } from '../../runtime/turn/turn-params.ts';
import type { ThreadStore } from '../../threads/store.ts';
import { callLoopTool, toMcpResult } from './tool-server.ts';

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

/** Answers one line for each thing that the program has to know. */
export async function settleCards(decided: Decided): Promise<string[]> {
  const { store, threadId, runId, decisions, signal } = decided;
  const lines: string[] = [];
  await claimAnswers(store, decided, decisions);
  for (const card of waitingCalls(forRun(await store.readMessagesSinceDigest(threadId), runId))) {
    const decision = decisions.find(({ toolCallId }) => toolCallId === card.toolCallId);
    if (!decision) continue;
    if (signal.aborted) {
      // A card that is not settled yet is for the person to answer again.
      await releaseClaims(store, decided, new Map());
      signal.throwIfAborted();
    }
    const { outcome, line } = runsOnApproval(card) ? await runCard(decided, card, decision) : answered(card, decision);
    await storeOutcome(decided, card, outcome);
    if (line) lines.push(line);
  }
  return lines;
}

const runsOnApproval = ({ toolName }: WaitingCall): boolean => toolName === READ_URL_TOOL || toolName.includes('__');

function answered(
  { toolName }: WaitingCall,
  { approved, answer }: ApprovalDecision,
): { outcome: Outcome; line?: string } {
  const outcome: Outcome =
    approved && answer ? { state: 'output-available', output: answer } : { state: 'output-denied' };
  return toolName === ASK_USER_TOOL && answer ? { outcome, line: `Answer to your question: ${answer}` } : { outcome };
}

async function runCard(
  decided: Decided,
  card: WaitingCall,
  { approved }: ApprovalDecision,
): Promise<{ outcome: Outcome; line: string }> {
  const { toolName, toolCallId, input } = card;
  const tool = decided.tools[toolName];
  if (!approved) {
    return { outcome: { state: 'output-denied' }, line: `The person declined the call to ${toolName}.` };
  }
  if (!tool) {
    const line = `${toolName} is no longer available to this agent, so the approved call did not run.`;
    return { outcome: { state: 'output-error', errorText: line }, line };
  }
  // Before it runs: after a crash the card must not be there to be approved again.
  await storeOutcome(decided, card, { state: 'output-error', errorText: CUT_OFF });
  try {
    const output = await callLoopTool(toolName, tool, input, { toolCallId, abortSignal: decided.signal });
    const line = `Result of the approved call to ${toolName}:\n${textOfResult(output)}`;
    return { outcome: { state: 'output-available', output }, line };
  } catch (error) {
    const errorText = reasonOf(error);
    return {
      outcome: { state: 'output-error', errorText },
      line: `The approved call to ${toolName} failed: ${errorText}`,
    };
  }
}

const textOfResult = (output: unknown): string =>
  toMcpResult(output)
    .content.map((block) => (block.type === 'text' ? block.text : `[${block.type}]`))
    .join('\n');

function storeOutcome({ store, threadId }: Decided, { id, toolCallId }: WaitingCall, outcome: Outcome): Promise<void> {
  const approval = { id, approved: outcome.state !== 'output-denied' };
  const settled = (part: unknown): unknown => {
    if (!isObject(part) || textField(part, 'toolCallId') !== toolCallId) return part;
    const { errorText: _, output: __, claim: ___, ...call } = part;
    return { ...call, ...outcome, approval };
  };
  return store.changeMessages(threadId, (held) =>
    held.map((message) => ({ ...message, parts: message.parts.map(settled) })),
  );
}
