/*
 * Checks that model references split at the first colon and join back unchanged, and that an
 * unknown list of inputs gives null, not false.
 */
import { expect, test } from 'vitest';

import { formatModelRef, modelReads, parseModelRef } from './models.ts';

test.each([
  ['corvelane:auto', { providerId: 'corvelane', modelId: 'auto' }],
  ['openai:ft:small:team', { providerId: 'openai', modelId: 'ft:small:team' }],
  ['openai', null],
  [':small', null],
  ['openai:', null],
  ['', null],
])('%j parses to %j', (ref, parsed) => {
  expect(parseModelRef(ref)).toEqual(parsed);
  // The null rows have nothing to join again, so only valid references make the round trip.
  if (parsed) expect(formatModelRef(parsed.providerId, parsed.modelId)).toBe(ref);
});

test('a model without a list of inputs is not said to lack any', () => {
  expect(modelReads(undefined, 'pdf')).toBeNull();
  expect(modelReads(['text', 'pdf'], 'pdf')).toBe(true);
  expect(modelReads(['text'], 'pdf')).toBe(false);
});
