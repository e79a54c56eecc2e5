import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startCloud, type CloudWorkspace, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { aRun, bind, type Device, message, openDevice } from './test/device.ts';

let cloud: StandInCloud;
let workspace: CloudWorkspace;
/** Two conversations. */
let [t, u] = ['', ''];
const open: Device[] = [];
/**
 * Without a workspace the device begins as a folder that follows nothing, until a test binds it.
 */
const device = (follows = true): Device => {
  const opened = openDevice(cloud, follows ? workspace : null);
  open.push(opened);
  return opened;
};

beforeAll(async () => void (cloud = await startCloud()));
beforeEach(async () => {
  workspace = await cloud.workspace();
  [t, u] = [crypto.randomUUID(), crypto.randomUUID()];
});
afterAll(async () => {
  for (const each of open) each.close();
  await cloud.close();
});

/** A whole turn: what the person said, and what an agent answered. */
async function talk({ store, turns }: Device, threadId: string, name: string): Promise<void> {
  const run = aRun(threadId, name);
  turns.add(threadId);
  await store.startRun(run);
  await store.appendMessage(threadId, message(`${name}-asks`));
  await store.appendMessage(threadId, message(`${name}-answers`, 'assistant'));
  const ended = { ...run, status: 'succeeded', costUsd: 1, costStatus: 'actual' } as const;
  await store.writeRun(ended);
  await store.recordRunEnd(ended);
  turns.delete(threadId);
}
/**
 * Goes through the devices twice in the given order. With a and b, a's first round cannot see what
 * b sends after it; a's second one can.
 */
async function rounds(...devices: Device[]): Promise<void> {
  for (let left = 2; left > 0; left--) for (const { sync } of devices) await sync.reconcile();
}
const ids = async ({ store }: Device, threadId = t): Promise<string[]> =>
  (await store.readMessages(threadId)).map(({ id }) => id);

test('two devices talk in one conversation at once, and both have both turns', async () => {
  const [a, b] = [device(), device()];
  await talk(a, t, 'first');
  await rounds(a, b);
  await b.sync.pull(t);
  a.isOnline = b.isOnline = false;
  await talk(a, t, 'mine');
  await talk(b, t, 'hers');
  // Rewrites every message b holds while it is offline, including those of the first turn that a
  // has too. Both devices must still end with equal messages.
  await b.store.changeMessages(t, (held) => held.map((each) => ({ ...each, metadata: { at: 'rewritten' } })));
  a.isOnline = b.isOnline = true;
  await rounds(a, b);
  // Sorted, because the order of two turns held apart is not fixed here. That both devices have
  // the same order is checked by the next comparison.
  expect((await ids(a)).toSorted()).toEqual(
    ['first', 'hers', 'mine'].flatMap((name) => [`${name}-answers`, `${name}-asks`]),
  );
  expect(await b.store.readMessages(t)).toEqual(await a.store.readMessages(t));
  expect(await b.store.readRuns(t)).toEqual(await a.store.readRuns(t));
  expect(await b.store.readMeta(t)).toEqual(await a.store.readMeta(t));
  // Three turns at a cost of 1 each: both offline turns must be counted on top of the first.
  expect(await a.store.readMeta(t)).toMatchObject({ runCount: 3, costUsd: 3 });
});

test('each device may choose something else for a conversation', async () => {
  const [a, b] = [device(), device()];
  await talk(a, t, 'first');
  await rounds(a, b);
  b.isOnline = false;
  await b.store.patchMeta(t, { scopeFolders: ['Clients'] });
  await talk(a, t, 'second');
  await a.store.patchMeta(t, { title: 'Plans' });
  await a.sync.flush();
  b.isOnline = true;
  // b goes first, so its older choice reaches the cloud after a's title. Each patch must change
  // its own field alone and leave the other standing.
  await rounds(b, a, b);
  for (const { store } of [a, b]) {
    expect(await store.readMeta(t)).toMatchObject({ scopeFolders: ['Clients'], title: 'Plans', runCount: 2 });
  }
});

