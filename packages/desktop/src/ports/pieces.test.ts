/*
 * Cuts texts as a sender would, carries each rest over to the next part, and checks the number of
 * pieces and the text that the joiner returns.
 */
import { expect, test } from 'vitest';
import { aheadOf, joiner, lastOf } from './pieces.ts';

function sent(parts: readonly string[]): string[] {
  const texts: string[] = [];
  let left = '';
  for (const part of parts) {
    const { pieces, rest } = aheadOf(left + part);
    texts.push(...pieces);
    left = rest;
  }
  return [...texts, lastOf(left, texts.length)];
}

// For example, 200,000 characters give three pieces of 64,000 and a last one of 8,000.
test.each([
  ['a short text as it is', ['{"a":1}'], 1],
  ['a long one', ['x'.repeat(200_000)], 4],
  ['signs of two halves at every cut', ['a', '😀'.repeat(100_000)], 4],
  ['signs that mark pieces', ['+'.repeat(64_000), '.'.repeat(64_000), '+'], 3],
])('%s arrives whole', (_, parts, count) => {
  const texts = sent(parts);
  expect(texts).toHaveLength(count);
  // Each travels as bytes of its own.
  const arrived = texts.map((text) => Buffer.from(text).toString());
  const join = joiner();
  expect(arrived.map(join)).toEqual([...Array<null>(count - 1).fill(null), parts.join('')]);
  // A finished text must leave nothing behind in the joiner.
  expect(join('{}')).toBe('{}');
});
