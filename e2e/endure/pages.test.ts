/*
 * Replays three fixed strings of steps, read by toldSteps, in one browser desk that all cases
 * share. A case passes when live answers with an empty list.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { BrowserDesk } from './pages/desk.ts';
import { toldSteps } from './pages/steps.ts';
import { live } from './pages/trace.ts';

let desk: BrowserDesk;
beforeAll(async () => {
  desk = await BrowserDesk.open(64);
});
// No desk is there to close when opening it has failed.
afterAll(() => desk?.close());

// Many more, at random, are lived through by "npm run endure".
test.each([
  'type 0; blink a.md 300; type 0; save a.md; type 0; move a.md F/d.md; type 0; replace b.md; type 1; rename b.md F/b.md; type 1',
  'type 1; type 0; kill 0; type 0; type 1; start; type 0',
  'full; type 0; told; mend; type 0; away; type 1; told; mend; type 1; type 0',
])('nothing that was typed is lost or left unsaid: %s', async (steps) => {
  expect(await live(desk, toldSteps(steps))).toEqual([]);
});
