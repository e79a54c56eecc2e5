import { jsonSchema, tool, type ToolSet } from 'ai';
import { afterEach, expect, test } from 'vitest';
import { noConnectorTools } from '../../connectors/turn-connectors.ts';
import { textOf } from '../../threads/transcript.ts';
import { openWorkplace, type Workplace } from '../test/workplace.ts';
import { waitingCalls } from '../calls/waiting-calls.ts';

let place: Workplace;
afterEach(() => place.close());

const asked: string[] = [];
const ask_user = tool({
  inputSchema: jsonSchema<{ question: string }>({ type: 'object', properties: { question: { type: 'string' } } }),
  needsApproval: true,
  execute: async ({ question }) => {
    asked.push(question);
    return `answered ${question}`;
  },
});
const question = (id: string) => ({ name: 'ask_user', id, input: { question: id } });
const answer = { approved: true, answer: 'Blue' };
const open = async (threadId: string) => waitingCalls(await place.store.readMessages(threadId));

test.each(['openai', 'anthropic', 'custom'])(
  'questions of one reply are answered one by one on %s',
  async (provider) => {
    asked.length = 0;
    place = await openWorkplace({ provider, tools: { ask_user }, parts: {} });
    place.models.reply(
      { text: 'Two things.', calls: [question('q1'), question('q2')] },
      { text: 'One left.' },
      { text: 'Done.' },
    );
    const approvalSecret = 'signing';
    const { run } = await place.say('Paint it', { approvalSecret });
    const { threadId } = run;
    expect(run.status).toBe('succeeded');
    const [first, second] = await open(threadId);
    await expect(place.say('Hurry', { threadId })).rejects.toThrow('This conversation is waiting for an answer.');
    expect(await place.store.readMessages(threadId)).toHaveLength(2);

    await place.say('', { threadId, approvalSecret, approvalDecisions: [{ ...answer, id: second!.id }] });
    expect(await open(threadId)).toEqual([first]);
    // A report comes in while the other question waits.
    await place.store.appendMessage(threadId, {
      id: 'report-x-1',
      role: 'user',
      parts: [{ type: 'text', text: 'The paint is here.' }],
      metadata: { reportOf: 'x' },
    });
    const { responseText } = await place.say('', {
      threadId,
      approvalSecret,
      approvalDecisions: [{ ...answer, id: first!.id }],
    });
    expect(responseText).toBe('Done.');
    expect(asked).toEqual(['q2', 'q1']);
    expect(place.models.asked.at(-1)!.lastText).toContain('answered q1');
    expect(await open(threadId)).toEqual([]);
    expect(JSON.stringify(place.models.asked)).not.toContain('item_reference');
    const messages = await place.store.readMessages(threadId);
    expect(messages.map(textOf)).toEqual(['Paint it', 'The paint is here.', 'Two things.One left.Done.']);

    const again = place.say('', { threadId, approvalDecisions: [{ ...answer, id: first!.id }] });
    await expect(again).rejects.toThrow('That question is no longer waiting.');
    expect((await place.say('Thanks', { threadId })).run.status).toBe('succeeded');
  },
);

test('a dismissed question does not run, and an edited one is refused', async () => {
  asked.length = 0;
  place = await openWorkplace({ tools: { ask_user } });
  place.models.reply({ calls: [question('q1')] }, { text: 'As you like.' }, { calls: [question('q2')] });
  const approvalSecret = 'signing';
  const { threadId } = (await place.say('Ask', { approvalSecret })).run;
  const reason = 'A person dismissed this question.';
  const [first] = await open(threadId);
  await place.say('', { threadId, approvalSecret, approvalDecisions: [{ id: first!.id, approved: false, reason }] });
  expect(place.models.asked.at(-1)!.lastText).toContain(reason);

  await place.say('Ask again', { threadId, approvalSecret });
  const messages = await place.store.readMessages(threadId);
  await place.store.rewriteMessages(
    threadId,
    JSON.parse(JSON.stringify(messages).replace('"question":"q2"', '"question":"pay"')),
  );
  const [second] = await open(threadId);
  const { run } = await place.say('', { threadId, approvalSecret, approvalDecisions: [{ ...answer, id: second!.id }] });
  expect(run.status).toBe('failed');
  expect(asked).toEqual([]);
});

test('a connector tool asks until the person allows it for the conversation', async () => {
  const calls: object[] = [];
  const input = jsonSchema<object>({ type: 'object' });
  const tools: ToolSet = { mail__send: tool({ inputSchema: input, execute: async () => (calls.push({}), 'sent') }) };
  place = await openWorkplace({
    tools,
    parts: {
      connectorTools: async () => ({ ...noConnectorTools(), approval: new Map([['mail__send', 'ask' as const]]) }),
    },
  });
  place.models.reply({ to: /^Send/, calls: [{ name: 'mail__send', input: {} }] });
  const connectors = { grants: [] } as never;
  const { threadId } = (await place.say('Send one', { connectors })).run;
  const [waiting] = await open(threadId);
  const approvalDecisions = [{ id: waiting!.id, approved: true, allowForChat: true }];
  await place.say('', { threadId, connectors, approvalDecisions });
  expect(await place.store.readMeta(threadId)).toMatchObject({ connectorApprovals: ['mail__send'] });
  await place.say('Send two', { threadId, connectors });
  expect(calls).toHaveLength(2);
  expect(await open(threadId)).toEqual([]);
});
