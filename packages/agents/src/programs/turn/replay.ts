// What a program is told of a conversation that went on without it.
import { isObject, textField, type ThreadMessage } from '@corvelane/protocol';
import { externalAgentOf, type ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import { ASK_USER_TOOL } from '../../actions/derive.ts';
import { withOutcomes } from '../../threads/messages/claims.ts';
import { storedToolName, textOf, withModelPrefaces } from '../../threads/messages/messages.ts';
import { runsOnApproval } from './settle-cards.ts';
import { textOfResult } from './tool-server.ts';

const WHOLE_PREFACE = 'The earlier turns of this conversation follow as a transcript; continue from them.';
const MISSED_PREFACE = 'This was said in the conversation since your last answer:';

const lastAnswerAt = (messages: readonly ThreadMessage[]): number =>
  messages.findLastIndex(({ role }) => role === 'assistant');

/** What was said since anybody answered. */
export const unanswered = (messages: readonly ThreadMessage[]): readonly ThreadMessage[] =>
  messages.slice(lastAnswerAt(messages) + 1).filter(({ role }) => role === 'user');

export const trailingUserText = (messages: readonly ThreadMessage[]): string =>
  withModelPrefaces(unanswered(messages))
    .map((message) => textOf(message).trim())
    .filter(Boolean)
    .join('\n\n');

interface Listener {
  readonly agentId: ExternalAgentId;
  /** Its own session goes on, so it knows all up to its last answer. */
  readonly resumed: boolean;
  /** Whose question the program is told anyway. */
  readonly runId: string;
  /** The question repeats what the conversation ends with. */
  readonly asksTrailing: boolean;
}

/** What others said while the program was not there, and what it was told in a turn that failed before it answered. */
export function missedBy(
  { agentId, resumed, runId, asksTrailing }: Listener,
  messages: readonly ThreadMessage[],
): string {
  const isOwn = ({ role, metadata }: ThreadMessage): boolean =>
    role === 'assistant' && externalAgentOf(metadata?.modelRef ?? '') === agentId;
  const heard = resumed ? messages.findLastIndex(isOwn) + 1 : 0;
  const missed = messages.slice(heard, asksTrailing ? lastAnswerAt(messages) + 1 : undefined);
  const lines = withModelPrefaces(missed.filter(({ metadata }) => metadata?.runId !== runId))
    .map((message) => ({ who: message.role === 'user' ? 'User' : 'Assistant', text: textOf(message).trim() }))
    .flatMap(({ who, text }) => (text ? [`${who}: ${text}`] : []));
  return lines.length > 0 ? [heard > 0 ? MISSED_PREFACE : WHOLE_PREFACE, ...lines].join('\n\n') : '';
}

/** What came of the calls that waited for the person. Nobody has answered since, so the program may not know yet. */
export const outcomesIn = (messages: readonly ThreadMessage[]): string[] =>
  withOutcomes(messages.filter(({ role }) => role === 'assistant').slice(-1)).flatMap(({ parts }) =>
    parts.flatMap(outcomeOf),
  );

function outcomeOf(part: unknown): string[] {
  const toolName = storedToolName(part);
  if (!toolName || !isObject(part) || !isObject(part.approval)) return [];
  const { state, output } = part;
  if (toolName === ASK_USER_TOOL) {
    return state === 'output-available' ? [`Answer to your question: ${textOfResult(output)}`] : [];
  }
  if (!runsOnApproval(toolName)) return [];
  if (state === 'output-denied') return [`The person declined the call to ${toolName}.`];
  if (state === 'output-available') return [`Result of the approved call to ${toolName}:\n${textOfResult(output)}`];
  if (state !== 'output-error') return [];
  return [`The approved call to ${toolName} brought no result: ${textField(part, 'errorText') ?? ''}`];
}
