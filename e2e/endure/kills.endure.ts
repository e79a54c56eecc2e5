/*
 * Kills processes at random moments for two minutes while four writers go on, and expects no word
 * lost or doubled.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { writeThroughKills, type Kill } from './four-writers.ts';

/**
 * The engine alone stands here twice, so it is drawn half of the time.
 */
const KILLS: readonly Kill[] = ['engine', 'engine', 'browser', 'engine, then browser'];

async function* atRandom(forMs: number): AsyncGenerator<Kill> {
  // Recovering from a kill uses up this time too, as the generator rests at its yield until the
  // next kill is asked for.
  for (const end = Date.now() + forMs; Date.now() < end;) {
    await pause(Math.random() * 8000);
    yield KILLS[Math.floor(Math.random() * KILLS.length)]!;
  }
  await pause(1000);
}

test('four writers lose no word in two minutes of random kills', async () => {
  const { lost, doubled, summary } = await writeThroughKills(atRandom(120_000));
  console.log(summary);
  expect({ lost, doubled }).toEqual({ lost: [], doubled: [] });
}, 300_000);
