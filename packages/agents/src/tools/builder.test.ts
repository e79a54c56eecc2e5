/*
 * Checks the tools that offer to set up an agent or a skill, and how an offer is then found,
 * answered and closed in a conversation. Most tests call the tools directly with a context made by
 * hand, while one runs whole turns with a scripted model and reads the offer back from the store.
 * A test that needs a special workplace must set `place` before it calls `assistant`, which opens
 * a plain one only if there is none.
 */
import type { ThreadMessage } from '@corvelane/protocol';
import { ASSISTANT_ID } from '@corvelane/protocol/model/agents/agent-ids';
import { offersOf } from '@corvelane/protocol/model/threads/offers';
import { afterEach, expect, test } from 'vitest';
import type { ToolCall } from '../../../../e2e/stand-ins/model-wire.ts';
import { markOffers, noteOfferCreated, openOfferIn, resolveOffer } from '../actions/offers.ts';
import { standardParts } from '../runtime/standard-parts.ts';
import { openWorkplace, type Workplace } from '../runtime/test/workplace.ts';
import { contextWith } from './test/context-with.ts';
import { toolsAt, type ToolsAtHand } from './test/tools-at.ts';

let place: Workplace | undefined;
afterEach(async () => {
  await place?.close();
  // Without this, `??=` in `assistant` would hand the closed workplace to the next test.
  place = undefined;
});

const agent = { name: 'Clerk', role: 'Files papers', instructions: 'File them.' };
const skill = { name: 'Tidy notes', key: 'tidy-notes', description: 'Tidies', instructions: 'Tidy.' };

/**
 * `open` stands for an offer left unanswered by an earlier turn, and `skillKeys` for the skills of
 * the workspace without the built-in ones.
 */
async function assistant(open: 'agent' | 'skill' | null = null, skillKeys = ['letters']): Promise<ToolsAtHand> {
  place ??= await openWorkplace();
  const builder = { open: open && { messageId: 'm', kind: open }, skillKeys };
  // The roster holds this one persona, so an `existing` id passes only if it is this persona's.
  const personas = [contextWith().persona];
  return toolsAt(place, { persona: { id: ASSISTANT_ID } }, { builder, personas });
}

// Each row spoils one part of a draft that is otherwise good, so the refusal can come only from
// that part.
test.each([
  ['offer_agent', { ...agent, existing: 'agt_gone' }, /^There is no agent with the id agt_gone\. Offer a new agent/],
  ['offer_agent', { ...agent, routine: { schedule: 'daily' } }, /^"daily" is not a valid 5-field cron/],
  ['offer_agent', { ...agent, skills: ['artifacts'] }, /^"artifacts" is not a skill .* you can attach are: letters\.$/],
  ['offer_agent', { ...agent, spaces: ['Notes/', 'Gone'] }, /^"Gone" is not a folder in this workspace/],
  ['offer_skill', { ...skill, key: 'Tidy Notes' }, /^A key is lowercase letters and digits/],
  ['offer_skill', { ...skill, key: 'letters' }, /^A skill with the key \/letters already exists/],
  ['offer_skill', { ...skill, key: 'using-corvelane' }, /already exists/],
  ['offer_skill', { ...skill, files: [{ path: 'scripts/run.py', content: '' }] }, /^"scripts\/run\.py" is not a plain/],
  ['offer_skill', { ...skill, files: [{ path: 'skill.MD', content: '' }] }, /^"skill\.MD" is made from the name/],
])('%s refuses %j', async (name, draft, sentence) => {
  place = await openWorkplace();
  // With this folder in place, "Notes/" passes despite its slash, and "Gone" is the space that is
  // refused.
  await place.client['folder.create']({ path: 'Notes' });
  // An offer is already open here, yet the sentence is about the draft, because a draft is checked
  // before the open offer is.
  expect(await (await assistant('skill')).use(name, draft)).toMatch(sentence);
});

