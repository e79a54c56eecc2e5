import { randomBytes, randomUUID } from 'node:crypto';
import { blobDigest, type BlobId, UPLOAD_PART_BYTES } from '@corvelane/protocol/model/cloud/cloud-blobs';
import { newCommandId, newResourceId } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { cloudProviderKeysApi, cloudWorkspacesApi } from './account-api.ts';
import { SnapshotRequired } from './failures.ts';
import { relayAccess } from './relay.ts';
import { CloudScope, cloudNotRunning, inCloud } from './scope.ts';
import { scriptedCloud } from './test/scripted-cloud.ts';
import { cloudThreadClient, settleCheckpoint } from './thread-client.ts';
import { fetchVerified, uploadBlob } from './uploads.ts';
import { cloudWorkspaceClient } from './workspace-client.ts';

let cloud: Awaited<ReturnType<typeof scriptedCloud>>;
beforeAll(async () => void (cloud = await scriptedCloud()));
afterAll(() => cloud.close());
beforeEach(() => void cloud.seen.splice(0));

const w = randomUUID() as WorkspaceId;
const r = newResourceId();
const request = { version: 1, commandId: newCommandId() } as const;
const at = '2026-01-01T00:00:00.000Z';
const asked = () => cloud.seen.map(({ line, body }) => [line, body && JSON.parse(body)]);

test('each request goes where the cloud expects it', async () => {
  cloud.answer = () => ({ status: 404 }); // what is asked counts here, not the answer
  const workspace = cloudWorkspaceClient(cloud);
  const thread = cloudThreadClient(cloud);
  const calls: [() => Promise<unknown>, string, unknown?][] = [
    [() => workspace.changes(w, 'a+/='), `GET /api/workspaces/${w}/changes?cursor=a%2B%2F%3D`],
    [() => workspace.changeSettings(w, {}), `PATCH /api/workspaces/${w}/settings`, sent({ changes: {} })],
    [
      () => workspace.changeSettings(w, {}, true),
      `PATCH /api/workspaces/${w}/settings`,
      sent({ changes: {}, offered: true }),
    ],
    [
      () => workspace.send(w, { kind: 'move', resourceId: r, request: { ...request, parentId: r } }),
      `POST /api/resources/${r}/move`,
      { ...request, parentId: r },
    ],
    [() => workspace.send(w, { kind: 'delete', resourceId: r, request }), `DELETE /api/resources/${r}`, request],
    [() => workspace.completeUpload(r as string as BlobId), `POST /api/uploads/${r}/complete`],
    [() => workspace.canvasFile(r, 'a/b=='), `GET /api/resources/${r}/canvas/files/a%2Fb%3D%3D`],
    [() => thread.list(w, null), `GET /api/workspaces/${w}/threads`],
    [() => thread.list(w, at), `GET /api/workspaces/${w}/threads?since=2026-01-01T00%3A00%3A00.000Z`],
    [() => thread.appendMessages('t', []), 'POST /api/threads/t/messages', { version: 2, messages: [] }],
    [
      () => thread.replaceMessages('t', [], 4),
      'PUT /api/threads/t/messages',
      { version: 2, messages: [], revision: 4 },
    ],
    [
      () => thread.writeText('t', 'result', 'a / b', 'x'),
      'PUT /api/threads/t/texts/result/a%20%2F%20b',
      { version: 1, text: 'x' },
    ],
    [() => thread.delete('t'), 'DELETE /api/threads/t', {}],
    [
      () => settleCheckpoint(cloud, 't', 'c', { version: 1, status: 'rejected' }),
      'POST /api/threads/t/checkpoints/c/settle',
      { version: 1, status: 'rejected' },
    ],
    [() => cloudWorkspacesApi(cloud).rename(w, 'N'), `POST /api/workspaces/${w}/rename`, sent({ name: 'N' })],
    [() => cloudWorkspacesApi(cloud).delete(w), `DELETE /api/workspaces/${w}`, sent()],
    [
      () => cloudProviderKeysApi(cloud).put('openai', 'k'),
      'PUT /api/settings/provider-keys/openai',
      { version: 1, key: 'k' },
    ],
  ];
  for (const [call] of calls) await expect(call()).rejects.toMatchObject({ status: 404 });
  expect(asked()).toEqual(calls.map(([, line, body = '']) => [line, body]));

  await expect(settleCheckpoint(cloud, 't', '../..', { version: 1, status: 'rejected' })).rejects.toThrow();
  expect(cloud.seen).toHaveLength(calls.length);
});
const sent = (fields: object = {}) => ({ version: 1, commandId: expect.any(String), ...fields });

test('a cursor that the cloud has forgotten asks for a new start', async () => {
  cloud.answer = () => ({ status: 410, body: { code: 'snapshot_required', message: '' } });
  await expect(cloudWorkspaceClient(cloud).changes(w, 'a')).rejects.toBeInstanceOf(SnapshotRequired);
});

