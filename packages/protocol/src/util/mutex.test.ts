/*
 * Holds the first work on "a" at a gate to show what waits for it and what does not.
 */
import { expect, test } from 'vitest';
import { keyedMutex } from './mutex.ts';

test('work on one key runs in order, also after a failure, while other keys go on', async () => {
  const lock = keyedMutex();
  const log: string[] = [];
  const gate = Promise.withResolvers<void>();
  const first = lock.run('a', async () => {
    log.push('a1');
    await gate.promise;
    throw new Error('failed');
  });
  const second = lock.run('a', () => log.push('a2'));
  // The gate opens only afterwards, so this would never finish if "b" waited for "a".
  await lock.run('b', () => log.push('b'));
  gate.resolve();
  await expect(first).rejects.toThrow('failed');
  await second;
  expect(log).toEqual(['a1', 'b', 'a2']);
});
