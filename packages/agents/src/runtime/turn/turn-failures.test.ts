/*
 * Tests what is left of a turn when the model refuses it, the connection breaks or no key is set.
 * Each test opens a workplace with scripted replies, says something and compares the returned run
 * with what the store holds. The person's message has to survive a failure, and the thread has to
 * stay usable for the next turn. The last test searches files, console output and events for the
 * key.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { textOf } from '../../threads/messages/messages.ts';
import { openWorkplace, SECRET_KEY, type Workplace } from '../test/workplace.ts';

let place: Workplace;
afterEach(() => place.close());

// Here 401, 402 and 404 settle the error kind by themselves. A 400 needs a code to tell more, so
// the same status gives budget_exceeded with insufficient_quota and unknown without it.
test.each([
  [401, undefined, 'auth_expired'],
  [402, undefined, 'budget_exceeded'],
  [404, undefined, 'model_unavailable'],
  [400, 'insufficient_quota', 'budget_exceeded'],
  [400, undefined, 'unknown'],
])('a refusal with %s and %s ends the run as failed', async (status, code, errorKind) => {
  place = await openWorkplace({ replies: [{ to: '', status, message: 'Not like this.', ...(code && { code }) }] });
  const { run, responseText } = await place.say('Hello');
  expect({ run, responseText }).toMatchObject({
    run: { status: 'failed', errorKind, errorMessage: 'Not like this.' },
    responseText: '',
  });
  expect((await place.store.readMessages(run.threadId)).map(textOf)).toEqual(['Hello']);
});

test('without a key nothing is asked', async () => {
  place = await openWorkplace();
  Object.assign(place.inputs, { keys: {} });
  const { run } = await place.say('Hello');
  expect(run).toMatchObject({ errorKind: 'auth_missing', errorMessage: expect.stringMatching(/^No API key is set/) });
  expect(place.models.asked).toEqual([]);
});

test('a connection that breaks in the middle fails the run, and the next turn goes on', async () => {
  place = await openWorkplace({ replies: [{ text: 'one two three four', breaks: 'cut', slowly: 20 }] });
  const { run } = await place.say('Hello');
  expect(run).toMatchObject({ status: 'failed', errorKind: 'transport' });
  const words = async () => (await place.store.readMessages(run.threadId)).map(textOf);
  // The words that came before the break are kept as a reply.
  expect(await words()).toEqual(['Hello', expect.stringMatching(/^one/)]);
  expect((await place.say('Again', { threadId: run.threadId })).responseText).toBe('ok');
  // Two questions, the broken reply and the new answer make four: the next turn adds a reply and
  // leaves the broken one alone.
  expect(await words()).toHaveLength(4);
});

test('a failure that is waited out keeps the run open, and its next attempt carries on', async () => {
  place = await openWorkplace({ replies: [{ status: 401, message: 'Sign in again.' }, { text: 'Here I am.' }] });
  const deferOn = (kind: string): boolean => kind === 'auth_expired';
  const first = await place.say('Hello', { runId: 'run-1', threadId: 'thread-1', deferOn });
  expect(first.deferred).toBe('auth_expired');
  expect(place.events.at(-1)!.type).toBe('deferred');
  // The deferred run stays running in the store, which lets the second call with the same ids take
  // it up.
  expect((await place.store.readRunFile('thread-1', 'run-1'))!.status).toBe('running');
  const second = await place.say('Hello', { runId: 'run-1', threadId: 'thread-1', deferOn });
  // The same start time shows that this is still the first run, and "Hello" is stored once though
  // it was said twice.
  expect(second.run).toMatchObject({ status: 'succeeded', startedAt: first.run.startedAt });
  expect((await place.store.readMessages('thread-1')).map(textOf)).toEqual(['Hello', 'Here I am.']);
});

test('keys and headers reach neither a file nor the log', async () => {
  const logged: unknown[] = [];
  // The spies have to be in place before the workplace opens, or early output would be missed.
  for (const method of ['log', 'warn', 'error', 'info', 'debug'] as const) {
    vi.spyOn(console, method).mockImplementation((...words) => void logged.push(words));
  }
  // The refusal repeats the key, so a raw error message would carry it into the run's record and
  // events.
  place = await openWorkplace({
    replies: [{ status: 401, message: `Nothing for ${SECRET_KEY} here.` }, { text: 'Fine.' }],
  });
  const { run } = await place.say('Hello');
  await place.say('Again', { threadId: run.threadId });
  const files = readdirSync(place.root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  // As latin1 every byte becomes one character, so binary files can be searched for the key as
  // well.
  const texts = files.map((file) => readFileSync(join(file.parentPath, file.name), 'latin1'));
  vi.restoreAllMocks();
  // The key must really have been sent and several files written, or finding no key would prove
  // nothing.
  expect(place.models.asked[0]!.headers.authorization).toBe(`Bearer ${SECRET_KEY}`);
  expect(files.length).toBeGreaterThan(3);
  expect(JSON.stringify([texts, logged, place.events])).not.toContain(SECRET_KEY);
});
