import { isObject, textField, type ThreadMessage } from '@corvelane/protocol';
import { storedToolName } from '../../threads/messages/messages.ts';

/** Refuses whatever would go past an open question. */
export const WAITING_FOR_ANSWER = 'This conversation is waiting for an answer.';

/** A tool call that runs once the person allows it or answers. */
export interface WaitingCall {
  /** By which the answer names it. */
  readonly id: string;
  readonly toolCallId: string;
  readonly toolName: string;
  readonly input: unknown;
}

export const waitingCalls = (messages: readonly ThreadMessage[]): WaitingCall[] =>
  messages.flatMap(({ parts }) =>
    parts.flatMap((part) => {
      const toolName = storedToolName(part);
      const toolCallId = textField(part, 'toolCallId');
      if (!isObject(part) || part.state !== 'approval-requested' || toolName === null || !toolCallId) return [];
      return [{ id: textField(part.approval, 'id') || toolCallId, toolCallId, toolName, input: part.input }];
    }),
  );
