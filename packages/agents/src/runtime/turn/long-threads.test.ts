/*
 * Tests how a thread that outgrows the model's context is shortened: first by leaving old tool
 * results out of the request, then by a digest, and by a digest and a second try when the model
 * refuses the input. Most of them seed a thread through conversation(), queue model replies and
 * let place.say run a turn. They then look at the last request sent, at the stored message ids and
 * at the thread's meta. The shared place is opened by each test and closed after it.
 */
import type { ThreadMessage } from '@corvelane/protocol';
import { jsonSchema, tool } from 'ai';
import { afterEach, expect, test } from 'vitest';
import { compactThread } from '../../context/digest.ts';
import { textOf } from '../../threads/messages/messages.ts';
import { openWorkplace, type Workplace } from '../test/workplace.ts';

let place: Workplace;
afterEach(() => place.close());

/**
 * Twenty turns with one such result each make 800,000 characters, so the results outweigh
 * everything else in the thread.
 */
const LONG_TEXT = 'y'.repeat(40_000);
/**
 * Answers just the requests whose text begins like the digest prompt, so it does not use up the
 * replies queued for the turns.
 */
const DIGEST = { to: /^Write the summary/, text: '## Goal\nPaint the house.' };
const read = tool({ inputSchema: jsonSchema<object>({ type: 'object' }), execute: async () => 'x'.repeat(40_000) });
const ask_user = tool({
  inputSchema: jsonSchema<object>({ type: 'object' }),
  needsApproval: true,
  execute: async () => 'Blue',
});
const ids = async (threadId: string) => (await place.store.readMessages(threadId)).map(({ id }) => id);
const sent = (): string => JSON.stringify(place.models.asked.at(-1)!.body);

/** A conversation in which the model read a long file in each of its turns. */
async function conversation(turns: number): Promise<string> {
  const past = Array.from({ length: turns }, (_, turn): ThreadMessage[] => [
    { id: `u${turn}`, role: 'user', parts: [{ type: 'text', text: `Question ${turn}` }] },
    {
      id: `a${turn}`,
      role: 'assistant',
      parts: [
        { type: 'step-start' },
        { type: 'tool-read', toolCallId: `c${turn}`, state: 'output-available', input: {}, output: LONG_TEXT },
        { type: 'text', text: `Answer ${turn}` },
      ],
    },
  ]);
  await place.store.appendMessages('thread', past.flat());
  await place.store.setConnectorsOff('thread', { agentId: 'agt_scout', connectorsOff: [] });
  // The seeded turns have to count as runs, since the digest marks in the meta are run counts.
  await place.store.patchMeta('thread', { runCount: turns, hidden: undefined });
  return 'thread';
}

test('a long conversation goes on without its old tool results, and is digested when that is not enough', async () => {
  place = await openWorkplace({ tools: { read }, replies: [DIGEST] });
  const threadId = await conversation(20);
  place.models.reply({ text: 'Still fits.', usage: { input: 150_000 } });
  await place.say('Go on', { threadId });
  expect(sent()).toContain('Question 0');
  // Splitting gives one piece more than there are matches, so 3 pieces mean that two of the twenty
  // long results are still sent.
  expect(sent().split(LONG_TEXT)).toHaveLength(3);
  expect(await ids(threadId)).not.toContain('digest-1');

  place.models.reply({ text: 'Too much.', usage: { input: 160_000, output: 0 } });
  const { run } = await place.say('And on', { threadId, persona: { budgetUsd: 9 } });
  // The digest is charged to the same run: two requests, with 160,000 input tokens for the answer
  // and 10 for the digest.
  expect(run).toMatchObject({ status: 'succeeded', inputBreakdown: { requests: 2 }, usage: { input: 160_010 } });
  expect((await ids(threadId)).at(-1)).toBe('digest-1');
  // The 20 seeded runs and "Go on" make 21; the turn that writes the digest is not counted yet.
  expect(await place.store.readMeta(threadId)).toMatchObject({ compactionSeq: 1, digestedAtRun: 21 });

  await place.say('What was it about?', { threadId });
  expect(sent()).toContain('Paint the house.');
  expect(sent()).not.toContain('Question 0');
  // An id that occurs twice would make the set smaller than the list.
  const all = await ids(threadId);
  expect(new Set(all).size).toBe(all.length);
});

