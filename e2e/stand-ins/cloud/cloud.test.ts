// What clients rely on, asked over the wire as they would.
import { HocuspocusProvider, HocuspocusProviderWebsocket } from '@hocuspocus/provider';
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { Doc } from 'yjs';
import { blobDigest, partBytes, UPLOAD_PART_BYTES } from '@corvelane/protocol/model/cloud/cloud-blobs';
import { newCommandId, newResourceId } from '@corvelane/protocol/model/cloud/cloud-resources';
import { askOf, type Ask } from './ask.ts';
import { startCloud, type StandInCloud, type WorkspaceOptions } from './cloud.ts';

/**
 * Set anew by `begin`, together with `ask`, and closed after each test. A test therefore has to
 * call `begin` before it touches either.
 */
let cloud: StandInCloud;
afterEach(() => cloud.close());

let ask: Ask;

/**
 * Makes a new command id on each call. To send the same command twice, a test keeps the object and
 * posts it again.
 */
const command = <More extends object>(more?: More) => ({ version: 1, commandId: newCommandId(), ...more! });

/**
 * Starts a cloud with one workspace and reads the manifest before the test does anything, so
 * `changes(manifest.cursor)` yields just what the test itself brought about.
 */
async function begin(options: WorkspaceOptions = {}) {
  cloud = await startCloud();
  ask = askOf(cloud);
  const workspace = await cloud.workspace(options);
  const { body: manifest } = await ask(`GET /api/workspaces/${workspace.id}/manifest`);
  // Looks through the live state and takes the first resource of that name in any folder, so a
  // test should keep its names distinct. An unknown name throws.
  const idOf = (name: string): string =>
    [...workspace.state.resources.values()].find((resource) => resource.name === name)!.id;
  // Only builds the request body; nothing exists until the test posts it.
  const create = (name: string, parentId = idOf('Data'), kind = 'markdown') => ({
    ...command({ id: newResourceId(), parentId, kind, name }),
  });
  const changes = async (cursor: string) =>
    ask(`GET /api/workspaces/${workspace.id}/changes?cursor=${encodeURIComponent(cursor)}`);
  return { workspace, manifest, idOf, create, changes, at: `/api/workspaces/${workspace.id}` };
}

