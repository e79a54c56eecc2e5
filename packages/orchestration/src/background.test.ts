/*
 * Checks that asking Repeated again yields a result no older than the request, and that a failed
 * run can be followed by another.
 */
import { expect, test } from 'vitest';
import { Repeated } from './background.ts';

test('whoever asks just as a run ends gets a run of their own', async () => {
  for (let steps = 0; steps < 12; steps++) {
    let asked = 0;
    const repeated = new Repeated(async () => asked);
    const first = repeated.ask();
    // Moves the second request one microtask later each round, across the end of the run.
    for (let step = 0; step < steps; step++) await Promise.resolve();
    asked = 1;
    expect(await repeated.ask(), `${steps} steps later`).toBe(1);
    await first;
  }
});

test('work that failed at once can be asked for again', async () => {
  let isBroken = true;
  // Thrown before #run first waits: without the constructor's async wrapper, `finally` would clear
  // #running before ask() stores the rejected run there.
  const repeated = new Repeated(() => {
    if (isBroken) throw new Error('broken');
    return Promise.resolve('done');
  });
  await expect(repeated.ask()).rejects.toThrow('broken');
  isBroken = false;
  expect(await repeated.ask()).toBe('done');
});
