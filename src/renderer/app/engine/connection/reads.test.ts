import { expect, test, vi } from 'vitest';
import { shownInOrder } from './reads.ts';

test('an older state never takes the place of a newer one, and slow answers show all the same', async () => {
  const answers = Array.from({ length: 4 }, () => Promise.withResolvers<string>());
  const asked = answers.values();
  const show = vi.fn<(state: string) => void>();
  const refresh = shownInOrder(() => asked.next().value!.promise, show);
  const reads = answers.map(() => refresh());

  answers[0]!.resolve('first');
  await reads[0];
  expect(show).toHaveBeenLastCalledWith('first'); // though newer reads are under way
  answers[2]!.resolve('third');
  await reads[2];
  answers[1]!.reject(new Error('overtaken'));
  await reads[1];
  expect(show.mock.calls.flat()).toEqual(['first', 'third']);

  answers[3]!.reject(new Error('away'));
  await expect(reads[3]).rejects.toThrow('away');
});
