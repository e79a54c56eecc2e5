import { expect, test, vi } from 'vitest';
import { surprise } from '../test/surprises.ts';

// Among them: a clock set back over times that were never kept, a death in a verdict, and agents that wake each other.
test.each([72, 80, 109, 191])('whatever happens, no time and no word is lost (%s)', async (seed) => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  expect(await surprise(seed)).toEqual([]);
  vi.restoreAllMocks();
});