describe('a workspace', () => {
  it('applies a command once, and answers it the same for ever', async () => {
    const { at, create, manifest, changes } = await begin();
    const request = create('a.md');
    const first = await ask(`POST ${at}/resources`, request);
    expect(first.body).toMatchObject({ commandId: request.commandId, resourceId: request.id, metadataRevision: 1 });
    await ask(`DELETE /api/resources/${request.id}`, command());
    // The resource is gone by now, yet the repeated command gets its first answer. The feed below
    // shows one creation and one deletion, so the repetition changed nothing.
    expect(await ask(`POST ${at}/resources`, request)).toEqual(first);
    // The same command id with another name is not a repetition, so it is refused rather than
    // answered with the stored result.
    expect((await ask(`POST ${at}/resources`, { ...request, name: 'b.md' })).body.code).toBe('command_id_reused');
    const { body: feed } = await changes(manifest.cursor);
    expect(feed.items.map(({ kind }: { kind: string }) => kind)).toEqual(['resource.created', 'resource.deleted']);
  });

  it('refuses what the tree cannot hold', async () => {
    const { at, idOf, create } = await begin({ content: { 'Data/F/a.md': 'a', 'Data/F/G/b.md': 'b' } });
    const post = async (address: string, body: object, who = cloud.mara) =>
      (await ask(`POST ${address}`, body, who)).body.code;
    const move = (name: string, into: string) =>
      post(`/api/resources/${idOf(name)}/move`, command({ parentId: idOf(into) }));
    // `F` already holds `a.md`, so the name is taken even though the case differs.
    expect(await post(`${at}/resources`, create('A.md', idOf('F')))).toBe('name_unavailable');
    // `create` makes a markdown resource unless told otherwise, and a name without its extension
    // does not fit that kind.
    expect(await post(`${at}/resources`, create('a'))).toBe('invalid_name');
    expect(await post(`${at}/resources`, create('c.md', idOf('a.md')))).toBe('not_a_folder');
    // `G` lies inside `F`, so the move would cut both off from the tree.
    expect(await move('F', 'G')).toBe('folder_cycle');
    expect(await move('Data', 'Team')).toBe('root_folder');
    // A field that the request does not know is refused as a whole instead of being ignored.
    expect(await post(`${at}/resources`, { ...create('c.md'), later: true })).toBe('INVALID_REQUEST');
    // `at` splits into an empty piece, `api`, `workspaces` and the id, hence index 3. The role is
    // changed directly in the state, just before the one request that depends on it.
    cloud.state.workspaces.get(at.split('/')[3]!)!.members.set(cloud.jonas.id, 'viewer');
    expect(await post(`${at}/resources`, create('c.md'), cloud.jonas)).toBe('permission_denied');
  });

  it('trashes and restores a folder as one', async () => {
    const { at, idOf, workspace } = await begin({ content: { 'Data/F/a.md': 'a', 'Data/F/b.md': 'b' } });
    // `b.md` goes into the trash by a command of its own before its folder does. That order is the
    // point: restoring the folder below brings back `a.md`, which went with it, but not `b.md`.
    await ask(`DELETE /api/resources/${idOf('b.md')}`, command());
    await ask(`DELETE /api/resources/${idOf('F')}`, command());
    const { body: trash } = await ask(`GET ${at}/trash`);
    expect(trash.entries.map(({ path }: { path: string }) => path).toSorted()).toEqual([
      'Data/F',
      'Data/F/a.md',
      'Data/F/b.md',
    ]);
    await ask(`POST /api/resources/${idOf('F')}/restore`, command());
    expect([...workspace.contents().keys()].toSorted()).toEqual(['Data', 'Data/F', 'Data/F/a.md', 'Team']);
  });

  it('pages its feed, forgets its beginning, and signals changes', async () => {
    const { at, create, manifest, changes, workspace } = await begin();
    // Opened before the resources are created, so that none of the three signals is missed.
    const following = await fetch(`${cloud.address}${at}/changes/events`, { headers: { cookie: cloud.mara.cookie } });
    // Three creations with two to a page give a full page with `more` set, then one item without
    // it.
    cloud.habits.feedPage = 2;
    for (const name of ['a.md', 'b.md', 'c.md']) await ask(`POST ${at}/resources`, create(name));
    const { body: first } = await changes(manifest.cursor);
    expect([first.items.length, first.more]).toEqual([2, true]);
    const { body: second } = await changes(first.cursor);
    expect([second.items.length, second.more]).toEqual([1, false]);
    // Makes the feed forget its first entry. The manifest's cursor stands before that entry, so
    // the client has to start over from a snapshot.
    workspace.state.forgotten = 1;
    expect((await changes(manifest.cursor)).body.code).toBe('snapshot_required');
    let heard = '';
    for await (const chunk of following.body!.pipeThrough(new TextDecoderStream())) {
      // A signal may be split between chunks, so the text is gathered before it is searched. Three
      // signals split it into four pieces, hence more than 3. If one never came, the loop would
      // wait until the test timed out.
      heard += chunk;
      if (heard.split('event: changed').length > 3) break;
    }
  });
});

it('takes files in parts, by addresses that lapse', async () => {
  const { at, create } = await begin();
  const file = create('a.bin', undefined, 'file');
  await ask(`POST ${at}/resources`, file);
  // One byte more than a part holds makes two parts, the second a single byte long.
  const bytes = new Uint8Array(UPLOAD_PART_BYTES + 1).fill(7);
  const { parts, checksum } = blobDigest(bytes);
  const declared = { version: 1, size: bytes.length, contentType: 'image/png', parts, resourceId: file.id };
  const { body: upload } = await ask(`POST ${at}/uploads`, declared);
  const put = ({ url, headers, partNumber }: { url: string; headers: Record<string, string>; partNumber: number }) =>
    fetch(url, { method: 'PUT', headers, body: partBytes(bytes, partNumber) as BodyInit });
  // The address is right, but without the signed checksum header the bucket denies it.
  expect((await put({ ...upload.parts[0], headers: {} })).status).toBe(403);
  expect((await put(upload.parts[0])).status).toBe(200);
  // Moves the cloud's time on by the whole life of an address, so part 2 can no longer be sent to
  // the one handed out at the start. The upload itself is still open.
  cloud.state.clock.advance(cloud.habits.addressesLast);
  expect((await put(upload.parts[1])).status).toBe(403);
  expect((await ask(`POST /api/uploads/${upload.blobId}/complete`)).body.code).toBe('upload_incomplete');
  // Part 1 survived the refused completion, so only part 2 is listed, with a fresh address that
  // the next `put` uses.
  const { body: status } = await ask(`GET /api/uploads/${upload.blobId}`);
  expect(status.parts).toMatchObject([{ partNumber: 2 }]);
  await put(status.parts[0]);
  expect((await ask(`POST /api/uploads/${upload.blobId}/complete`)).body).toMatchObject({ checksum });

  // Each call carries a new command id, so the second commit is judged on its own. It still
  // expects version 0 while the file is at 1, and so conflicts.
  const commit = (expectedVersion: number) =>
    ask(`POST /api/resources/${file.id}/versions`, command({ blobId: upload.blobId, expectedVersion }));
  expect((await commit(0)).body.fileVersion).toBe(1);
  expect((await commit(0)).body.code).toBe('version_conflict');
  const { body: download } = await ask(`GET /api/resources/${file.id}/versions/1`);
  // The same address is refused with a cookie and served without one on the next line.
  expect((await fetch(download.url, { headers: { cookie: cloud.mara.cookie } })).status).toBe(403);
  expect(Buffer.from(await (await fetch(download.url)).arrayBuffer()).equals(bytes)).toBe(true);
});

