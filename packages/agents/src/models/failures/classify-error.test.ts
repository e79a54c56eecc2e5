/*
 * Feeds errors shaped like those of the AI library, of vendors and of the network to the
 * classifier and compares the resulting kind. Small builders make them, so that a case names only
 * what matters: a status, fields of the vendor's error, a cause. The gateway has its own test,
 * since its statuses and bodies are read differently.
 */
import { APICallError, LoadAPIKeyError, NoSuchModelError } from '@ai-sdk/provider';
import { RetryError, StreamProviderError } from 'ai';
import { expect, test } from 'vitest';
import { classifyLoopError, refusalSentence } from './classify-error.ts';
import { ProviderKeyMissingError } from './model-errors.ts';

/**
 * Without a status the call counts as unanswered. The given fields are laid over a neutral
 * message, "m", that matches no known phrase.
 */
const call = (statusCode: number | undefined, error: object = {}, cause?: unknown): APICallError =>
  new APICallError({
    message: 'failed',
    url: '',
    requestBodyValues: {},
    statusCode,
    responseBody: JSON.stringify({ error: { message: 'm', ...error } }),
    cause,
  });
const coded = (code: string): Error => Object.assign(new Error(code), { code });
/**
 * The error under test comes last, because the last attempt is the one that gets classified.
 */
const retried = (error: unknown): RetryError =>
  new RetryError({ message: 'gave up', reason: 'maxRetriesExceeded', errors: [new Error('first'), error] });
const tooLong = { message: 'prompt is too long: 210000 tokens > 200000 maximum' };
/**
 * Two errors that cause each other: following causes must end here.
 */
const looping = new Error('a');
looping.cause = new Error('b', { cause: looping });

// Several cases pin precedence. The same overlong wording gives context_exceeded at 400, unknown
// at 413 and transport at 500, while a vendor code for it counts at 413 too.
test.each([
  ['auth_missing', new ProviderKeyMissingError('openai')],
  ['auth_missing', new LoadAPIKeyError({ message: 'no key' })],
  ['model_unavailable', retried(new NoSuchModelError({ modelId: 'x', modelType: 'languageModel' }))],
  ['provider_spend_cap', call(402, { details: { error_code: 'enforced_spend_limit_reached' } })],
  ['budget_exceeded', call(429, { type: 'insufficient_quota' })],
  ['budget_exceeded', call(402)],
  ['context_exceeded', call(413, { code: 'context_length_exceeded' })],
  ['context_exceeded', call(400, tooLong)],
  [
    'context_exceeded',
    call(400, {
      message: 'Prompt contains 9 tokens and 2 draft tokens, too large for model with 8 maximum context length',
    }),
  ],
  ['unknown', call(413, tooLong)],
  ['transport', call(500, tooLong)],
  ['model_unavailable', call(400, { code: 'model_not_found' })],
  ['auth_expired', call(400, { details: [{ reason: 'OTHER' }, { reason: 'API_KEY_INVALID' }] })],
  ['auth_expired', call(403)],
  ['model_unavailable', call(404)],
  ['rate_limited', call(529)],
  ['rate_limited', retried(call(429))],
  ['transport', call(undefined)],
  ['timeout', call(undefined, {}, coded('UND_ERR_HEADERS_TIMEOUT'))],
  ['transport', retried(coded('ECONNRESET'))],
  ['timeout', new DOMException('stopped', 'AbortError')],
  ['rate_limited', new StreamProviderError({ message: 'busy', statusCode: 429 })],
  [
    'context_exceeded',
    new StreamProviderError({ message: 'm', data: { error: { message: 'm', code: 'context_length_exceeded' } } }),
  ],
  ['unknown', looping],
  ['unknown', 'just words'],
])('%s (%#)', (kind, error) => {
  expect(classifyLoopError(error, 'openai')).toBe(kind);
});

test("the gateway's refusals name the model, and bring their own sentence", () => {
  expect(classifyLoopError(call(403), 'corvelane')).toBe('model_unavailable');
  expect(classifyLoopError(call(429), 'corvelane')).toBe('rate_limited');
  const refused = call(402);
  const body = { responseBody: '{"code":"ALLOWANCE_SPENT","message":"Your allowance is used up."}' };
  expect(refusalSentence(retried(Object.assign(refused, body)))).toBe('Your allowance is used up.');
  // This body has its message below "error" and no code at the top, so it yields no sentence.
  expect(refusalSentence(call(402))).toBeUndefined();
});