test('there is one offer at a time', async () => {
  const waiting = 'and the person has not answered yet. Wait for their answer.';
  const first = await assistant();
  expect(await first.use('offer_agent', { ...agent, existing: 'agt_a' })).toEqual({
    status: 'offered',
    kind: 'agent',
    message: expect.stringMatching(/^Offered to set up "Clerk" as an agent\. Nothing has changed yet/),
  });
  // The same set of tools remembers the offer it made a moment ago, though its context began with
  // none.
  expect(await first.use('offer_skill', skill)).toBe(`You already offered to set up an agent ${waiting}`);
  // A new set of tools knows of the open offer only through its context, as in a later turn.
  const later = await assistant('skill');
  expect(await later.use('offer_agent', agent)).toBe(`You already offered to set up a skill ${waiting}`);
  // A persona other than the assistant is given no offer tools at all.
  await expect(toolsAt(place!, {}, { builder: { open: null, skillKeys: [] } }).use('offer_skill')).rejects.toThrow();
});

test('an offer stands in the conversation until the person answers it', async () => {
  place = await openWorkplace({ parts: standardParts });
  const { store, models } = place;
  const call = (name: string, input: object): ToolCall => ({ name, input, id: crypto.randomUUID() });
  const wish = { persona: { id: ASSISTANT_ID }, personas: [] };
  // The key "-" is refused, so the tool answers with a sentence, and no offer may be found in the
  // thread afterwards.
  models.reply({ calls: [call('offer_skill', { ...skill, key: '-' })] }, { text: 'No.' });
  const { run } = await place.say('Remember how', wish);
  const { threadId } = run;
  expect(openOfferIn(await store.readMessages(threadId))).toBeNull();

  models.reply({ calls: [call('offer_skill', skill)] }, { text: 'Shall I?' });
  await place.say('Try again', { ...wish, threadId });
  const open = openOfferIn(await store.readMessages(threadId))!;
  expect(open.kind).toBe('skill');

  const by = { kind: 'user' as const, id: 'ada', displayName: 'Ada' };
  const { messageId } = open;
  expect(await resolveOffer(store, threadId, { messageId, answer: 'yes', by })).toBe('skill');
  // The first answer stands: a second one is rejected, even when it says something else.
  await expect(resolveOffer(store, threadId, { messageId, answer: 'no', by })).rejects.toThrow('no longer waiting');
  await noteOfferCreated(store, threadId, { messageId, path: 'team:Skills/tidy-notes/SKILL.md', by });
  const messages = await store.readMessages(threadId);
  // Both notes take their ids from the message of the offer, first the yes and then what was
  // created.
  expect(messages.slice(-2).map(({ id }) => id)).toEqual([`offer-yes-${messageId}`, `offer-created-${messageId}`]);
  expect(openOfferIn(messages)).toBeNull();
});

test('only an answer that is an offer marks its message', () => {
  const message = (role: ThreadMessage['role'], ...parts: object[]): ThreadMessage => ({ id: 'm', role, parts });
  const part = (type: string, output: unknown) => ({ type, toolCallId: 'c', state: 'output-available', output });
  // The first message holds a refusal and an offer, and the offer marks it. The second names its
  // tool in `toolName`. The third comes from another tool and the fourth from the user, so neither
  // is marked.
  const marked = markOffers([
    message('assistant', part('tool-offer_agent', 'Refused.'), part('tool-offer_skill', { kind: 'skill' })),
    message('assistant', { ...part('dynamic-tool', { kind: 'agent' }), toolName: 'offer_agent' }),
    message('assistant', part('tool-other', { kind: 'agent' })),
    message('user', part('tool-offer_agent', { kind: 'agent' })),
  ]);
  expect(marked.map(({ metadata }) => metadata?.offerOf)).toEqual(['skill', 'agent', undefined, undefined]);
  // The open offer is found from the metadata alone, without the parts of the message.
  expect(offersOf([{ id: 'm', ...marked[0]!.metadata }]).open).toEqual({ messageId: 'm', kind: 'skill' });
});
