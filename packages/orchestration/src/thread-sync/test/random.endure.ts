// Repeat one: SEED=72 npm run endure -- thread-sync
import { letApplicationsDie } from '@corvelane/core/replica/test/lives';
import { shrink } from '@corvelane/core/replica/test/world/play';
import { fewAtATime } from '@corvelane/protocol/util/few-at-a-time';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { generate, type Kind, KINDS, play, readTrace, tellAll } from './world/play.ts';

/**
 * Without SEED the start is random, from 0 to 999999. The test's name tells it, so a failing run
 * can be repeated.
 */
const first = Number(process.env['SEED'] ?? Math.floor(Math.random() * 1e6));
/**
 * How many seeds are played for one kind: from seed 72 these are 72 to 131.
 */
const count = Number(process.env['SEEDS'] ?? 60);
const AT_ONCE = 4;

let stopKilling: () => void;
beforeAll(() => {
  vi.spyOn(console, 'error').mockReturnValue();
  stopKilling = letApplicationsDie();
});
afterAll(() => stopKilling());

test.each(Object.keys(KINDS) as Kind[])(
  `conversations come to the same end, whatever happens: %s, from seed ${first}`,
  async (kind) => {
    // Faults are gathered instead of thrown, so that one failing seed does not hide the others.
    const failed: string[] = [];
    const seeds = Array.from({ length: count }, (_, at) => first + at);
    await fewAtATime(seeds, AT_ONCE, async (seed) => {
      const { trace, names } = generate(seed, kind);
      const [fault] = await play(trace, names);
      if (fault === undefined) return;
      // A shorter trace counts only if the very same fault is among its own; another fault that
      // appears on the way is not followed.
      const short = await shrink(trace, async (less) => (await play(less, names)).includes(fault));
      failed.push(`seed ${seed}: ${fault}\n  ${tellAll(short)}`);
    });
    expect(failed).toEqual([]);
  },
  1_200_000,
);

// Before each lasting step of a piece of a turn.
test.each([
  ['a message', 'A say (kill *); A say; A end'],
  ['its answer', 'A say; A end (kill *); A say; A end'],
  ['a question that is answered', 'A say; A end asking; B round; A answer (kill *); B answer; A end'],
  ['the answer to that', 'A say; A end asking; A answer; A end (kill *); B round; B say; B end'],
  ['a hand-off', 'A say; A end; A calm; A hand off (kill *); A tick; B tick'],
  ['a report', 'A say; A end; A hand off; A tick (kill *); B round; B tick'],
  ['a round', 'A say; A end; A calm; B say; B end; A say; A end; A round (kill *)'],
  ['the first round', 'A disconnect; A attach; A end; A connect; A round (kill *)'],
  ['a deletion', 'A say; A end; A calm; A delete (kill *); B say'],
  ['a request to the cloud', 'A ask cloud (kill *); cloud cloud ends; A ask cloud'],
])('killed at any step of %s, conversations come to the same end', async (_what, trace) => {
  // The numbers 1 to 24 take the place of the star one after the other. Where a piece has fewer
  // lasting steps than that, nobody is killed and the trace simply plays through.
  const steps = Array.from({ length: 24 }, (_, at) => String(at + 1));
  await fewAtATime(steps, AT_ONCE, async (step) => {
    // The step stands on both sides of the comparison only so that a failure tells at which one it
    // happened.
    expect([step, await play(readTrace(trace.replace('*', step)), ['A', 'B'])]).toEqual([step, []]);
  });
});
