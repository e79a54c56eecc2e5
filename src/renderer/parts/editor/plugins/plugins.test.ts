import { Text } from '@codemirror/state';
import { expect, test } from 'vitest';
import { checkedSuggestions, mergeSuggestions } from './merge-suggestions.ts';
import { windowAround } from './on-type.ts';

const suggestions = (name: string, count: number) =>
  Array.from({ length: count }, (_, index) => ({ label: `${name}${index}`, insert: name }));

test('only what can be offered is taken from a plugin', () => {
  const long = 'x'.repeat(1025);
  const answer = [
    null,
    [],
    1,
    { label: 'a' },
    { label: long, insert: '' },
    { label: 'b', insert: '', detail: long, x: 1 },
  ];
  expect(checkedSuggestions(answer)).toEqual([{ label: 'b', insert: '' }]);
  expect(checkedSuggestions({ 0: answer[5] })).toEqual([]);
  expect(checkedSuggestions(suggestions('a', 60))).toHaveLength(50);
});

test('plugins take turns in the list', () => {
  const labels = (...lists: Parameters<typeof mergeSuggestions>[0][]) =>
    mergeSuggestions(lists.flat()).map(({ label }) => label);
  expect(labels([suggestions('a', 3), suggestions('b', 1)])).toEqual(['a0', 'b0', 'a1', 'a2']);
  expect(labels([suggestions('a', 40), suggestions('b', 40)])).toHaveLength(50);
});

test.each([
  ['a short text', 'a'.repeat(10), 5, 0, 10],
  ['the middle', 'a'.repeat(10_000), 5000, 2952, 7048],
  ['the end', 'a'.repeat(10_000), 10_000, 5904, 10_000],
  ['whole characters', `a${'👩‍🚀'.repeat(2000)}`, 5001, 2956, 7046],
])('a plugin sees %s around the cursor', (_what, text, cursor, from, to) => {
  expect(windowAround(Text.of([text]), cursor)).toEqual({ from, to });
});
