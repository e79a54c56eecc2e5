/*
 * Takes the same writers through one kill of each kind in a fixed order, and expects no word lost
 * or doubled.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { writeThroughKills, type Kill } from './four-writers.ts';

async function* oneOfEach(): AsyncGenerator<Kill> {
  for (const kill of ['engine', 'browser', 'engine, then browser'] as const) {
    // This begins once the run has recovered from the kill before, so the writers get three quiet
    // seconds in between.
    await pause(3000);
    yield kill;
  }
  await pause(1000);
}

test('four writers lose no word when the engine and the window are killed', async () => {
  const { lost, doubled, summary } = await writeThroughKills(oneOfEach());
  console.log(summary);
  expect({ lost, doubled }).toEqual({ lost: [], doubled: [] });
});
