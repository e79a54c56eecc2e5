/*
 * Plays several turns of one conversation against a scripted model and compares the recorded
 * requests with what was stored. The middle of the file is about what may change from turn to
 * turn: skills and connectors join without disturbing those before them, and the time goes with
 * the newest message alone. The last cases follow the events that a listener gets, and one turn
 * with a tool call from its prompt to its price, on each provider format. Each test opens `place`
 * itself, and it is closed afterwards.
 */
import { jsonSchema, tool } from 'ai';
import { afterEach, expect, test } from 'vitest';
import { noConnectorTools } from '../../connectors/turn-connectors.ts';
import type { LoadedSkill } from '../../skills/loaded-skill.ts';
import { textOf, userMessage } from '../../threads/messages/messages.ts';
import { standardParts } from '../standard-parts.ts';
import { openWorkplace, type Workplace } from '../test/workplace.ts';
import { timeSentence } from './time-sentence.ts';
import type { TurnParts } from './turn-parts.ts';

let place: Workplace;
afterEach(() => place.close());

const lookUp = tool({
  inputSchema: jsonSchema<{ q: string }>({ type: 'object', properties: { q: { type: 'string' } }, required: ['q'] }),
  execute: async ({ q }) => `${q} is in the drawer`,
});

test('a skill that the person names in a later message joins the conversation', async () => {
  place = await openWorkplace({ parts: standardParts });
  // The description is the mark by which a skill is found in the request bodies further down.
  const skill = (key: string): LoadedSkill => {
    const path = `team:Skills/${key}/SKILL.md`;
    return { key, path, name: key, description: `Helps to ${key}`, body: '', files: [path] };
  };
  const availableSkills = [skill('plan'), skill('count')];
  const own = { skills: [skill('plan')], availableSkills };
  const { run } = await place.say('Plan it', own);
  const { threadId } = run;
  await place.say('/count it', { threadId, skills: availableSkills, availableSkills, invokedSkillKeys: ['count'] });
  // `count` is neither chosen nor invoked this time, but its description must still be sent, since
  // it joined the conversation one turn earlier. Hence false, true, true below.
  await place.say('And again', { ...own, threadId });
  const sent = place.models.asked.map(({ body }) => JSON.stringify(body));
  expect(sent.map((body) => body.includes('Helps to plan'))).toEqual([true, true, true]);
  expect(sent.map((body) => body.includes('Helps to count'))).toEqual([false, true, true]);
  expect(place.models.asked[1]!.lastText).toContain('The user invoked /count');
});

test('a connector that comes later joins the conversation, and the tools of the others keep their names', async () => {
  const given: (string | undefined)[][] = [];
  // Stands in for the real connector tools and notes, in the order of the grants, the slug that
  // each connector was given.
  const connectorTools: TurnParts['connectorTools'] = async ({ grants, slugs }) => {
    given.push(grants.map(({ connector }) => slugs.get(connector.id)));
    return noConnectorTools();
  };
  place = await openWorkplace({ parts: { connectorTools } });
  const mail = (id: string) => ({ connector: { id, name: 'Mail' }, mode: 'change' });
  const names = new Map([
    ['con_a', 'Mail'],
    ['con_b', 'Mail'],
  ]);
  const having = (...ids: string[]) => ({ connectors: { grants: ids.map(mail), names } as never });
  const { run } = await place.say('Any mail?', having('con_b'));
  const { threadId } = run;
  await place.say('And now?', { threadId, ...having('con_a', 'con_b') });
  await place.say('And now?', { threadId, ...having('con_a') });
  // `con_b` came first and took "mail". `con_a` has the same name, so it gets its id as slug,
  // although it is listed first in the second turn. It keeps that slug in the third, when "mail"
  // would be free.
  expect(given).toEqual([['mail'], ['mail', 'con_a'], ['con_a']]);
});

