import { expect, it } from 'vitest';
import { cloudAndKills } from './test/cloud-and-kills.ts';
import { KNOWN_TRACES } from './test/world/known-traces.ts';
import { play, playAtRandom } from './test/world/play.ts';
import { readTrace, tellAll } from './test/world/steps.ts';

// Two folders follow one workspace, and everything happens to them. "npm run endure" plays for longer.

const cloud = cloudAndKills();

it.concurrent.each(KNOWN_TRACES)('folders come to the same end: %s', async (_what, trace) => {
  expect(await play(cloud(), readTrace(trace.replace('*', '9')), ['A', 'B'])).toEqual([]);
});

it.concurrent.each([1, 2, 3, 4, 5, 6])('folders come to the same end, whatever happens (seed %i)', async (seed) => {
  const { trace, faults } = await playAtRandom(cloud(), seed, 'all', true);
  expect(faults, tellAll(trace)).toEqual([]);
});
