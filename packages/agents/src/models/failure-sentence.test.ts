/*
 * Checks that key-like text in a provider's message is replaced by an ellipsis while the words
 * around it stay.
 */
import { expect, test } from 'vitest';
import { withoutCredentials } from './failure-sentence.ts';

// A null means that the text must come back unchanged, as with long numbers and model names.
test.each([
  ['Incorrect API key provided: sk-proj-a1b2c3d4e5f6g7.', 'Incorrect API key provided: ….'],
  ["invalid token 'a1b2c3d4e5f6'", "invalid token '…'"],
  ['Authorization: Bearer abc.def.123456', 'Authorization: Bearer …'],
  ['The key is AIzaSyA1234567890abc', 'The key is …'],
  ['prompt is too long: 210000 tokens > 200000 maximum', null],
  ['The model `claude-sonnet-5-5` does not exist', null],
  ['No API key is set for the "anthropic" provider.', null],
])('of "%s" nobody learns a key', (told, kept) => {
  expect(withoutCredentials(told)).toBe(kept ?? told);
});
