// The clients against a cloud that answers, refuses and breaks off like a real one.
import { randomBytes } from 'node:crypto';
import { blobDigest, UPLOAD_PART_BYTES } from '@corvelane/protocol/model/cloud/cloud-blobs';
import { newCommandId, newResourceId } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startCloud, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { cloudProviderKeysApi, cloudWorkspacesApi } from './account-api.ts';
import { SnapshotRequired } from './failures.ts';
import { relayAccess } from './relay.ts';
import { cloudNotRunning, CloudScope, inCloud } from './scope.ts';
import { cloudThreadClient, settleCheckpoint } from './thread-client.ts';
import { fetchVerified, uploadBlob } from './uploads.ts';
import { cloudWorkspaceClient } from './workspace-client.ts';

let cloud: StandInCloud;
let credential: { api: string; cookie: string };
// Every test gets a cloud of its own, so workspaces, pending troubles and the request log start
// fresh, and a count such as that of `PUT *` covers one test case alone.
beforeEach(async () => {
  cloud = await startCloud();
  credential = { api: cloud.address, cookie: cloud.mara.cookie };
});
afterEach(() => cloud.close());

/**
 * A function and not a constant, because each command needs an id of its own.
 */
const command = () => ({ version: 1, commandId: newCommandId() }) as const;

test('a workspace is made, and its tree changed by commands', async () => {
  const account = cloudWorkspacesApi(credential);
  const id = await account.create('Studio');
  await account.rename(id, 'Atelier');
  expect(await account.list()).toEqual({ workspaces: [{ id, name: 'Atelier', role: 'admin' }] });

  const client = cloudWorkspaceClient(credential);
  // The cursor is taken before the first command, so that the feed read from it further down holds
  // exactly the five changes made here.
  const { entries, cursor, relayUrl } = await client.manifest(id);
  expect(relayAccess(relayUrl, credential).token).toBe(credential.cookie);
  const [data, team] = ['Data', 'Team'].map((name) => entries.find((entry) => entry.name === name)!.id);
  const page = newResourceId();
  const create = { ...command(), id: page, parentId: data!, kind: 'markdown', name: 'a.md' } as const;
  expect(await client.send(id, { kind: 'create', request: create })).toMatchObject({ resourceId: page });
  await client.send(id, { kind: 'move', resourceId: page, request: { ...command(), parentId: team! } });
  await client.send(id, { kind: 'rename', resourceId: page, request: { ...command(), name: 'b.md' } });
  await client.send(id, { kind: 'delete', resourceId: page, request: command() });
  // One path proves two earlier commands: `Team` comes from the move and `b.md` from the rename.
  expect((await client.trash(id)).entries).toMatchObject([{ id: page, path: 'Team/b.md' }]);
  await client.send(id, { kind: 'restore', resourceId: page, request: command() });

  const { items } = await client.changes(id, cursor);
  // The kinds have a dot in them, and the part after it names the change. The order must be that
  // in which the commands were sent.
  expect(items.map(({ kind }) => kind.split('.')[1])).toEqual(['created', 'moved', 'renamed', 'deleted', 'restored']);
  // The same call with the same cursor succeeded just above, so the error comes from the refusal
  // code alone.
  cloud.trouble('GET /api/workspaces/*/changes', { code: 'snapshot_required' });
  await expect(client.changes(id, cursor)).rejects.toBeInstanceOf(SnapshotRequired);

  await client.changeSettings(id, { trashBehaviour: 'permanent' });
  expect(await client.settings(id)).toMatchObject({ settings: { trashBehaviour: 'permanent' } });
  expect(cloud.asked('PATCH /api/workspaces/*/settings')[0]!.body).not.toHaveProperty('offered');
  await account.delete(id);
  expect(await account.list()).toEqual({ workspaces: [] });
});

const LAPSED = { status: 403 };
// The body makes two parts, so `puts` is two plus the number of refused ones: 2 + 0, 2 + 1 and 2 +
// 2. With `[0, 1]` a part gets through between the refusals; with `[0, 0]` the second refusal
// follows at once and the upload fails, which `null` stands for.
test.each([
  ['goes up in parts', [], 2],
  ['goes on when the addresses lapse at the start', [0], 3],
  ['goes on when they lapse between two parts', [0, 1], 4],
  ['fails when fresh ones are refused too', [0, 0], null],
])('a file %s, and comes down byte for byte', async (_case, lapses, puts) => {
  const { id } = await cloud.workspace();
  const client = cloudWorkspaceClient(credential);
  const file = newResourceId();
  const parentId = (await client.manifest(id)).entries[0]!.id;
  const create = { ...command(), id: file, parentId, kind: 'file', name: 'a.bin' } as const;
  await client.send(id, { kind: 'create', request: create });

  // Three bytes more than one part holds, so the file goes up as a full part and a last one of 3
  // bytes.
  const bytes = randomBytes(UPLOAD_PART_BYTES + 3);
  for (const after of lapses) cloud.trouble('PUT *', { ...LAPSED, after });
  const sending = uploadBlob(client, id, { resourceId: file }, bytes, 'image/png');
  // The failing case ends here, since without a blob id there is nothing to commit or to download.
  if (puts === null) return expect(sending).rejects.toMatchObject(LAPSED);
  const { blobId } = await sending;
  expect(cloud.asked('PUT *')).toHaveLength(puts);
  // The file was created without content, so the version expected before this commit is 0, and the
  // download below asks for version 1.
  await client.commitVersion(file, { ...command(), blobId, expectedVersion: 0 });

  const { url, checksum } = await client.download(file, 1);
  expect(bytes.equals((await fetchVerified(url, checksum))!)).toBe(true);
  // The same address with the checksum of no bytes at all: a mismatch is answered with null and
  // does not throw.
  expect(await fetchVerified(url, blobDigest(new Uint8Array()).checksum)).toBeNull();
});

