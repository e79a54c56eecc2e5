import { type ThreadMessage, textField } from '@corvelane/protocol';
import { storedToolName } from '../../threads/messages/messages.ts';

const isTick = (part: unknown): boolean =>
  storedToolName(part) === 'mark_done' && textField(part, 'output')?.startsWith('Ticked ') === true;

/** When an agent last ticked an item in a conversation; the empty text for never. */
export const lastTickIn = (messages: readonly ThreadMessage[]): string =>
  messages.findLast(({ parts }) => parts.some(isTick))?.metadata?.at ?? '';
