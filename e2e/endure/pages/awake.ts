const TICK_MS = 100;
let awake = 0;
let last = performance.now();

setInterval(() => {
  const now = performance.now();
  awake += Math.min(now - last, 2 * TICK_MS);
  last = now;
}, TICK_MS).unref();

/**
 * Milliseconds in which this process was at work. Whoever is stopped for a while, as on a laptop that sleeps, finds all
 * limits passed that are measured by a clock, though nobody has had the time to do anything.
 */
export const awakeMs = (): number => awake;
