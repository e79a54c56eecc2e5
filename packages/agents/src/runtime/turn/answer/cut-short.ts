// A reply that was stopped holds pieces that no model may be sent again, such as a call without a result.
import { textField } from '@corvelane/protocol';
import type { UIMessage } from 'ai';
import { storedToolName } from '../../../threads/messages/messages.ts';

const FINISHED = new Set<string | undefined>(['output-available', 'output-error']);

type Part = UIMessage['parts'][number];

const withoutCutShortState = (parts: readonly Part[]): Part[] =>
  parts.filter((part) => part.type !== 'reasoning' && !isUnfinishedCall(part)).map(withoutProviderMetadata);

const isUnfinishedCall = (part: Part): boolean =>
  storedToolName(part) !== null && !FINISHED.has(textField(part, 'state'));

function withoutProviderMetadata(part: Part): Part {
  const kept = Object.entries(part).filter(([key]) => !/^(?:provider|callProvider|resultProvider)Metadata$/.test(key));
  return Object.fromEntries(kept) as Part;
}

/** Cleans what an attempt wrote; the parts of a reply that it went on with stay as they are. */
export function cutShortReply(reply: UIMessage, extended: UIMessage | undefined): UIMessage {
  const old = extended?.parts.length ?? 0;
  return { ...reply, parts: [...reply.parts.slice(0, old), ...withoutCutShortState(reply.parts.slice(old))] };
}

/** Whether a message says anything: a model refuses one that does not. */
export const saysSomething = ({ role, parts }: UIMessage): boolean =>
  role !== 'assistant' || parts.some(({ type }) => type !== 'step-start');
