// What a program is told of a conversation that it does not hold itself.
import type { ThreadMessage } from '@corvelane/protocol';
import { textOf } from '../../threads/transcript.ts';

const REPLAY_PREFACE = 'The earlier turns of this conversation follow as a transcript; continue from them.';

/** What the person said last, without an answer yet. */
const unanswered = (messages: readonly ThreadMessage[]): readonly ThreadMessage[] =>
  messages.slice(messages.findLastIndex(({ role }) => role === 'assistant') + 1);

export const trailingUserText = (messages: readonly ThreadMessage[]): string =>
  unanswered(messages)
    .filter(({ role }) => role === 'user')
    .map((message) => textOf(message).trim())
    .filter(Boolean)
    .join('\n\n');

/** Leaves out what the prompt of this run says anyway. */
export function transcriptReplay(
  messages: readonly ThreadMessage[],
  { runId, asksTrailing }: { runId: string; asksTrailing: boolean },
): string {
  const asked = new Set(asksTrailing ? unanswered(messages) : []);
  const lines = messages
    .filter((message) => !asked.has(message) && message.metadata?.runId !== runId)
    .map((message) => ({ who: message.role === 'user' ? 'User' : 'Assistant', text: textOf(message).trim() }))
    .flatMap(({ who, text }) => (text ? [`${who}: ${text}`] : []));
  return [REPLAY_PREFACE, ...lines].join('\n\n');
}
