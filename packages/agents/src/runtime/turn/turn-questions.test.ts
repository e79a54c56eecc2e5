/*
 * Follows tool calls that wait for a person, from the question through the answer to the one time
 * they are carried out. A turn that ends on such calls leaves them in the stored messages, `open`
 * reads them back from there, and a later turn with an empty prompt brings the decisions. The
 * tools note each execution in an array, so the tests can tell a call that ran from one that was
 * merely answered. Between turns they change the store or the connectors, or make the model fail,
 * to see which questions and permissions outlast that.
 */
import { jsonSchema, tool, type ToolSet } from 'ai';
import { afterEach, expect, test } from 'vitest';
import { noConnectorTools } from '../../connectors/turn-connectors.ts';
import { textOf } from '../../threads/messages/messages.ts';
import { claimAnswers } from '../calls/claims.ts';
import { waitingCalls } from '../calls/waiting-calls.ts';
import { openWorkplace, type Workplace } from '../test/workplace.ts';

let place: Workplace;
afterEach(() => place.close());

/**
 * Shared by the tests of this file, so those that check it empty it first. It holds the questions
 * in the order in which they were carried out.
 */
const asked: string[] = [];
const ask_user = tool({
  inputSchema: jsonSchema<{ question: string }>({ type: 'object', properties: { question: { type: 'string' } } }),
  needsApproval: true,
  execute: async ({ question }) => {
    asked.push(question);
    return `answered ${question}`;
  },
});
/**
 * The id is the question's text as well, so `asked` reads as a list of ids.
 */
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
    // The turn that asks and the turns that answer must be given the same secret, as the approval
    // is signed in one and checked in another.
    const approvalSecret = 'signing';
    const { run } = await place.say('Paint it', { approvalSecret });
    const { threadId } = run;
    // Waiting for an answer is no failure: the run ends as succeeded with both questions open.
    expect(run.status).toBe('succeeded');
    const [first, second] = await open(threadId);
    await expect(place.say('Hurry', { threadId })).rejects.toThrow('This conversation is waiting for an answer.');
    // The refused "Hurry" was not stored. There are still just the request and the reply that
    // asks.
    expect(await place.store.readMessages(threadId)).toHaveLength(2);

    // The later question is answered first, to show that the order is free. The model is asked
    // again although q1 still waits, which uses up "One left."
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
    // Earlier output has to be sent in full, not as a pointer to something the provider has
    // stored.
    expect(JSON.stringify(place.models.asked)).not.toContain('item_reference');
    const messages = await place.store.readMessages(threadId);
    // The three texts are one reply, continued over three turns. It now stands after the report
    // that came in between.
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
  // The tool does not run, but the model is told the reason in place of a result.
  await place.say('', { threadId, approvalSecret, approvalDecisions: [{ id: first!.id, approved: false, reason }] });
  expect(place.models.asked.at(-1)!.lastText).toContain(reason);

  await place.say('Ask again', { threadId, approvalSecret });
  const messages = await place.store.readMessages(threadId);
  // Changes the input of the waiting call from "q2" to "pay" behind the turn's back. The approval
  // below then no longer fits what was signed, so the run fails and `asked` stays empty.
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
  // The tool does not ask for approval by itself. The "ask" in this map is what makes it wait.
  place = await openWorkplace({
    tools,
    parts: {
      connectorTools: async () => ({ ...noConnectorTools(), approval: new Map([['mail__send', 'ask' as const]]) }),
    },
  });
  // A reply with a pattern is not used up: this one serves each of the six prompts that begin with
  // "Send".
  place.models.reply({ to: /^Send/, calls: [{ name: 'mail__send', input: {} }] });
  // Only the id differs between the two connectors. The name, and with it the tool's name, stays
  // the same.
  const grant = (id: string) => ({ grants: [{ connector: { id, name: 'Mail' }, mode: 'change' }] }) as never;
  const connectors = grant('cnx_mail');
  const { threadId } = (await place.say('Send one', { connectors })).run;
  const [waiting] = await open(threadId);
  const approvalDecisions = [{ id: waiting!.id, approved: true, allowForChat: true }];
  await place.say('', { threadId, connectors, approvalDecisions });
  expect(await place.store.readMeta(threadId)).toMatchObject({ connectorApprovals: ['mail__send'] });
  await place.say('Send two', { threadId, connectors });
  // The first call ran after the approval, the second without a question.
  expect(calls).toHaveLength(2);
  expect(await open(threadId)).toEqual([]);

  // What was stored before it was noted for which connector.
  await place.store.patchMeta(threadId, { approvedConnectors: undefined });
  // A stored permission that names no connector still counts, so the third call goes through.
  await place.say('Send three', { threadId, connectors });
  expect(calls).toHaveLength(3);
  // Another connector has taken the place and the name of the first.
  await place.say('Send four', { threadId, connectors: grant('cnx_other') });
  // The tool's name is on the approved list, but the permission was for `cnx_mail`, so `cnx_other`
  // has to ask.
  const [asked] = await open(threadId);
  const allowed = [{ id: asked!.id, approved: true, allowForChat: true }];
  await place.say('', { threadId, connectors: grant('cnx_other'), approvalDecisions: allowed });
  await place.say('Send five', { threadId, connectors: grant('cnx_other') });
  // Calls four and five: one approved just now, the next let through by that approval.
  expect(calls).toHaveLength(5);
  await place.say('Send six', { threadId, connectors });
  // The permission went over to `cnx_other`, so going back to `cnx_mail` asks once more.
  expect(await open(threadId)).toHaveLength(1);
});

