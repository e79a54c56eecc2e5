/*
 * Follows messages from their stored form to what the model reads, and back from the UI form to
 * the stored one. The cases cover who a message is said to come from, how calls without an answer
 * or a result are put into words, and which marks a run leaves on its messages.
 */
import type { ThreadMessage } from '@corvelane/protocol';
import { convertToModelMessages, type ModelMessage, type UIMessage } from 'ai';
import { expect, test } from 'vitest';
import {
  fromUIMessages,
  normaliseApproval,
  notesForUnanswered,
  storedToolName,
  textOf,
  toUIMessages,
  userMessage,
  withModelPrefaces,
} from './messages.ts';

/**
 * Takes the steps in the order they depend on: the prefaces go onto stored messages, which then
 * become UI messages and last the SDK's model messages.
 */
const toModelMessages = async (stored: readonly ThreadMessage[]): Promise<ModelMessage[]> =>
  convertToModelMessages(await toUIMessages(withModelPrefaces(stored)));

const picture = { type: 'file' as const, mediaType: 'image/png', url: 'data:image/png;base64,AAAA' };
/**
 * An assistant message with one question in the given state. The approval id a1 is what a later
 * response must name to count as its answer.
 */
const asking = (state: string, more = {}): ThreadMessage => ({
  id: 'm2',
  role: 'assistant',
  parts: [
    { type: 'step-start' },
    { type: 'text', text: 'Let me ask.' },
    { type: 'tool-ask_user', toolCallId: 'c1', state, input: { question: 'Why?' }, approval: { id: 'a1' }, ...more },
  ],
});

test("a person's message is stored with its files first, under its run's id", () => {
  const stored = userMessage('Hi', { runId: 'r1', at: 'T' }, [picture]);
  expect(stored).toEqual({
    id: 'r1-user',
    role: 'user',
    parts: [picture, { type: 'text', text: 'Hi' }],
    metadata: { runId: 'r1', at: 'T' },
  });
  // Without a run to name it after, the message gets a random id.
  expect(userMessage('Hi', {}).id).toMatch(/^msg-[0-9a-f-]{36}-user$/);
  expect(textOf({ parts: [{ type: 'text', text: 'a' }, picture, { type: 'text', text: 'b' }] })).toBe('ab');
});

test.each([
  [{ reportOf: 't2' }, 'This is not a message from the person. Another agent sent it.\n\nDone.'],
  [{ canvasRenderFailureOf: 'c' }, /^This is not a message from the person\. Another agent/],
  [{ followUpOf: 'fu_1' }, /^This is not a message from the person\. It is the follow-up .*\n\nDone\.$/],
  [{ resolvedProposal: 'p' }, 'Done.'],
])('a message marked %j says to the model who sent it', async (metadata, expected) => {
  // The picture comes first in the content, so the preface has to land on the text part behind it.
  // A resolved proposal gets no preface at all.
  const [message] = await toModelMessages([userMessage('Done.', metadata, [picture])]);
  const [file, text] = message!.content as { type: string; text: string }[];
  expect(file).toMatchObject({ type: 'file' });
  expect(text!.text).toEqual(typeof expected === 'string' ? expected : expect.stringMatching(expected));
});

test('a question that nobody answered reaches the model as a note, an answered one as the call', async () => {
  const history = await toModelMessages([userMessage('Hi', {}), asking('approval-requested')]);
  // The next message from the person came without an approval response, so the call is replaced by
  // a text that repeats its input.
  const [, noted] = notesForUnanswered([...history, { role: 'user', content: 'And?' }]);
  expect(noted!.content).toEqual([
    { type: 'text', text: 'Let me ask.' },
    {
      type: 'text',
      text: '[You proposed ask_user {"question":"Why?"}. A person has not answered yet, so it has not run. Do not propose it again.]',
    },
  ]);
  const answer: ModelMessage = {
    role: 'tool',
    content: [{ type: 'tool-approval-response', approvalId: 'a1', approved: true }],
  };
  const answered = notesForUnanswered([...history, answer]);
  // The very same object comes back, so an answered request is left untouched.
  expect(answered[1]).toBe(history[1]);
  expect(history[1]!.content).toContainEqual(
    expect.objectContaining({ type: 'tool-approval-request', approvalId: 'a1' }),
  );
});

test('a subagent that was cut off is not taken for done', () => {
  const call = { type: 'tool-call' as const, toolCallId: 'c', toolName: 'create_subagent', input: {} };
  // The call has no result after it, so the model reads a note in its place.
  const [message] = notesForUnanswered([{ role: 'assistant', content: [call] }]);
  expect(message!.content).toEqual([{ type: 'text', text: expect.stringContaining('The subagent did not finish') }]);
});

// A result means the call was approved, while a denial or an error counts as not approved. A call
// that still waits gets no approved key.
test.each([
  ['output-available', true],
  ['output-denied', false],
  ['output-error', false],
  ['approval-requested', undefined],
])('the state %s tells how a call was decided', (state, approved) => {
  const part = { type: 'tool-read_url', toolCallId: 'c', state, approval: { id: 'a' } };
  expect(normaliseApproval(part)).toEqual({
    ...part,
    approval: { id: 'a', ...(approved !== undefined && { approved }) },
  });
});

test('only messages of this run get its marks', () => {
  const old = { id: 'm1', role: 'assistant', parts: [], metadata: { runId: 'r1' } } satisfies UIMessage;
  // The older message keeps its own runId r1 and only gains the time it lacked. The new one takes
  // both marks.
  const [kept, fresh] = fromUIMessages([old, { id: 'm2', role: 'assistant', parts: [] }], { runId: 'r2', at: 'T' });
  expect([kept!.metadata, fresh!.metadata]).toEqual([
    { runId: 'r1', at: 'T' },
    { runId: 'r2', at: 'T' },
  ]);
});

test('a stored part names its tool', () => {
  // A dynamic tool without a name gives an empty string, which sets it apart from the null of
  // parts that are no tool call, such as text or a bare number.
  const parts = [
    { type: 'tool-read_file' },
    { type: 'dynamic-tool', toolName: 'x' },
    { type: 'dynamic-tool' },
    { type: 'text' },
    3,
  ];
  expect(parts.map(storedToolName)).toEqual(['read_file', 'x', '', null, null]);
});
