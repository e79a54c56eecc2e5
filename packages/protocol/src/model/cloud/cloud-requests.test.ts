/*
 * Checks how requests to the cloud are addressed and authorised, and how its answers and refusals
 * are read. Lenient reading drops unknown keys from strict records but keeps every other demand of
 * the schema. Refusals are built from raw bodies by the same lenient reader, then reduced to a
 * code for a provider key.
 */
import { describe, expect, it } from 'vitest';
import { strictRecord, z } from '../../util/schema.ts';
import { cloudRefusedFrom, credentialHeaders, pathId, providerKeyRefusal, safeReadAnswer } from './cloud-requests.ts';

describe('an answer from a newer cloud', () => {
  const Answer = strictRecord({ items: z.array(strictRecord({ id: z.string() })) });

  it('is read without the keys it added', () => {
    const answer = { items: [{ id: 'a', later: 1 }], later: 2 };
    expect(safeReadAnswer(Answer, answer).data).toEqual({ items: [{ id: 'a' }] });
    // Unknown keys are deleted from a clone, so the caller's object must come out unchanged.
    expect(answer).toEqual({ items: [{ id: 'a', later: 1 }], later: 2 });
  });

  it('still has to hold what this version needs', () => {
    expect(safeReadAnswer(Answer, { items: [{ later: 1 }] }).success).toBe(false);
    // A wrong type is no unrecognized key, so nothing is stripped and the first failure is
    // returned.
    expect(safeReadAnswer(z.undefined(), {}).success).toBe(false);
  });
});

describe('a refusal', () => {
  it.each([
    [
      { code: 'not_found', message: 'Gone.', later: 1 },
      { code: 'not_found', detail: 'Gone.', request: null },
    ],
    [{ code: 'APP_UPDATE_REQUIRED' }, { code: null, detail: null, request: 'APP_UPDATE_REQUIRED' }],
    [{ code: 'else' }, { code: null, detail: null, request: null }],
    [undefined, { code: null, detail: null, request: null }],
  ])('%j', (body, fields) => {
    const refused = cloudRefusedFrom(409, body);
    expect(refused).toMatchObject({ status: 409, ...fields });
    // The message follows the command code alone: APP_UPDATE_REQUIRED fills `request`, leaves
    // `code` null and so still reads as answered 409.
    expect(refused.message).toBe(fields.code ? 'the request was refused: not_found' : 'the request was answered 409');
  });

  it('of a provider key has a code of its own or stands for no answer', () => {
    const refused = cloudRefusedFrom(400, { code: 'provider_key_invalid', message: '' });
    // An empty message is still a valid command error. The null body gives a CloudRefused without
    // a code, and the TypeError is none at all, so both fall back to 'unreachable'.
    expect([refused, cloudRefusedFrom(500, null), new TypeError()].map(providerKeyRefusal)).toEqual([
      'provider_key_invalid',
      'unreachable',
      'unreachable',
    ]);
  });
});

it('sends each credential in its own header', () => {
  const api = 'https://cloud.example.org';
  expect(credentialHeaders({ api, cookie: 'a=b' })).toEqual({ cookie: 'a=b' });
  expect(credentialHeaders({ api, cookie: 'a=b', appVersion: '1' })).toHaveProperty('x-corvelane-app-version', '1');
  expect(credentialHeaders({ api, runToken: 'cvr_a' })).toEqual({ authorization: 'Bearer cvr_a' });
});

it('lets no id lead a request elsewhere', () => {
  expect(pathId('occ_1a')).toBe('occ_1a');
  // The call sits in a function so that toThrow can catch what pathId throws.
  for (const id of ['..', '../../settings/provider-keys/openai', 'a/b', '']) expect(() => pathId(id)).toThrow();
});
