// Two folders follow one workspace, and everything happens to them. Repeat one: SEED=72 npm run endure -- sync
import { expect, test, vi } from 'vitest';
import { letApplicationsDie } from '../../packages/core/src/replica/test/lives.ts';
import { live, PROFILES, shrink, tell } from './sync/traces.ts';

/**
 * No trace begins after this, but one under way is finished and, if it failed, shrunk, hence the
 * far longer limit of the test.
 */
const FOR_MS = 150_000;
const AT_ONCE = 4;

test('folders and the cloud are equal in the end, and no text is lost', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const stopKilling = letApplicationsDie();
  // Without SEED this is NaN, which like 0 counts as not given.
  const given = Number(process.env['SEED']);
  const until = performance.now() + FOR_MS;
  const first = given || Math.floor(Math.random() * 1e6);
  let seed = first;
  const failed: string[] = [];
  const lives = async (): Promise<void> => {
    do {
      // Taken and counted up without an await between, so no two lives share a seed. The seed also
      // picks the profile, so repeating it repeats both.
      const mine = seed++;
      const outcome = await live(mine, PROFILES[mine % PROFILES.length]!);
      if (outcome.faults.length === 0) continue;
      const shortest = await shrink(outcome);
      failed.push(`seed ${mine}: ${outcome.faults.join(', ')}\n  ${shortest.map(tell).join('\n  ')}`);
    } while (!given && performance.now() < until);
  };
  await Promise.all(Array.from({ length: given ? 1 : AT_ONCE }, lives));
  stopKilling();
  console.log(`${seed - first} traces from seed ${first}, ${failed.length} failed`);
  expect(failed.join('\n\n')).toBe('');
}, 600_000);
