import { signal } from '@angular/core';
import { expect, test, vi } from 'vitest';
import { attempt } from './attempt.ts';

test('a failure stands in the line until the next attempt, and nothing stays busy', async () => {
  const [line, busy] = [signal<string | null>(null), signal(false)];
  expect(await attempt({ told: line, busy }, () => Promise.reject(new Error('The disk is full.')))).toBe(false);
  expect([line(), busy()]).toEqual(['The disk is full.', false]);
  expect(await attempt({ told: line, busy }, async () => expect([line(), busy()]).toEqual([null, true]))).toBe(true);
  expect([line(), busy()]).toEqual([null, false]);
});

test('a toast tells of a failure, also of one before anything was sent', async () => {
  const error = vi.fn();
  await attempt({ told: { error } }, () => {
    throw new Error('No template is chosen.');
  });
  expect(error).toHaveBeenCalledWith('No template is chosen.');
});