test('the time stands with the newest message, and not in what providers cache', async () => {
  place = await openWorkplace({ parts: { timeSentence } });
  const { run } = await place.say('What day is it?');
  await place.say('And now?', { threadId: run.threadId });
  // What wakes an agent later is in the conversation already.
  await place.store.appendMessage(run.threadId, userMessage('Look again', { followUpOf: 'fu_1' }));
  await place.say('', { threadId: run.threadId, continueFromTranscript: true });
  // The second request is the telling one, as it has the first question as history. That question
  // was sent with a time in its own turn and must now be without one.
  const { instructions, input } = place.models.asked[1]!.body;
  const time = /It is \w+day, \d+ \w+ \d{4} at \d\d:\d\d \(.+\)\./g;
  expect(JSON.stringify(input.at(-1))).toMatch(time);
  expect(JSON.stringify([instructions, input.slice(0, -1)])).not.toMatch(time);
  // The woken turn has no new prompt, so the time goes to the message already stored. The `s` flag
  // lets the pattern run across line breaks.
  expect(JSON.stringify(place.models.asked[2]!.body.input.at(-1))).toMatch(/Look again.+It is \w+day/s);
});

test('a long text that comes at once is told at once', async () => {
  // 29 characters repeated 10,000 times make 290,000, which the model sends in a single piece. Cut
  // up on the way, it would show as more than one "text" event.
  const text = 'All the lamps of this house. '.repeat(10_000);
  place = await openWorkplace({ replies: [{ text, atOnce: text.length }] });
  expect((await place.say('Write')).responseText).toBe(text);
  expect(place.events.map(({ type }) => type)).toEqual(['started', 'text', 'done']);
});

test.each(['openai', 'anthropic', 'custom'])('a turn with %s is streamed, priced and kept', async (provider) => {
  place = await openWorkplace({ provider, tools: { look_up: lookUp } });
  const usage = { input: 1000, output: 500 };
  // The tool is called in capitals, and `look_up` runs all the same.
  place.models.reply(
    { text: 'Let me look.', calls: [{ name: 'LOOK_UP', input: { q: 'the key' } }], usage },
    { text: 'In the drawer.', usage },
  );
  const { run, responseText } = await place.say('Where is the key?', { openPath: 'Home.md' });

  expect(responseText).toBe('Let me look.In the drawer.');
  // Both requests count: twice 1000 in and 500 out make 2000 and 1000, at 0.002 for each request.
  expect(run).toMatchObject({ status: 'succeeded', costUsd: 0.004, usage: { input: 2000, output: 1000 } });
  // Shows an event by its text, else by its arguments if it has a name, else by its type. An entry
  // that is empty or undefined leaves nothing between two bars.
  const told = place.events.map((event) => ('text' in event ? event.text : 'name' in event ? event.args : event.type));
  expect(told.join('|')).toBe(
    'started|Let |me |look.||tool-progress|tool-progress|{"q":"the key"}|tool-result|In |the |drawer.|done',
  );

  const { threadId } = run;
  const [question, reply] = await place.store.readMessages(threadId);
  // The message's id is derived from the run's, and only the person's own words are stored. The
  // sentence about the open page is seen in the request alone.
  expect(question).toMatchObject({ id: `${run.id}-user`, role: 'user', parts: [{ text: 'Where is the key?' }] });
  expect(reply).toMatchObject({ role: 'assistant', metadata: { runId: run.id, modelRef: `${provider}:scripted` } });
  // The record on disk must equal the one handed back, so nothing may change in it after the last
  // write.
  expect(await place.store.readRunFile(threadId, run.id)).toEqual(run);
  expect(await place.store.readMeta(threadId)).toMatchObject({ runCount: 1, costUsd: 0.004, lastStatus: 'succeeded' });

  const [first, second] = place.models.asked;
  expect(first!.lastText).toBe('The user has "Home.md" open on screen.\n\n\nWhere is the key?');
  expect(second!.lastText).toContain('the key is in the drawer');
  expect(first!.tools).toEqual(['look_up']);
  if (provider === 'anthropic') {
    const cache_control = { type: 'ephemeral' };
    expect(first!.body).toMatchObject({ cache_control, system: [{ cache_control }], max_tokens: 64_000 });
  }

  await place.say('Thanks', { threadId });
  // The text before the tool call and the text after it are one stored reply, not two.
  expect((await place.store.readMessages(threadId)).map(textOf)).toEqual([
    'Where is the key?',
    'Let me look.In the drawer.',
    'Thanks',
    'ok',
  ]);
});
