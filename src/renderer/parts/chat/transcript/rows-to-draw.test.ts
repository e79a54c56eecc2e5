import { expect, test } from 'vitest';
import { rowsToFill } from './rows-to-draw.ts';
import type { TranscriptItem } from './transcript-model.ts';

const said = (letters: number): { parts: TranscriptItem[] } => ({
  parts: [{ kind: 'text', text: 'x'.repeat(letters) }],
});
const step: TranscriptItem = { kind: 'reasoning', text: 'Weigh it' };

test('a view is filled from the end, by few long entries or many short ones', () => {
  const short = Array.from({ length: 50 }, () => said(10));
  expect(rowsToFill(short, 50, 800)).toBe(10);
  expect(rowsToFill([...short, said(6000)], 51, 800)).toBe(1);
  expect(rowsToFill(short, 3, 800)).toBe(3);
  expect(rowsToFill([], 0, 800)).toBe(0);
  expect(rowsToFill(short, 50, 0)).toBe(1);
  const [folded, spread] = [Array(24).fill(step), Array.from({ length: 24 }, () => [step, ...said(10).parts]).flat()];
  expect([folded, spread].map((parts) => rowsToFill(Array(50).fill({ parts }), 50, 800))).toEqual([10, 1]);
});
