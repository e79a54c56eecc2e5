/*
 * Runs the cache on fake timers, so that values expire when the test moves the clock, and records
 * in `discarded` what the cache gave up.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PreviewCache } from './preview-cache.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a preview is kept for its time, and discarded unless somebody takes it', () => {
  const discarded: string[] = [];
  const cache = new PreviewCache<string>(1_000, async (value) => void discarded.push(value));
  cache.put('a', 'one');
  cache.put('a', 'one');
  cache.put('b', 'two');
  expect([cache.peek('a'), discarded]).toEqual(['one', []]);
  cache.put('a', 'newer');
  expect(cache.take('b')).toBe('two');
  expect([cache.take('b'), discarded]).toEqual([undefined, ['one']]);

  cache.put('b', 'late');
  vi.advanceTimersByTime(1_001);
  // Peeking leaves the expired `newer` in place, taking discards the expired `late`, and the put
  // of `c` below sweeps out `newer`.
  expect([cache.peek('a'), cache.take('b'), discarded]).toEqual([undefined, undefined, ['one', 'late']]);
  cache.put('c', 'three');
  expect(discarded).toEqual(['one', 'late', 'newer']);
});