test('a deleted conversation is gone everywhere, and holds up no other', async () => {
  const [a, b] = [device(), device()];
  for (const id of [t, u]) await talk(a, id, id);
  await rounds(a, b);
  b.isOnline = false;
  await talk(b, t, 'late');
  await talk(b, u, 'later');
  await a.store.deleteThread(t);
  await rounds(a);
  b.isOnline = true;
  await rounds(b, a);
  expect([await a.store.threadIds(), await b.store.threadIds()]).toEqual([[u], [u]]);
  // Two messages from a's first turn and two from what b said offline: the refusal of the deleted
  // conversation did not stop this one.
  expect(await ids(a, u)).toHaveLength(4);
  expect(b.notes).toEqual([expect.objectContaining({ event: 'refused', detail: 'thread_deleted', path: 'Plan' })]);
});

test('what the cloud will not take now holds back that conversation alone', async () => {
  const a = device();
  // A hundred refusals outlast all attempts of this test, so only calling them off lets the
  // conversation through.
  const callOff = cloud.trouble(`POST /api/threads/${t}/messages`, { code: 'quota_exceeded', times: 100 });
  await talk(a, t, 'first');
  await talk(a, u, 'second');
  await a.sync.reconcile();
  expect(cloud.state.kept.get(cloud.mara.id)!.threads.get(u)!.messages).toHaveLength(2);
  // The refusal is kept for each conversation, so flushThread can name the reason although sending
  // the other one succeeded.
  await expect(a.sync.flushThread(t)).rejects.toMatchObject({ code: 'quota_exceeded' });
  callOff();
  await a.sync.flush();
  expect(cloud.state.kept.get(cloud.mara.id)!.threads.get(t)!.messages).toHaveLength(2);
});

test('a folder that begins to follow a workspace brings what it has, and keeps what was said in between', async () => {
  const [a, b] = [device(), device(false)];
  await talk(a, t, 'first');
  await rounds(a);
  await talk(b, u, 'alone');
  await b.store.writeFile(u, 'plan.txt', Buffer.from('a plan'));
  await b.store.writeExtract(u, 'plan.txt', 'a plan');
  bind(b.registry, cloud, workspace);
  await rounds(b, a);
  expect(await a.sync.pull(u)).toMatchObject({ runs: [{ id: 'alone' }] });
  expect(await ids(a, u)).toEqual(['alone-asks', 'alone-answers']);
  expect(await a.store.readExtract(u, 'plan.txt')).toBe('a plan');
  expect(Buffer.from((await a.store.readFile(u, 'plan.txt'))!).toString()).toBe('a plan');

  // What is said while unbound is not shared as it happens, so the next binding has to find it and
  // bring it along, next to what a said meanwhile.
  b.registry.unbind();
  await talk(b, u, 'between');
  await talk(a, u, 'meanwhile');
  bind(b.registry, cloud, workspace);
  await rounds(b, a);
  expect((await ids(a, u)).toSorted()).toEqual(
    ['alone', 'between', 'meanwhile'].flatMap((name) => [`${name}-answers`, `${name}-asks`]),
  );
  expect((await a.store.readRuns(u)).map(({ id }) => id)).toContain('between');
});

test('a conversation of a newer version is read once this one can, and costs no round meanwhile', async () => {
  const [a, b] = [device(), device()];
  await talk(a, t, 'first');
  await rounds(a);
  cloud.habits.unreadable.add(t);
  await rounds(b);
  const asked = cloud.log.length;
  await b.sync.reconcile();
  // The one request is the question for news. The unreadable conversation is not fetched again in
  // each round.
  expect(cloud.log.slice(asked).map(({ path }) => path)).toEqual([expect.stringMatching(/threads\?since=/)]);
  expect(await b.store.threadIds()).toEqual([]);
  cloud.habits.unreadable.clear();
  b.close();
  // Opened on the same folder as a new start, because conversations left unread are tried again
  // only in the first round of a ThreadSync.
  const updated = openDevice(cloud, workspace, b.root);
  // Takes b's place in the list, so that the end closes the new device and not the one already
  // closed.
  open.splice(open.indexOf(b), 1, updated);
  await rounds(updated);
  expect(await ids(updated)).toHaveLength(2);
});
