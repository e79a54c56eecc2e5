/*
 * Plays sequences of steps on simulated devices and expects every play to come back with an empty
 * list. Fixed traces pin single situations, and generated ones mix steps by seed. Both kinds run
 * between the setup that lets applications die and the teardown that stops it.
 */
import { letApplicationsDie } from '@corvelane/core/replica/test/lives';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { generate, play, readTrace, tellAll } from './test/world/play.ts';

// People talk on several devices, and everything happens to them. "npm run endure" plays for longer.

let stopKilling: () => void;
beforeAll(() => {
  // Sharing a change logs a failure to note it and carries on, so errors logged during a play are
  // silenced here and fail no test.
  vi.spyOn(console, 'error').mockReturnValue();
  stopKilling = letApplicationsDie();
});
afterAll(() => stopKilling());

// Steps are separated by semicolons, so 'A say; A end' is two steps of device A.
it.each([
  ['a hand-off is read on one device', 'A say; A end; A calm; A hand off; B round; B tick; A tick'],
  [
    "an answer keeps the other device's turn",
    'A say; A end; A calm; B say; B end; A say; A end asking; A answer; A end',
  ],
  ['the reply after an answer stays', 'A say; A end; A calm; A say; A end asking; B say; B end; A answer; A end'],
  ['talked while disconnected', 'A say; A end; A disconnect; A say; A end; A connect'],
  ['an answered question is asked nobody', 'A say; A end asking; B round; B open; A answer; A end; B round; B answer'],
  ['answered on both at once', 'A say; A end asking; B round; B open; A answer; B answer'],
  ['killed while an answer is carried out', 'A say; A end asking; A answer; A restart; A answer'],
  ['a stream dies in silence', 'A ask cloud; cloud stream dies; cloud cloud ends'],
  ['the answer to a request for a run is lost', 'A ask cloud (cut 5 lost)'],
])('conversations come to the same end: %s', async (_what, trace) => {
  expect(await play(readTrace(trace), ['A', 'B'])).toEqual([]);
});

it.each([1, 2, 3, 4, 5, 6])('conversations come to the same end, whatever happens (seed %i)', async (seed) => {
  const { trace, names } = generate(seed, 'all');
  // The told trace is the assertion's message, because the title of a failing case shows only its
  // seed.
  expect(await play(trace, names), tellAll(trace)).toEqual([]);
});
