/*
 * Checks how a failed model call is put into words: first that keys repeated inside a sentence are
 * masked, then which sentence an error ends up as. The second table passes a stub whose
 * withoutKeys returns its text unchanged, so the wording comes from the error and the patterns
 * alone.
 */
import { expect, test } from 'vitest';
import { failureSentence, withoutCredentials } from './failure-sentence.ts';

const refused = Object.assign(new Error('connect ECONNREFUSED 127.0.0.1:1'), {
  code: 'ECONNREFUSED',
  syscall: 'connect',
});

// A null means the sentence must come back unchanged. "210000 tokens > 200000" stays because the
// ">" after "tokens" cannot begin a key, and "key is set" because "set" holds no digit.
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

// Where a retry error carries lastError, that inner error decides the sentence.
test.each([
  [
    Object.assign(new TypeError('fetch failed', { cause: refused }), {}),
    'The model could not be reached: nothing answers there.',
  ],
  [
    Object.assign(new Error('Failed after 3 attempts.'), { lastError: refused }),
    'The model could not be reached: nothing answers there.',
  ],
  [
    Object.assign(new Error('Failed after 3 attempts. Last error: AI_APICallError: Your credit is used up.'), {
      lastError: new Error('Your credit is used up.'),
    }),
    'Your credit is used up.',
  ],
  [new Error('AI_APICallError'), 'The model refused the request without a reason.'],
  [new Error('Not like this.'), 'Not like this.'],
])('%s is told in words', (error, sentence) => {
  expect(failureSentence(error, { withoutKeys: (text) => text })).toBe(sentence);
});