test('conversations go there and back, and one that cannot be read does not keep the others away', async () => {
  const { id } = await cloud.workspace();
  const client = cloudThreadClient(credential);
  const at = new Date().toISOString();
  for (const thread of ['one', 'two']) {
    await client.writeMeta(id, {
      metaVersion: 5,
      id: thread,
      agentId: 'a',
      title: '',
      createdAt: at,
      updatedAt: at,
    } as never);
  }
  const message = { id: 'm', role: 'user', parts: [{ type: 'text', text: 'Hello' }] } as const;
  // The revision that the append answers is handed to the replacement as the one it builds on.
  // Replacing raises it by one, which the read below checks with `revision + 1`.
  const { revision } = await client.appendMessages('one', [message as never]);
  await client.replaceMessages('one', [message as never], revision);
  // The name holds a slash and spaces, so it comes back only if it is escaped as a single piece of
  // the path.
  await client.writeText('one', 'result', 'a / b', 'long');
  expect(await client.readText('one', 'result', 'a / b')).toBe('long');
  expect(await client.read('one')).toMatchObject({ messages: [message], revision: revision + 1 });

  const { threads, at: next } = await client.list(id, null);
  expect(threads.map((thread) => thread.id)).toEqual(['two', 'one']);
  // The first thread has a `meta` that cannot be read, while the second is passed on as the cloud
  // gave it. The list must keep both and reduce the first to its id, its time and `unread`.
  const listed = { threads: [{ id: 'one', updatedAt: at, meta: { later: 1 }, waiting: false }, threads[0]], at: next };
  cloud.trouble('GET /api/workspaces/*/threads', { answer: listed });
  expect((await client.list(id, next)).threads).toEqual([{ id: 'one', updatedAt: at, unread: true }, threads[0]]);
  // Here the entry lacks even `updatedAt`, so there is nothing to fall back to and the whole list
  // is refused.
  cloud.trouble('GET /api/workspaces/*/threads', { answer: { threads: [{ id: 'one' }], at } });
  await expect(client.list(id, null)).rejects.toThrow();

  await client.delete('one');
  await expect(client.read('one')).rejects.toMatchObject({ code: expect.stringMatching(/thread_deleted|not_found/) });
  // The log must not grow by the call below: an id of `../..` has to be turned down before a
  // request leaves, or it could lead to another path.
  const asked = cloud.log.length;
  await expect(settleCheckpoint(credential, 'two', '../..', { version: 1, status: 'rejected' })).rejects.toThrow();
  expect(cloud.log).toHaveLength(asked);
});

test('the scope knows who is signed in, what is followed and who pays at each moment', async () => {
  const { id } = await cloud.workspace();
  let session: typeof credential | null = null;
  let workspaceId: WorkspaceId | null = null;
  // The scope is given functions and not values, so the assignments further down reach this same
  // scope without a new one being made.
  const scope = new CloudScope({ session: () => session, workspaceId: () => workspaceId });
  expect(() => scope.required()).toThrow('refused the session');
  await expect(inCloud(() => scope.funding('openai:x'))).rejects.toMatchObject({ code: 'signed_out' });
  session = credential;
  // Signed in but without a workspace is a state of its own, with another message than being
  // signed out. `follows` is false and `current` is null in it.
  expect(() => scope.required()).toThrow('This has not reached the cloud yet. Try again in a moment.');
  expect([scope.follows(), scope.current()]).toEqual([false, null]);
  workspaceId = id;
  expect([scope.follows(), scope.current()]).toEqual([true, { session, workspaceId }]);

  const keys = cloudProviderKeysApi(credential);
  await keys.put('openai', 'sk-1234');
  // The part before the colon picks the provider. A key was put for `openai` alone, so `openai:x`
  // is paid by that key, while `anthropic:x` finds none and falls to `corvelane`.
  const fundings = ['openai:x', 'anthropic:x', 'mistral:x', ''].map((model) => scope.funding(model));
  expect(await Promise.all(fundings)).toEqual([
    { funding: 'byok', provider: 'openai' },
    ...Array(3).fill({ funding: 'corvelane' }),
  ]);
  await keys.remove('openai');
  expect(await keys.list()).toEqual([]);
});

test('what fails in the cloud reaches the window in words that it knows', async () => {
  const list = () => inCloud(() => cloudWorkspacesApi(credential).list());
  // The cloud's own message must not come through; the expected text is built from the code alone.
  cloud.trouble('GET /api/workspaces', { code: 'permission_denied', message: 'secret detail' });
  const refused = { code: 'permission_denied', message: 'the request was refused: permission_denied' };
  await expect(list()).rejects.toMatchObject(refused);
  cloud.trouble('GET /api/workspaces', { drop: 'before' });
  await expect(list()).rejects.toMatchObject({ code: 'cloud_unreachable' });
  // An error that `cloudNotRunning` made passes through `inCloud` with its content unchanged.
  await expect(inCloud(() => Promise.reject(cloudNotRunning()))).rejects.toEqual(cloudNotRunning());
});

// `wss:` is accepted for a host elsewhere, `ws:` just for a loopback one. The last row starts like
// a loopback address but goes on with `.example`, so it guards the match over the whole host name;
// `[::1]` is matched with its brackets.
test.each([
  ['wss://relay.example/a', true],
  ['ws://127.0.0.1:9', true],
  ['ws://[::1]:9', true],
  ['ws://relay.example', false],
  ['ws://127.0.0.1.example', false],
])('the session is told to the relay at %s: %s', (url, told) => {
  const access = () => relayAccess(url, credential);
  if (told) expect(access()).toEqual({ url, token: credential.cookie });
  else expect(access).toThrow('open line');
});