test('one thread that cannot be read does not keep the others away', async () => {
  const entry = { id: 'b', updatedAt: at, meta: null, waiting: false };
  let threads: object[] = [
    { id: 'a', updatedAt: at, meta: { later: 1 }, waiting: false },
    { ...entry, added: 1 },
  ];
  cloud.answer = () => ({ body: { at, threads } });
  const client = cloudThreadClient(cloud);
  expect(await client.list(w, null)).toEqual({ at, threads: [{ id: 'a', updatedAt: at, unread: true }, entry] });
  threads = [{ id: 'a' }];
  await expect(client.list(w, null)).rejects.toThrow();
});

test.each([
  ['goes up in parts', [], 2],
  ['goes on when the addresses lapse at the start', [0], 3],
  ['goes on when they lapse between two parts', [0, 2], 4],
  ['fails when fresh ones are refused too', [0, 1], null],
])('a file %s', async (_case, refused, puts) => {
  const bytes = randomBytes(UPLOAD_PART_BYTES + 3);
  const { checksum } = blobDigest(bytes);
  const held = new Map<string, string>();
  const upload = () => ({
    blobId: r,
    size: bytes.length,
    expiresAt: at,
    parts: [1, 2]
      .filter((part) => !held.has(`PUT /part/${part}`))
      .map((partNumber) => ({ partNumber, url: `${cloud.api}/part/${partNumber}`, headers: { 'x-signed': 'yes' } })),
  });
  let tries = 0;
  cloud.answer = ({ line, headers, body }) => {
    if (line === 'GET /blob') return { body: 'abc' };
    if (line.endsWith('/complete')) return { body: { blobId: r, size: bytes.length, checksum } };
    if (!line.startsWith('PUT')) return { body: upload() };
    expect(headers).toMatchObject({ 'x-signed': 'yes' });
    expect(headers).not.toHaveProperty('cookie');
    if (refused.includes(tries++)) return { status: 403 };
    held.set(line, body);
    return {};
  };
  const sending = uploadBlob(cloudWorkspaceClient(cloud), w, { resourceId: r }, bytes, 'image/png');
  if (puts === null) return expect(sending).rejects.toMatchObject({ status: 403 });
  expect(await sending).toMatchObject({ checksum });
  expect([...held.values()].join('')).toBe(bytes.toString());
  expect(tries).toBe(puts);

  const abc = blobDigest(Buffer.from('abc')).checksum;
  expect(Buffer.from((await fetchVerified(`${cloud.api}/blob`, abc))!).toString()).toBe('abc');
  expect(await fetchVerified(`${cloud.api}/blob`, checksum)).toBeNull();
});

test('the scope knows who is signed in and what is followed at each moment', async () => {
  let session: typeof cloud | null = null;
  let workspaceId: WorkspaceId | null = null;
  const scope = new CloudScope({ session: () => session, workspaceId: () => workspaceId });
  expect(() => scope.required()).toThrow('refused the session');
  await expect(inCloud(() => scope.funding('openai:x'))).rejects.toMatchObject({ code: 'signed_out' });
  session = cloud;
  expect(() => scope.required()).toThrow('This has not reached the cloud yet. Try again in a moment.');
  expect([scope.follows(), scope.current()]).toEqual([false, null]);
  workspaceId = w;
  expect([scope.follows(), scope.current()]).toEqual([true, { session, workspaceId }]);

  cloud.answer = () => ({ body: { keys: [{ provider: 'openai', revision: 1, hint: 'x', updatedAt: at }] } });
  const fundings = ['openai:x', 'anthropic:x', 'mistral:x', ''].map((model) => scope.funding(model));
  expect(await Promise.all(fundings)).toEqual([
    { funding: 'byok', provider: 'openai' },
    ...Array(3).fill({ funding: 'corvelane' }),
  ]);
});

test('what fails in the cloud reaches the window in words that it knows', async () => {
  const list = () => inCloud(() => cloudWorkspacesApi(cloud).list());
  cloud.answer = () => ({ status: 403, body: { code: 'permission_denied', message: 'secret detail' } });
  await expect(list()).rejects.toMatchObject({
    code: 'permission_denied',
    message: 'the request was refused: permission_denied',
  });
  cloud.answer = () => 'break off';
  await expect(list()).rejects.toMatchObject({ code: 'cloud_unreachable' });
  cloud.answer = () => ({ body: { workspaces: [{ id: w, name: 'N', role: 'owner' }] } });
  await expect(list()).rejects.toThrow('role');
  await expect(inCloud(() => Promise.reject(cloudNotRunning()))).rejects.toEqual(cloudNotRunning());
});

test.each([
  ['wss://relay.example/a', true],
  ['ws://127.0.0.1:9', true],
  ['ws://localhost', true],
  ['ws://[::1]:9', true],
  ['ws://relay.example', false],
  ['ws://127.0.0.1.example', false],
])('the session is told to the relay at %s: %s', (url, told) => {
  const access = () => relayAccess(url, cloud);
  if (told) expect(access()).toEqual({ url, token: 's=1' });
  else expect(access).toThrow('open line');
});
