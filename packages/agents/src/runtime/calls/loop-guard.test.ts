/*
 * Runs a tool named look, whose answer each test supplies, through the loop guard or the time
 * limit. The helpers wrap it once per guard and start all calls together, so one streak runs over
 * the whole list of inputs while the results keep the order of that list.
 */
import { tool, jsonSchema, type ToolSet } from 'ai';
import { expect, test } from 'vitest';
import { createLoopGuard, type LoopGuard } from './loop-guard.ts';
import { endingOnTime } from './tool-time-limit.ts';

type Answer = (input: { n?: number }, id: string) => unknown;
const toolsWith = (answer: Answer): ToolSet => ({
  look: tool({
    inputSchema: jsonSchema<{ n?: number }>({}),
    execute: async (input, { toolCallId }) => answer(input, toolCallId),
  }),
});

let id = 0;
const call = async (guarded: ToolSet, input: object = {}): Promise<unknown> => {
  const options = { toolCallId: `call_${++id}`, messages: [], context: undefined };
  return guarded['look']!.execute!(input, options as never);
};
const calls = async (guard: LoopGuard, answer: Answer, inputs: object[]): Promise<unknown[]> => {
  const guarded = guard.wrap(toolsWith(answer));
  // A failure becomes its message, as Promise.all would otherwise reject at the first one.
  return Promise.all(inputs.map((input) => call(guarded, input).catch((error: Error) => error.message)));
};
const note = (which: string): string =>
  `Note: this is the ${which} identical call in a row with the same result. Change the arguments or the approach.`;
const five = [{}, {}, {}, {}, {}];

// Counts 3 and 4 bring a note. At 5 the guard stops the loop and adds none, so the fifth result is
// bare again. Lists and failures count too, though they carry no note.
test.each<[string, Answer, unknown[]]>([
  ['text', () => 'same', ['same', 'same', `same\n\n${note('3rd')}`, `same\n\n${note('4th')}`, 'same']],
  [
    'an object',
    () => ({ a: 1 }),
    [{ a: 1 }, { a: 1 }, { a: 1, loopNote: note('3rd') }, { a: 1, loopNote: note('4th') }, { a: 1 }],
  ],
  ['a list', () => [1], [[1], [1], [1], [1], [1]]],
  ['a failure', () => Promise.reject(new Error('no')), ['no', 'no', 'no', 'no', 'no']],
])('five calls with %s as their result stop the loop', async (_, answer, results) => {
  const guard = createLoopGuard();
  expect(await calls(guard, answer, five)).toEqual(results);
  expect(guard.stop()).toBe(true);
});

test('content results get the note as a part, and a result that names its own call is still the same', async () => {
  const guard = createLoopGuard();
  // The guard swaps each call's own id for one fixed text before it compares; otherwise the count
  // would stay at 1.
  const results = await calls(guard, (_, own) => ({ content: [{ type: 'text', text: `result://${own}` }] }), [
    {},
    {},
    {},
  ]);
  expect(results[2]).toMatchObject({ content: [{}, { type: 'text', text: note('3rd') }] });
});

// The first case counts 1, 2, 1, 1, 2, 3: six calls, but never five in a row.
test.each([
  ['another call between', [{}, {}, { n: 1 }, {}, {}, {}], () => 'same'],
  ['another result', five, () => Math.random()],
  ['a result that JSON cannot hold', five, () => 1n],
])('%s begins a new count', async (_, inputs, answer) => {
  const guard = createLoopGuard();
  await calls(guard, answer, inputs);
  expect(guard.stop()).toBe(false);
});

test('calls count in the order in which they were made, whichever ends first', async () => {
  const guard = createLoopGuard();
  // With n 0 a call takes 20 ms, with n 1 only 10, so the third call ends last. Counted as made,
  // the calls give 1, 2, 1, 1, 2; counted as ended, the fourth would reach 3 and get a note.
  const answer: Answer = ({ n = 0 }) => new Promise((resolve) => setTimeout(resolve, 20 - n * 10, 'same'));
  const results = await calls(guard, answer, [{ n: 1 }, { n: 1 }, { n: 0 }, { n: 1 }, { n: 1 }]);
  expect(results).toEqual(['same', 'same', 'same', 'same', 'same']);
});

test('a tool that does not listen is given up when its time is up', async () => {
  const guarded = endingOnTime(toolsWith(() => new Promise(() => undefined)));
  // The signal is aborted before the call begins, so no abort event will come and the limit has to
  // read the signal's state.
  const options = { toolCallId: 'a', messages: [], context: undefined, abortSignal: AbortSignal.abort() };
  const hanging = (async () => guarded['look']!.execute!({}, options as never))();
  await expect(hanging).rejects.toThrow('This call took too long and was stopped.');
});

test('a failed tool is told by its words alone', async () => {
  const guarded = endingOnTime(toolsWith(() => Promise.reject(new RangeError('there is no page 9'))));
  const told = await call(guarded).catch(String);
  expect(told).toBe('there is no page 9');
});
