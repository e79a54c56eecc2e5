/*
 * Lives through seeds 1 and 2 under each profile and expects no faults. The profiles run
 * concurrently, so the killing is set up once before them all and stopped after the last.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { letApplicationsDie } from '../../packages/core/src/replica/test/lives.ts';
import { live, PROFILES, tell } from './sync/traces.ts';

let stopKilling: () => void;
beforeAll(() => {
  vi.spyOn(console, 'error').mockReturnValue();
  stopKilling = letApplicationsDie();
});
afterAll(() => stopKilling());

// Many more are lived through by "npm run endure".
test.concurrent.each(PROFILES)('two folders come to the same end, and lose no text: %s', async (profile) => {
  for (const seed of [1, 2]) {
    const { trace, faults } = await live(seed, profile);
    expect(faults, trace.map(tell).join('\n')).toEqual([]);
  }
});
