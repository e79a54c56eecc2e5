import { expect, test } from 'vitest';
import { firstIssueSentence } from './problem.ts';
import { record, z } from './schema.ts';

const slug = z.string().regex(/^[a-z]+$/, 'Must be a lowercase slug');
const Sample = record({
  name: slug,
  type: z.enum(['light', 'dark']).default('light'),
  formatVersion: z.literal(1).default(1),
  steps: z.array(record({ title: z.string() })).default([]),
});

test.each([
  [{}, 'name is required'],
  [{ name: 3 }, 'name must be a string'],
  [{ name: 'A' }, 'name must be a lowercase slug'],
  [{ name: 'a', type: 'sepia' }, 'type must be one of light, dark'],
  [{ name: 'a', formatVersion: 2 }, 'formatVersion must be 1'],
  [{ name: 'a', steps: [{ title: 'x' }, {}] }, 'steps.1.title is required'],
  [{ name: 'a', steps: 'x' }, 'steps must be a array'],
  [{ name: 3, type: 'sepia' }, 'name must be a string'],
  [{ name: 'a' }, undefined],
])('%j: %s', (value, sentence) => {
  expect(firstIssueSentence(Sample, value)).toBe(sentence);
});

test('a sentence for a field replaces what would be said about exactly that field', () => {
  const sentences = { name: 'Give it a name.' };
  expect(firstIssueSentence(Sample, {}, sentences)).toBe('Give it a name.');
  expect(firstIssueSentence(Sample, { name: 'a', type: 1 }, sentences)).toBe('type must be one of light, dark');
  expect(firstIssueSentence(slug, 'A', sentences)).toBe('Must be a lowercase slug');
});
