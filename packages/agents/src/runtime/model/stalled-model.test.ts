/*
 * Plays scripted replies that fall silent and checks how the run ends and what is kept of the
 * answer. The limit is cut to 1,000 ms, so a reply held back for 10,000 ms runs into it. Each case
 * opens its own workplace, closed afterwards.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { textOf } from '../../threads/messages/messages.ts';
import { openWorkplace, type Workplace } from '../test/workplace.ts';

// Two minutes of silence, told shorter.
vi.mock('../run/run-caps.ts', async (original) => ({ ...(await original<object>()), STALL_MS: 1_000 }));

let place: Workplace;
afterEach(() => place.close());

test.each([
  ['in the middle of its answer', { text: 'One two three four five six', breaks: 'stall' as const }, /^One two/],
  ['before it says a word', { text: 'Too late.', slowly: 10_000 }, undefined],
])('a model that falls silent %s is given up long before the time of the run is over', async (_, reply, kept) => {
  place = await openWorkplace({ replies: [{ to: /^Count/, ...reply }] });
  // So that loading the model's client does not count.
  await place.say('Hello');
  const { run } = await place.say('Count');
  expect(run).toMatchObject({ status: 'stopped', errorKind: 'timeout' });
  expect(run.errorMessage).toBeUndefined();
  // The first message is the person's own; a second exists only if some text came before the
  // silence.
  const [, answer] = await place.store.readMessages(run.threadId);
  if (kept) expect(textOf(answer!)).toMatch(kept);
  else expect(answer).toBeUndefined();
});
