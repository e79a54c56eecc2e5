import { CloudRefused, SessionRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import { WorkspaceList } from '@corvelane/protocol/model/cloud/cloud-feed';
import type { z } from '@corvelane/protocol/util/schema';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startCloud, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { cloudFailureKind, CommandRefused, TransferFailed } from './failures.ts';
import { cloudRequest, commandCalls, NO_ANSWER, pathText } from './request.ts';

const LIST = 'GET /api/workspaces';
let cloud: StandInCloud;
let credential: { api: string; cookie: string };
beforeAll(async () => {
  cloud = await startCloud();
  credential = { api: cloud.address, cookie: cloud.mara.cookie };
});
afterAll(() => cloud.close());

const ask = (schema: z.ZodType = WorkspaceList) =>
  cloudRequest(credential, '/api/workspaces', { method: 'GET' }, schema);
/**
 * Turns a rejection into a plain value, so one expectation can look at an answer or an error
 * alike.
 */
const failureOf = (asked: Promise<unknown>) => asked.catch((error: unknown) => error);

test('a request carries the session, and says what it sends', async () => {
  expect(await ask()).toEqual({ workspaces: [] });
  const versioned = { ...credential, appVersion: '1.2' };
  // Whether these calls succeed does not matter, as the log is what gets checked. A DELETE with an
  // empty object has a body and so a content type; a POST without a body has neither.
  for (const call of [{ method: 'DELETE', body: {} }, { method: 'POST' }] as const) {
    await failureOf(cloudRequest(versioned, '/api/nowhere', call, NO_ANSWER));
  }
  const type = 'application/json';
  expect(cloud.log.slice(-3)).toMatchObject([
    { method: 'GET', headers: { cookie: cloud.mara.cookie, 'content-type': type }, body: undefined },
    { method: 'DELETE', headers: { 'x-corvelane-app-version': '1.2', 'content-type': type }, body: {} },
    { method: 'POST', headers: expect.not.objectContaining({ 'content-type': expect.anything() }), body: undefined },
  ]);
});

// The waits are in seconds, and `requests` counts all that were sent: three refusals and the
// success make 4. With `null` the refusal reaches the caller, after as many requests as there are
// waits: 4 for the four zeros, 1 for 61.
test.each([
  ['three short waits are waited out', [0, 0.01, 0], 4],
  ['a fourth is not', [0, 0, 0, 0], null],
  ['a long one is not', [61], null],
  ['a date is no wait', ['Wed, 21 Oct 2026 07:28:00 GMT'], null],
  ['nor is nothing', [''], null],
])('too many requests: %s', async (_case, waits, requests) => {
  const before = cloud.asked(LIST).length;
  for (const retryAfter of waits) cloud.trouble(LIST, { code: 'rate_limited', retryAfter });
  const answer = await failureOf(ask());
  expect(answer).toMatchObject(requests ? { workspaces: [] } : { status: 429, code: 'rate_limited' });
  expect(cloud.asked(LIST)).toHaveLength(before + (requests ?? waits.length));
});

// A status alone is judged by its number, so 413 and 429 part ways with 404 though all are below
// 500. A code goes before the status, and an answer that does not fit the schema counts as
// `incompatible`.
test.each([
  ['signed_out', { status: 401 }],
  ['refused', { code: 'permission_denied' }],
  ['incompatible', { code: 'APP_UPDATE_REQUIRED' }],
  ['not_accepted', { code: 'UNSUPPORTED_VERSION' }],
  ['not_accepted', { status: 413 }],
  ['server_error', { status: 429 }],
  ['server_error', { status: 503 }],
  ['incompatible', { status: 404 }],
  ['incompatible', { status: 302 }],
  ['incompatible', { answer: { workspaces: [{ id: 'x' }] } }],
  ['incompatible', { answer: '' }],
  ['unreachable', { drop: 'before' }],
] as const)('%s: answered with %j', async (kind, trouble) => {
  cloud.trouble(LIST, trouble);
  expect(cloudFailureKind(await failureOf(ask()))).toBe(kind);
});

test('every other failure has its kind too', async () => {
  // Nothing is expected to listen at this port, so the connection fails with a `TypeError` that
  // has a cause. The bare `TypeError` below has none and therefore counts as `app_error`.
  const nowhere = { ...credential, api: 'http://127.0.0.1:1' };
  const failures = [
    await failureOf(ask(NO_ANSWER)),
    await failureOf(cloudRequest(nowhere, '/', { method: 'GET' }, NO_ANSWER)),
    new TransferFailed(403, ''),
    new CommandRefused('not_found'),
    new TypeError('x'),
    'x',
  ];
  expect(failures.map(cloudFailureKind)).toEqual([
    'incompatible',
    'unreachable',
    'server_error',
    'refused',
    'app_error',
    'app_error',
  ]);
});

test('a refused command is told by its code', async () => {
  const command = (trouble: Parameters<StandInCloud['trouble']>[1]) => {
    cloud.trouble(LIST, trouble);
    return commandCalls(credential)('/api/workspaces', { method: 'GET' }, WorkspaceList);
  };
  await expect(command({ code: 'name_unavailable' })).rejects.toEqual(new CommandRefused('name_unavailable'));
  // Without a code there is nothing to build a `CommandRefused` from, so the general refusal stays
  // as it is; a 401 stays a refused session.
  await expect(command({ status: 409 })).rejects.toBeInstanceOf(CloudRefused);
  await expect(command({ status: 401 })).rejects.toBeInstanceOf(SessionRefused);
});

test('text stays one piece of the path', () => {
  expect(pathText('a/b c+?')).toBe('a%2Fb%20c%2B%3F');
  // Escaping leaves dots as they are, and a URL would resolve `.` and `..` as steps in the path,
  // so they are refused.
  for (const text of ['', '.', '..']) expect(() => pathText(text)).toThrow('cannot stand');
});
