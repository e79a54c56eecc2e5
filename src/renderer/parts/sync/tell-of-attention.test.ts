/*
 * Drives tellOfAttention with fake timers, an emitter for arrivals and a small in-memory toast
 * list. The arrive helper puts an item into the waiting list before it emits, since items that are
 * not waiting are dropped when the toast is made.
 */
import type { AttentionItem } from '@corvelane/protocol';
import { Emitter } from '@corvelane/protocol/util/emitter';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { tellOfAttention } from './tell-of-attention.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('items that arrive one by one are told together, without those that were settled meanwhile', () => {
  const arrivals = new Emitter<AttentionItem[]>('');
  let waiting: AttentionItem[] = [];
  let shown: { message: string }[] = [];
  const toast = {
    // Hands back the very object it puts first in the list, because tellOfAttention later finds
    // and dismisses its toast by identity.
    show: (_kind: string, message: string) => (shown = [{ message }, ...shown])[0],
    dismiss: (one: object) => void (shown = shown.filter((other) => other !== one)),
    toasts: () => shown,
  };
  const arrive = (name: string): void => {
    const item = { id: name, path: `Notes/${name}` } as AttentionItem;
    waiting = [...waiting, item];
    arrivals.emit([item]);
  };
  const messages = (): string[] => shown.map(({ message }) => message);
  const stop = tellOfAttention(
    { onAttentionArrived: arrivals.on, cloudAttention: (() => waiting) as never },
    toast as never,
    () => {},
  );

  arrive('a.csv');
  vi.advanceTimersByTime(500);
  arrive('b.csv');
  expect(messages()).toEqual([]);
  vi.advanceTimersByTime(1000);
  expect(messages()).toEqual(['2 items need attention.']);

  arrive('c.csv');
  vi.advanceTimersByTime(1000);
  expect(messages()).toEqual(['3 items need attention.']);

  // Emptying the list stands for a closed toast, so the count starts over: d.csv is told alone
  // although the three earlier items still wait.
  shown = [];
  arrive('d.csv');
  vi.advanceTimersByTime(1000);
  expect(messages()).toEqual(['d.csv needs attention.']);

  arrive('e.csv');
  waiting = [];
  vi.advanceTimersByTime(1000);
  expect(messages()).toEqual([]);
  stop();
});
