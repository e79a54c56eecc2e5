// Shortens what a model is sent of a long conversation, without parting a tool call from its answer.
import { estimateTokens } from '@corvelane/protocol/util/tokens';
import type { ModelMessage } from 'ai';

const MIN_TAIL_MESSAGES = 2;

/** Tool calls and questions that a message begins. */
function openedIds(message: ModelMessage): string[] {
  if (message.role !== 'assistant' || typeof message.content === 'string') return [];
  return message.content.flatMap((part) => {
    if (part.type === 'tool-call') return [part.toolCallId];
    return part.type === 'tool-approval-request' ? [part.approvalId] : [];
  });
}

function answeredIds(message: ModelMessage): string[] {
  if (message.role !== 'tool') return [];
  return message.content.map((part) => (part.type === 'tool-result' ? part.toolCallId : part.approvalId));
}

function tailKeepsPairs(messages: readonly ModelMessage[], cut: number): boolean {
  const opened = new Set<string>();
  return messages.slice(cut).every((message) => {
    for (const id of openedIds(message)) opened.add(id);
    return answeredIds(message).every((id) => opened.has(id));
  });
}

/** How many messages at the end fit in so many tokens: always two, and more where a call would lose its answer. */
export function tailMessageCount(messages: readonly ModelMessage[], tokens: number): number {
  if (messages.length <= MIN_TAIL_MESSAGES) return messages.length;
  const sizes = messages.map((message) => estimateTokens(JSON.stringify(message)));
  let start = messages.length - MIN_TAIL_MESSAGES;
  let total = sizes.slice(start).reduce((sum, size) => sum + size, 0);
  while (start > 0 && total + sizes[start - 1]! <= tokens) total += sizes[--start]!;
  let whole = start;
  while (whole > 0 && !tailKeepsPairs(messages, whole)) whole--;
  return messages.length - (whole > 0 ? whole : start);
}

/** Leaves tool calls and their results out of all but the last messages. */
async function pruneForContext(messages: readonly ModelMessage[], keepLast: number): Promise<ModelMessage[]> {
  const { pruneMessages } = await import('ai');
  return pruneMessages({ messages: [...messages], toolCalls: `before-last-${keepLast}-messages` });
}

export const pruneToTail = (messages: readonly ModelMessage[], tokens: number): Promise<ModelMessage[]> =>
  pruneForContext(messages, tailMessageCount(messages, tokens));
