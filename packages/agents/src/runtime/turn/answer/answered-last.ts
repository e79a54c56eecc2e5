import { textField, type ThreadMessage } from '@corvelane/protocol';

/**
 * Puts the answered calls at the end of the conversation, where a model expects their results. Reports may have come in
 * after the question, and another question of the same reply may have been answered first.
 */
export function answeredLast(messages: readonly ThreadMessage[], toolCallIds: ReadonlySet<string>): ThreadMessage[] {
  const isAnswered = (part: unknown): boolean => toolCallIds.has(textField(part, 'toolCallId') ?? '');
  const asking = messages.findLast(({ parts }) => parts.some(isAnswered));
  if (!asking) return [...messages];
  const lastStep = asking.parts.findLastIndex((part) => textField(part, 'type') === 'step-start');
  const early = asking.parts.slice(0, Math.max(0, lastStep)).filter(isAnswered);
  const moved =
    early.length === 0
      ? asking
      : {
          ...asking,
          parts: [...asking.parts.filter((part) => !early.includes(part)), { type: 'step-start' }, ...early],
        };
  return [...messages.filter((message) => message !== asking), moved];
}
