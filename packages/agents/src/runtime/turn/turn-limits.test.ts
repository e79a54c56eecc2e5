/*
 * Tests the limits that end a run: steps, cost, repeated calls, the month's budget, time and an
 * abort from outside. The scripted models either go on without end, stall in the middle or answer
 * late, so that the limit or the abort is what stops them. Each test checks the run's status and
 * what stays in the thread. Words already said are kept, unless the run was taken over, and a
 * reply that says nothing is not stored.
 */
import { jsonSchema, tool } from 'ai';
import { afterEach, expect, test, vi } from 'vitest';
import { textOf } from '../../threads/messages/messages.ts';
import { openWorkplace, type Workplace } from '../test/workplace.ts';
import { RUN_TAKEN_OVER } from './taken-over.ts';

let place: Workplace;
afterEach(() => place.close());

/**
 * The counter makes each result of next differ, so it never looks like a loop; same gives equal
 * results and does.
 */
let count = 0;
const tools = {
  next: tool({ inputSchema: jsonSchema<object>({ type: 'object' }), execute: async () => `number ${++count}` }),
  same: tool({ inputSchema: jsonSchema<object>({ type: 'object' }), execute: async () => 'as before' }),
};
/**
 * The month test below puts 5,004,000 input tokens at $5.00, so one request here costs about
 * $0.10. Five of them come to $0.50, which ends the run, since reaching the budget is enough.
 */
const usage = { input: 100_000, output: 0 };
const onAndOn = (name: string) => ({ to: '', text: 'More.', calls: [{ name, input: {} }], usage });

test.each([
  [
    { maxSteps: 3 },
    'next',
    { errorKind: 'step_limit', errorMessage: 'The run reached its 3-step limit and stopped before finishing.' },
  ],
  [
    { budgetUsd: 0.5 },
    'next',
    {
      errorKind: 'budget_exceeded',
      errorMessage: 'The run reached its $0.5 budget and stopped.',
      budgetStop: { scope: 'run', limitUsd: 0.5 },
      costUsd: 0.5,
    },
  ],
  [
    {},
    'same',
    { errorKind: 'tool_loop', errorMessage: 'The same tool call repeated five times with the same result.' },
  ],
])('a run with %j that never comes to an end is stopped', async (persona, name, end) => {
  place = await openWorkplace({ replies: [onAndOn(name)], tools });
  const { run } = await place.say('Count', { persona });
  expect(run).toMatchObject({ status: 'stopped', ...end });
  // Each step says "More." once, so the stored reply holds the words of the steps and nothing
  // about the stop.
  const [, reply] = await place.store.readMessages(run.threadId);
  expect(textOf(reply!)).toMatch(/^(More\.)+$/);
});

// One step reaches maxSteps of 1, but the model has nothing more to do, and endedByLimit asks for
// both.
test('a run that comes to its end with its last step is no stopped one', async () => {
  place = await openWorkplace();
  expect((await place.say('Hello', { persona: { maxSteps: 1 } })).run.status).toBe('succeeded');
});

test('a spent month refuses the run before anything is asked or said', async () => {
  // The first run costs $5.004, within its own budget of 9 but over the month's 5, and is shown
  // rounded as $5.00.
  place = await openWorkplace({ replies: [{ text: 'Dear answer', usage: { input: 5_004_000 } }] });
  await place.say('Think hard', { persona: { budgetUsd: 9 } });
  // Emptied so that the check below sees the events of the refused run alone.
  place.events.length = 0;
  const { run } = await place.say('Again', { monthBudgetUsd: 5 });
  expect(run).toMatchObject({
    status: 'failed',
    errorKind: 'budget_exceeded',
    errorMessage: 'Monthly budget of $5 is spent ($5.00 used).',
    budgetStop: { scope: 'month', limitUsd: 5 },
  });
  expect(place.events.map(({ type }) => type)).toEqual(['done']);
  // The second call names no thread, so this is a new one, and it has to stay empty.
  expect(await place.store.readMessages(run.threadId)).toEqual([]);
  expect(place.models.asked).toHaveLength(1);
});

test('a silent model is given up when the time is up, and what it said is kept', async () => {
  place = await openWorkplace({ replies: [{ to: /^Count/, text: 'One two three four five six', breaks: 'stall' }] });
  // So that loading the model's client does not count.
  await place.say('Hello');
  // 0.02 minutes are 1.2 seconds, enough for a few words before the stall.
  const { run } = await place.say('Count', { persona: { timeoutMinutes: 0.02 } });
  expect(run).toMatchObject({
    status: 'stopped',
    errorKind: 'timeout',
    errorMessage: 'The run reached its 0.02-minute limit and was stopped.',
  });
  const [, reply] = await place.store.readMessages(run.threadId);
  expect(textOf(reply!)).toMatch(/^One two/);

  // The conversation goes on from there, which a model refuses to do from its own words.
  await place.say('', { threadId: run.threadId, continueFromTranscript: true });
  expect(place.models.asked.at(-1)!.lastText).toBe('Go on from where you stopped.');
  const messages = await place.store.readMessages(run.threadId);
  // The added "ok" extends the stopped reply; a second assistant message would make three entries.
  expect(messages.map(textOf)).toEqual(['Count', `${textOf(reply!)}ok`]);
});

// abort(undefined) sets the platform's own AbortError as the reason, so wasTakenOver is false for
// it and true just for RUN_TAKEN_OVER.
test.each([undefined, RUN_TAKEN_OVER])('a run aborted with %j stops at once', async (reason) => {
  place = await openWorkplace({
    replies: [{ reasoning: 'Hm.', text: 'one two three four five six seven eight nine ten', breaks: 'stall' }],
  });
  const cancelling = new AbortController();
  const finished = place.say('Count', { signal: cancelling.signal });
  // The abort has to wait for the first text, or there would be no words whose keeping could be
  // checked.
  await vi.waitFor(() => expect(place.events.some(({ type }) => type === 'text')).toBe(true), 20_000);
  cancelling.abort(reason);
  const { run } = await finished;
  expect(run.status).toBe('cancelled');

  const messages = await place.store.readMessages(run.threadId);
  const stored = await place.store.readRunFile(run.threadId, run.id);
  if (reason) {
    // Whoever goes on with the work writes its end.
    expect(messages).toHaveLength(1);
    expect(stored!.status).toBe('running');
  } else {
    // The reasoning was streamed too, but cutShortReply drops it from a stopped reply.
    expect(messages[1]!.parts.map((part) => (part as { type: string }).type)).toEqual(['step-start', 'text']);
    expect(stored!.status).toBe('cancelled');
  }
});

test('a run cancelled before the model says anything leaves no empty reply', async () => {
  place = await openWorkplace({ replies: [{ text: 'too late', slowly: 10_000 }] });
  const cancelling = new AbortController();
  const finished = place.say('Hello', { signal: cancelling.signal });
  // The request is out but no word has come back, so the abort falls between the two.
  await vi.waitFor(() => expect(place.models.asked).toHaveLength(1), 20_000);
  cancelling.abort();
  const { run } = await finished;
  // Just the person's message is left. An empty assistant message would be refused by the model in
  // the next turn.
  expect(await place.store.readMessages(run.threadId)).toHaveLength(1);
  expect((await place.say('Once more', { threadId: run.threadId })).run.status).toBe('succeeded');
});