test('an overlong input is digested, and the person is answered all the same', async () => {
  place = await openWorkplace({ replies: [DIGEST] });
  // No error code comes with this refusal, so the overflow has to be recognised from the message
  // text.
  const message = 'prompt is too long: 210000 tokens > 200000 maximum';
  place.models.reply({ status: 400, message }, { text: 'Here is your answer.' });
  const { run, responseText } = await place.say('My question');
  expect({ status: run.status, responseText }).toEqual({ status: 'succeeded', responseText: 'Here is your answer.' });
  // The second try still ends with the person's question, though the digest is stored after it.
  expect(place.models.asked.at(-1)!.lastText).toBe('My question');
  expect((await place.store.readMessages(run.threadId)).map(textOf)).toEqual([
    'My question',
    '## Goal\nPaint the house.',
    'Here is your answer.',
  ]);
});

// Both the turn and its digest are refused. The run keeps the turn's own error, and the digest's
// error shows up in the warnings alone.
test('a digest that fails leaves a warning and the first failure', async () => {
  place = await openWorkplace({ replies: [{ to: /^Write the summary/, status: 400, message: 'No summary today.' }] });
  place.models.reply({ status: 400, code: 'context_length_exceeded', message: 'Too long.' });
  const { run } = await place.say('My question');
  expect(run).toMatchObject({
    status: 'failed',
    errorKind: 'context_exceeded',
    errorMessage: 'Too long.',
    warnings: ['Could not compact this conversation after it overflowed the model context: No summary today.'],
  });
  // This is the thread's first run, so the count noted with the failure is 0.
  expect(await place.store.readMeta(run.threadId)).toMatchObject({ digestFailedAtRun: 0 });
});

test('no digest buries an open question', async () => {
  place = await openWorkplace({ tools: { ask_user }, replies: [DIGEST] });
  const threadId = await conversation(20);
  place.models.reply({ calls: [{ name: 'ask_user', input: {} }], usage: { input: 190_000, output: 0 } });
  await place.say('Which colour?', { threadId });
  const before = await ids(threadId);
  // The refusal comes from compactThread itself, so a digest asked for outside a turn is held back
  // as well.
  const byHand = compactThread({
    store: place.store,
    threadId,
    model: 'unused',
    toModelMessages: async () => [],
  });
  await expect(byHand).rejects.toThrow('This conversation is waiting for an answer.');

  // The open call is the last part of the last message, and its approval id is what the answer has
  // to name.
  const [{ approval }] = (await place.store.readMessages(threadId)).at(-1)!.parts.slice(-1) as [
    { approval: { id: string } },
  ];
  const approvalDecisions = [{ id: approval.id, approved: true }];
  // The answered turn overflows, yet no digest may be written: the stored ids have to stay exactly
  // as they were.
  place.models.reply({ status: 400, code: 'context_length_exceeded', message: 'Too long.' });
  const overflowed = await place.say('', { threadId, approvalDecisions });
  expect(overflowed.run).toMatchObject({ status: 'failed', errorKind: 'context_exceeded' });
  expect(await ids(threadId)).toEqual(before);
  // The failed run must not use up the answer, so the same decision is accepted once more.
  expect((await place.say('', { threadId, approvalDecisions })).run.status).toBe('succeeded');
});

test('the digest of a thread whose first run was interrupted is not taken for the old one', async () => {
  // The replies serve the refused turn, the digest and the second try, in that order.
  place = await openWorkplace({
    replies: [{ status: 400, code: 'context_length_exceeded' }, { text: 'Sum.' }, { text: 'Yes.' }],
  });
  // The test stores an old digest message but writes no compactionSeq to the meta. A number taken
  // from the meta alone could give digest-1 again, so the new digest has to be digest-2.
  const metadata = { digest: true, digestSeq: 1 };
  await place.store.appendMessage('thread', {
    id: 'digest-1',
    role: 'assistant',
    parts: [{ type: 'text', text: 'Old.' }],
    metadata,
  });
  await place.say('Go on', { threadId: 'thread' });
  expect(await ids('thread')).toContain('digest-2');
});

// Where coordinates() holds, beginTurn does not prune and needsDigest asks for no digest, so a
// coordinator's request has to be shortened in another way.
test('a coordinator sees only the newest part of its conversation', async () => {
  place = await openWorkplace({ tools: { read } });
  const threadId = await conversation(20);
  const project = { id: 'prj_a', folder: 'House', role: 'coordinator', trusted: true, context: 'The house.' } as const;
  await place.say('What next?', { threadId, project });
  expect(sent()).toContain('Answer 19');
  expect(sent()).not.toContain('Question 0');
});