describe('the relay', () => {
  const providers: HocuspocusProvider[] = [];
  // `splice(0)` empties the list while handing over its contents, so no provider is destroyed
  // again after a later test.
  afterEach(() => {
    for (const provider of providers.splice(0)) provider.destroy();
  });

  // Joins a page as one person, whose cookie serves as the token. Each call has its own socket and
  // document, so two joins behave like two separate clients.
  async function join(name: string, { cookie: token } = cloud.mara): Promise<HocuspocusProvider> {
    const socket = new HocuspocusProviderWebsocket({ url: cloud.state.relay!.url });
    const document = new Doc();
    const provider = new HocuspocusProvider({
      websocketProvider: socket,
      name,
      document,
      token,
      sessionAwareness: true,
    });
    onTestFinished(() => socket.destroy());
    providers.push(provider);
    // Needed because the provider was given a socket instead of making its own.
    provider.attach();
    return provider;
  }

  it('brings texts together, keeps their versions and tells the feed', async () => {
    const { at, idOf, workspace, manifest, changes } = await begin({ content: { 'Data/a.md': 'One' } });
    // Workspace, resource and content epoch together name a page. Another epoch names a page that
    // cannot be joined, as the next test shows.
    const name = `${workspace.id}/${idOf('a.md')}/1`;
    const [mara, jonas] = [await join(name), await join(name, cloud.jonas)];
    const textOf = ({ document }: HocuspocusProvider) => document.getText('content');
    // Both must have received the text first, since inserting at position 3 needs the three
    // letters of `One` to be there.
    await expect.poll(() => [mara, jonas].map((each) => textOf(each).toString())).toEqual(['One', 'One']);
    textOf(mara).insert(3, ' two');
    await expect.poll(() => workspace.contents().get('Data/a.md')).toBe('One two');
    expect(textOf(jonas).toString()).toBe('One two');
    const { body: feed } = await changes(manifest.cursor);
    expect(feed.items).toMatchObject([{ kind: 'resource.content_changed', contentEpoch: 1 }]);
    // The text that the workspace began with is version 1, so asking for what came after 1 yields
    // only the edit.
    const pages = [{ resourceId: idOf('a.md'), after: 1 }];
    const { body } = await ask(`POST ${at}/history`, { version: 1, pages });
    expect(body.histories[0].versions).toMatchObject([{ version: 2, before: 'One', after: 'One two' }]);
    const request = { version: 1, cursor: feed.cursor, resourceIds: [idOf('a.md')] };
    expect((await ask(`POST ${at}/documents`, request)).body.states).toHaveLength(1);
  });

  it('passes messages on to the others, and admits only who may read a live page', async () => {
    const { idOf, workspace } = await begin({ content: { 'Data/a.md': 'One' }, roles: { jonas: 'viewer' } });
    const name = `${workspace.id}/${idOf('a.md')}/1`;
    const [mara, jonas] = [await join(name), await join(name, cloud.jonas)];
    // The granted scope is known only once the relay has answered, so it is read after both have
    // synced.
    await expect.poll(() => [mara.isSynced, jonas.isSynced]).toEqual([true, true]);
    expect([mara.authorizedScope, jonas.authorizedScope]).toEqual(['read-write', 'readonly']);
    const heard = vi.fn();
    // The sender listens too. The expected calls name only jonas, which proves that a message does
    // not come back to whoever sent it.
    mara.on('stateless', () => heard('mara'));
    jonas.on('stateless', ({ payload }: { payload: string }) => heard('jonas', payload));
    mara.sendStateless('hello');
    await expect.poll(() => heard.mock.calls).toEqual([['jonas', 'hello']]);
    const closed = vi.fn();
    jonas.on('close', closed);
    mara.document.getText('content').insert(3, ' two');
    // Waits until the edit has gone through the relay, so that the deletion finds it there and the
    // trashed text can include it.
    await expect.poll(() => jonas.document.getText('content').toString()).toBe('One two');
    await ask(`DELETE /api/resources/${idOf('a.md')}`, command());
    await expect.poll(() => closed.mock.calls.length).toBe(1);
    await expect.poll(() => workspace.trashedTexts()).toEqual(['One two']);
    const refused = vi.fn();
    // Three ways not to get in: the right page under epoch 2, a folder instead of a page, and
    // below a token that belongs to nobody.
    for (const wrong of [name.replace(/1$/, '2'), `${workspace.id}/${idOf('Data')}/1`]) {
      (await join(wrong)).on('authenticationFailed', refused);
    }
    (await join(name, { ...cloud.mara, cookie: 'nobody' })).on('authenticationFailed', refused);
    await expect.poll(() => refused.mock.calls.length).toBe(3);
  });
});

