// Between the stored transcript, the messages that the model library's loop works with, and what a model is sent.
import { isObject, textField } from '@corvelane/protocol';
import { isRelayedMessage, type MessageMetadata, type ThreadMessage } from '@corvelane/protocol/model/threads/threads';
import type { FileUIPart, ModelMessage, ToolSet, UIMessage } from 'ai';

const RELAY_PREFACE = 'This is not a message from the person. Another agent sent it.';
const FOLLOW_UP_PREFACE =
  'This is not a message from the person. It is the follow-up you set for yourself, which has come due. Your note:';

export const isTextPart = (part: unknown): part is { type: 'text'; text: string } =>
  isObject(part) && part.type === 'text' && typeof part.text === 'string';

export const textOf = ({ parts }: Pick<ThreadMessage, 'parts'>): string =>
  parts
    .filter(isTextPart)
    .map((part) => part.text)
    .join('');

/** What the person wrote, as it is stored. */
export function userMessage(text: string, metadata: MessageMetadata, files: readonly FileUIPart[] = []): ThreadMessage {
  const id = `${metadata.runId ?? `msg-${crypto.randomUUID()}`}-user`;
  return { id, role: 'user', parts: [...files, { type: 'text', text }], metadata };
}

/** Tells the model which messages in the person's role the person did not write. */
export const withModelPrefaces = (stored: readonly ThreadMessage[]): ThreadMessage[] =>
  stored.map((message) => {
    if (!isRelayedMessage(message.metadata)) return message;
    const preface = message.metadata?.followUpOf === undefined ? RELAY_PREFACE : FOLLOW_UP_PREFACE;
    const prefaced = (part: unknown) => (isTextPart(part) ? { ...part, text: `${preface}\n\n${part.text}` } : part);
    return { ...message, parts: message.parts.map(prefaced) };
  });

/** Agent programs tell of their own tools under names that a model's provider would refuse. */
export const withCallableNames = (stored: readonly ThreadMessage[]): ThreadMessage[] =>
  stored.map((message) => ({
    ...message,
    parts: message.parts.map((part) => {
      const toolName = textField(part, 'toolName');
      return isObject(part) && toolName ? { ...part, toolName: toolName.replaceAll(/[^\w-]/g, '_') } : part;
    }),
  }));

export async function toUIMessages(stored: readonly ThreadMessage[], tools?: ToolSet): Promise<UIMessage[]> {
  if (stored.length === 0) return [];
  const { validateUIMessages } = await import('ai');
  return validateUIMessages({ messages: stored, ...(tools && { tools: tools as never }) });
}

/**
 * A model refuses a history in which a tool call has no result. Where a person has not answered yet, or the
 * application closed before a call ended, a note says so in place of the call.
 */
export function notesForUnanswered(messages: readonly ModelMessage[]): ModelMessage[] {
  const settled = settledCalls(messages);
  const isOpen = (part: { toolCallId: string }): boolean => !settled.has(part.toolCallId);
  return messages.map((message) => {
    if (message.role !== 'assistant' || typeof message.content === 'string') return message;
    let changed = false;
    const content = message.content.flatMap((part) => {
      const open = (part.type === 'tool-call' || part.type === 'tool-approval-request') && isOpen(part);
      if (!open) return [part];
      changed = true;
      return part.type === 'tool-call' ? [{ type: 'text' as const, text: unansweredNote(part) }] : [];
    });
    return changed ? { ...message, content } : message;
  });
}

function settledCalls(messages: readonly ModelMessage[]): Set<string> {
  const parts = messages.flatMap(({ role, content }) =>
    typeof content === 'string' ? [] : content.map((part) => ({ role, part })),
  );
  const results = parts.flatMap(({ part }) => (part.type === 'tool-result' ? [part.toolCallId] : []));
  const answers = new Set(
    parts.flatMap(({ part }) => (part.type === 'tool-approval-response' ? [part.approvalId] : [])),
  );
  const answered = parts.flatMap(({ part }) =>
    part.type === 'tool-approval-request' && answers.has(part.approvalId) ? [part.toolCallId] : [],
  );
  return new Set([...results, ...answered]);
}

function unansweredNote({ toolName, input }: { toolName?: unknown; input?: unknown }): string {
  if (toolName === 'create_subagent') {
    return '[The subagent did not finish; the app closed. Do not assume it succeeded.]';
  }
  const tool = typeof toolName === 'string' ? toolName : 'a tool';
  const given = JSON.stringify(input ?? {}).slice(0, 300);
  return `[You proposed ${tool} ${given}. A person has not answered yet, so it has not run. Do not propose it again.]`;
}

/** The tool that a stored part calls, or null for a part that calls none. */
export function storedToolName(part: unknown): string | null {
  const type = textField(part, 'type');
  if (type === 'dynamic-tool') return textField(part, 'toolName') ?? '';
  return type?.startsWith('tool-') ? type.slice('tool-'.length) : null;
}

const REFUSED_STATES = new Set(['output-denied', 'output-error']);

/** Writes down how an approval was decided, which the library leaves to be read from the call's state. */
export function normaliseApproval(part: unknown): unknown {
  if (!isObject(part) || storedToolName(part) === null || !isObject(part.approval)) return part;
  const state = textField(part, 'state') ?? '';
  if (part.approval.approved !== undefined || state === 'approval-requested') return part;
  return { ...part, approval: { ...part.approval, approved: !REFUSED_STATES.has(state) } };
}

/** Messages as the library's loop gives them back. Only those that say nothing of themselves yet get this run's marks. */
export const fromUIMessages = (messages: readonly UIMessage[], metadata: MessageMetadata): ThreadMessage[] =>
  messages.map((message) => ({
    id: message.id,
    role: message.role,
    parts: message.parts.map(normaliseApproval),
    metadata: { ...metadata, ...(message.metadata as MessageMetadata | undefined) },
  }));
