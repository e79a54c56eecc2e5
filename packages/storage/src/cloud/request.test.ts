import { CloudRefused, SessionRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import { strictRecord, z } from '@corvelane/protocol/util/schema';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { cloudFailureKind, CommandRefused, TransferFailed } from './failures.ts';
import { cloudRequest, commandCalls, NO_ANSWER, pathText } from './request.ts';
import { scriptedCloud } from './test/scripted-cloud.ts';

let cloud: Awaited<ReturnType<typeof scriptedCloud>>;
beforeAll(async () => void (cloud = await scriptedCloud()));
afterAll(() => cloud.close());
beforeEach(() => void cloud.seen.splice(0));

const Item = strictRecord({ id: z.string() });
const ask = (schema: z.ZodType = Item) => cloudRequest(cloud, '/x', { method: 'GET' }, schema);
const refusal = { code: 'rate_limited', message: 'Slow down.' };

test('a request carries the session, and says what it sends', async () => {
  cloud.answer = () => ({ body: { id: 'a', added: 1 } });
  expect(await ask()).toEqual({ id: 'a' });
  const credential = { ...cloud, appVersion: '1.2' };
  await cloudRequest(credential, '/x', { method: 'DELETE', body: {} }, Item);
  await cloudRequest(credential, '/x', { method: 'POST' }, Item);
  const type = 'application/json';
  expect(cloud.seen).toMatchObject([
    { line: 'GET /x', headers: { cookie: 's=1', 'content-type': type }, body: '' },
    { line: 'DELETE /x', headers: { 'x-corvelane-app-version': '1.2', 'content-type': type }, body: '{}' },
    { line: 'POST /x', headers: expect.not.objectContaining({ 'content-type': expect.anything() }), body: '' },
  ]);
});

test.each([
  ['three short waits are waited out', ['0', '0.01', '0'], 200, 4],
  ['a fourth is not', ['0', '0', '0', '0'], 429, 4],
  ['a long one is not', ['61'], 429, 1],
  ['a date is no wait', ['Wed, 21 Oct 2026 07:28:00 GMT'], 429, 1],
  ['nor is nothing', [''], 429, 1],
])('too many requests: %s', async (_case, waits, status, requests) => {
  cloud.answer = () => {
    const wait = waits[cloud.seen.length - 1];
    return wait === undefined
      ? { body: { id: 'a' } }
      : { status: 429, headers: { 'retry-after': wait }, body: refusal };
  };
  const answer = await ask().catch((error: unknown) => error);
  expect(answer).toMatchObject(status === 200 ? { id: 'a' } : { status, code: 'rate_limited', detail: 'Slow down.' });
  expect(cloud.seen).toHaveLength(requests);
});

test.each([
  ['signed_out', { status: 401 }],
  ['refused', { status: 403, body: { code: 'permission_denied', message: '' } }],
  ['incompatible', { status: 403, body: { code: 'APP_UPDATE_REQUIRED' } }],
  ['not_accepted', { status: 400, body: { code: 'UNSUPPORTED_VERSION' } }],
  ['not_accepted', { status: 413 }],
  ['server_error', { status: 429 }],
  ['server_error', { status: 503, body: '<html>' }],
  ['incompatible', { status: 404, body: '<html>' }],
  ['incompatible', { status: 302, headers: { location: '/elsewhere' } }],
  ['incompatible', { body: { name: 'a' } }],
  ['incompatible', {}],
  ['unreachable', 'break off'],
] as const)('%s: answered %j', async (kind, answer) => {
  cloud.answer = () => answer;
  const failure = await ask().catch((error: unknown) => error);
  expect(cloudFailureKind(failure)).toBe(kind);
  expect(cloud.seen).toHaveLength(1);
});

test('every other failure has its kind too', async () => {
  cloud.answer = () => ({ body: {} });
  const answered = await ask(NO_ANSWER).catch((error: unknown) => error);
  const nowhere = { api: 'http://127.0.0.1:1', cookie: 's=1' };
  const unheard = await cloudRequest(nowhere, '/', { method: 'GET' }, Item).catch((error: unknown) => error);
  expect(
    [answered, unheard, new TransferFailed(403, ''), new CommandRefused('not_found'), new TypeError('x'), 'x'].map(
      cloudFailureKind,
    ),
  ).toEqual(['incompatible', 'unreachable', 'server_error', 'refused', 'app_error', 'app_error']);
});

test('a refused command is told by its code', async () => {
  const command = () => commandCalls(cloud)('/x', { method: 'GET' }, Item);
  cloud.answer = () => ({ status: 409, body: { code: 'name_unavailable', message: '' } });
  await expect(command()).rejects.toEqual(new CommandRefused('name_unavailable'));
  cloud.answer = () => ({ status: 409 });
  await expect(command()).rejects.toBeInstanceOf(CloudRefused);
  cloud.answer = () => ({ status: 401, body: refusal });
  await expect(command()).rejects.toBeInstanceOf(SessionRefused);
});

test('text stays one piece of the path', () => {
  expect(pathText('a/b c+?')).toBe('a%2Fb%20c%2B%3F');
  for (const text of ['', '.', '..']) expect(() => pathText(text)).toThrow('cannot stand');
});
