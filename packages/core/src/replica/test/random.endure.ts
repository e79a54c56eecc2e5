/*
 * Plays random traces on two or three devices beside one cloud, and shrinks each trace that leaves
 * faults to a short one for the report. Then it plays known traces with a kill before each of the
 * first steps. Seeds count up from one start, which stands in the test's name so that a run can be
 * repeated.
 */
import { beforeAll, expect, test } from 'vitest';
import { fewAtATime } from '@corvelane/protocol/util/few-at-a-time';
import { cloudAndKills } from './cloud-and-kills.ts';
import { KNOWN_TRACES } from './world/known-traces.ts';
import { play, playAtRandom, shrink } from './world/play.ts';
import { type DeviceName, type Kind, KINDS, readTrace, tellAll } from './world/steps.ts';

// SEED=… plays one seed again, and after it those that follow; SEEDS=… says how many of each kind.
const first = Number(process.env['SEED'] ?? Math.floor(Math.random() * 1e6));
const count = Number(process.env['SEEDS'] ?? 40);
const AT_ONCE = 6;
const STEPS_TO_DIE_BEFORE = 24;

const cloud = cloudAndKills();

// A cloud may tell of its changes in several ways.
beforeAll(() => {
  // Chosen by the first seed for the whole file: 7 gives pages of 50 and entriesAsRead, 8 gives
  // pages of 3 and restoresAsOne.
  const habits = { feedPage: first % 2 ? 50 : 3, entriesAsRead: first % 3 === 1, restoresAsOne: first % 3 === 2 };
  Object.assign(cloud().habits, habits);
});

test.each(Object.keys(KINDS) as Kind[])(
  `folders come to the same end, whatever happens: %s, from seed ${first}`,
  async (kind) => {
    const failed: string[] = [];
    const seeds = Array.from({ length: count }, (_, at) => first + at);
    await fewAtATime(seeds, AT_ONCE, async (seed) => {
      const { trace, faults } = await playAtRandom(cloud(), seed, kind, true);
      if (faults.length === 0) return;
      const devices: DeviceName[] = kind === 'all' || kind === 'three' ? ['A', 'B', 'C'] : ['A', 'B'];
      // A shorter trace counts as long as it still shows the first fault; the others may vanish.
      const short = await shrink(trace, async (less) => (await play(cloud(), less, devices)).includes(faults[0]!));
      failed.push(`seed ${seed}: ${faults.join(', ')}\n  ${tellAll(short)}`);
    });
    // Compared only after all seeds were played, so one failure does not hide the next.
    expect(failed).toEqual([]);
  },
  1_200_000,
);

test.each(KNOWN_TRACES.filter(([, trace]) => trace.includes('*')))(
  'killed at any step, folders come to the same end: %s',
  async (_what, trace) => {
    const steps = Array.from({ length: STEPS_TO_DIE_BEFORE }, (_, at) => String(at + 1));
    await fewAtATime(steps, AT_ONCE, async (step) => {
      // The step stands on both sides so that a failure tells which kill led to it.
      expect([step, await play(cloud(), readTrace(trace.replace('*', step)), ['A', 'B'])]).toEqual([step, []]);
    });
  },
  600_000,
);