test('an answered call is never carried out again, however its turn ended', async () => {
  const sent: string[] = [];
  const input = jsonSchema<{ to: string }>({ type: 'object' });
  const send_mail = tool({
    inputSchema: input,
    needsApproval: true,
    execute: async ({ to }) => (sent.push(to), `Sent to ${to}`),
  });
  place = await openWorkplace({ tools: { send_mail } });
  const { store, models } = place;
  models.reply({ calls: [{ name: 'send_mail', id: 'm1', input: { to: 'Ada' } }] });
  const { threadId } = (await place.say('Write to Ada')).run;
  const [waiting] = await open(threadId);
  // Sends the same decision each time, so that it can be tried again after the call has run.
  const decide = () => place.say('', { threadId, approvalDecisions: [{ id: waiting!.id, approved: true }] });

  // The provider fails once the mail is out.
  models.reply({ status: 400, text: 'no' });
  expect((await decide()).run.status).toBe('failed');
  // The run failed, yet the question is closed, because the mail had already gone out. Opening it
  // again would let the same mail be sent twice.
  expect([sent, await open(threadId)]).toEqual([['Ada'], []]);
  await expect(decide()).rejects.toThrow('no longer waiting');
  await place.say('Well?', { threadId });
  // The result was kept in spite of the failure, so the next turn can tell the model about it.
  expect(JSON.stringify(models.asked.at(-1)!.body)).toContain('Sent to Ada');
  expect(sent).toEqual(['Ada']);

  // Nothing came of this one: its model was never asked.
  models.reply({ calls: [{ name: 'send_mail', id: 'm2', input: { to: 'Bob' } }] });
  await place.say('Write to Bob', { threadId });
  const [second] = await open(threadId);
  const answer = { threadId, approvalDecisions: [{ id: second!.id, approved: true }] };
  // Fails before a request could be made. The answer is then not used up: the question is open as
  // before, and the same decision works on the second try.
  const registry = { ...place.registry, languageModel: () => Promise.reject(new Error('No key.')) };
  expect((await place.say('', { ...answer, registry })).run.status).toBe('failed');
  expect(await open(threadId)).toEqual([second]);
  await place.say('', answer);
  expect(sent).toEqual(['Ada', 'Bob']);

  // The process dies while the mail is on its way.
  models.reply({ calls: [{ name: 'send_mail', id: 'm3', input: { to: 'Eve' } }] });
  await place.say('Write to Eve', { threadId });
  const [third] = await open(threadId);
  // Claims the answer for a run that never does anything with it, which is the state a process
  // leaves when it dies between claim and result. The next turn neither sends the mail nor calls
  // it unsent; it tells the model that the outcome is unknown.
  await claimAnswers(store, { threadId, runId: 'dead' }, [{ ...third!, approved: true }]);
  await place.say('And?', { threadId });
  expect(JSON.stringify(models.asked.at(-1)!.body)).toContain('whether it took effect is not known');
  expect(sent).toEqual(['Ada', 'Bob']);
});