describe('a conversation', () => {
  const at = '2026-01-01T10:00:00.000Z';
  const meta = { id: 'thr_1', agentId: 'agt_assistant', createdAt: at, updatedAt: at };
  // The extra `later` field shows that messages are kept whole: the tests expect it back when they
  // read the thread.
  const said = (id: string) => ({ id, role: 'user', parts: [{ type: 'text', text: id }], later: 'kept' });

  // The thread has to exist before messages can be added to it. The messages added here make
  // revision 1, so the first write of a test makes revision 2.
  async function talk(...ids: string[]) {
    const { at: path, workspace } = await begin({ content: { 'Data/a.md': 'One' } });
    await ask(`PUT ${path}/threads/thr_1`, { version: 1, meta });
    const add = async (...more: string[]) =>
      (await ask('POST /api/threads/thr_1/messages', { version: 2, messages: more.map(said) })).body.revision;
    await add(...ids);
    const list = async (since = '') => (await ask(`GET ${path}/threads${since && `?since=${since}`}`)).body;
    return { path, workspace, add, list, read: async () => (await ask('GET /api/threads/thr_1')).body };
  }

  it('counts every write, and is replaced only by who has seen it all', async () => {
    const { path, add, read } = await talk('a');
    // Adding `a` again stores no second message but still counts as a write. The second call adds
    // only `b`, yet also raises the revision by one.
    expect([await add('a'), await add('a', 'b')]).toEqual([2, 3]);
    const replace = (revision: number) =>
      ask('PUT /api/threads/thr_1/messages', { version: 2, messages: [said('c')], revision });
    // The thread stands at revision 3, so a replacement based on 2 has missed a write and changes
    // nothing. Based on 3 it goes through and makes revision 4.
    expect((await replace(2)).body.code).toBe('version_conflict');
    expect((await read()).messages).toMatchObject([said('a'), said('b')]);
    expect((await replace(3)).body.revision).toBe(4);
    expect((await ask(`POST /api/threads/thr_2/messages`, { version: 2, messages: [] })).body.code).toBe('not_found');
    await ask('DELETE /api/threads/thr_1', {});
    // A deleted thread keeps its id taken, so a client that still holds it cannot bring it back by
    // writing it again.
    expect((await ask(`PUT ${path}/threads/thr_1`, { version: 1, meta })).body.code).toBe('thread_deleted');
  });

  it('is listed from its own time on, also unreadable or deleted', async () => {
    const { list } = await talk('a');
    const [{ updatedAt }] = (await list()).threads;
    // Asking with the thread's own time still lists it, so the bound is inclusive and a change
    // made at that instant is not lost.
    expect((await list(updatedAt)).threads).toMatchObject([{ id: 'thr_1', meta: { id: 'thr_1' }, waiting: false }]);
    cloud.habits.unreadable.add('thr_1');
    // A thread that cannot be read keeps its place in the list, with a mark instead of its meta.
    expect((await list()).threads[0].meta).toEqual({ newer: true });
    await ask('DELETE /api/threads/thr_1', {});
    const { threads, at: listedAt } = await list();
    // A deletion is listed as well, with null for the meta, so that clients learn of it. Asking
    // from the time of that list onwards gives nothing more.
    expect(threads).toMatchObject([{ id: 'thr_1', meta: null }]);
    expect((await list(listedAt)).threads).toEqual([]);
  });

  it('goes on in the cloud, which asks and proposes', async () => {
    const { list, read, workspace } = await talk('a');
    // Scripts the next run: it says something, proposes new content for the page and ends with a
    // question.
    cloud.nextRun({ text: 'Which one?' }, { propose: 'Data/a.md', content: 'Two' }, { ask: 'This?' });
    const issue = { version: 1, scope: null, funding: 'corvelane', assistantTrusted: false };
    const { runId } = (await ask('POST /api/threads/thr_1/runs', issue)).body;
    expect((await ask('POST /api/threads/thr_1/runs', issue)).body.code).toBe('run_active');
    const { cookie } = cloud.mara;
    // `text()` resolves only when the stream ends, so the run is over once this line is done.
    const stream = await (await fetch(`${cloud.address}/api/runs/${runId}/events`, { headers: { cookie } })).text();
    expect(stream).toContain('"text":"Which "');
    expect(stream).toMatch(/event: end\ndata: .*\s+$/);
    // The run has succeeded, but the thread still waits for the person because of what the run
    // left open.
    expect((await list()).threads).toMatchObject([{ waiting: true, runs: [{ ranOn: 'cloud', status: 'succeeded' }] }]);

    const { messages, checkpoints } = await read();
    // The question was the last step of the script, so it is the last part of the last message.
    const { approval } = messages.at(-1).parts.at(-1);
    const question = `/api/threads/thr_1/questions/${approval.id}/answer`;
    await ask(`POST ${question}`, { version: 1, answer: 'Yes' });
    // A question takes one answer; after that it is no longer found.
    expect((await ask(`POST ${question}`, { version: 1, answer: 'No' })).body.code).toBe('not_found');
    await expect.poll(async () => (await read()).messages.length).toBe(3);
    const change = `/api/threads/thr_1/checkpoints/${checkpoints[0].id}`;
    // A change that was proposed in the cloud cannot be settled by report. It is applied through
    // its own route below, and the cloud then writes the page itself.
    expect((await ask(`POST ${change}/settle`, { version: 1, status: 'rejected' })).body.code).toBe(
      'proposed_in_cloud',
    );
    await ask(`POST ${change}/apply`);
    await expect.poll(() => workspace.contents().get('Data/a.md')).toBe('Two');
    // Turns false only now that the question is answered and the change applied.
    await expect.poll(async () => (await list()).threads[0].waiting).toBe(false);
  });
});

it('fails as told, before or after it did what was asked', async () => {
  const { at, create } = await begin();
  const route = 'POST /api/workspaces/*/resources';
  // The three troubles are used up in order, one for each request to this route. This first one
  // lets the cloud do the work and then drops the connection, so the client cannot tell whether it
  // was done.
  cloud.trouble(route, { drop: 'after' });
  cloud.trouble(route, { code: 'rate_limited', retryAfter: 0 });
  const meanwhile = vi.fn();
  cloud.trouble(route, { wait: meanwhile });
  const request = create('a.md');
  await expect(ask(`POST ${at}/resources`, request)).rejects.toThrow();
  expect((await ask(`POST ${at}/resources`, request)).status).toBe(429);
  // The same command id again, so the cloud answers with the resource that the dropped request had
  // already created.
  expect((await ask(`POST ${at}/resources`, request)).body.resourceId).toBe(request.id);
  expect(meanwhile).toHaveBeenCalledOnce();
  // The dropped request never got a status, which is why the first entry is undefined.
  expect(cloud.asked(route).map(({ status }) => status)).toEqual([undefined, 429, 200]);
  expect((await ask('GET /api/workspaces', undefined, { ...cloud.mara, cookie: 'other=1' })).status).toBe(401);
});
