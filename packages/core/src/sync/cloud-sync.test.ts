import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { EngineEvent } from '@corvelane/protocol';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type Account, startCloud, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { Engine } from '../engine/engine.ts';
import { CloudSync } from './cloud-sync.ts';
import type { SyncSession } from './state.ts';

/**
 * For what arrives by itself: rounds and signals run in the background, so such checks poll.
 */
const PATIENCE = { timeout: 20_000 };
let cloud: StandInCloud;
let root: string;
let engine: Engine;
let sync: CloudSync;
const events: EngineEvent[] = [];
/**
 * What takes back each trouble that a test made, run after the test because the cloud outlives it.
 */
const calls: (() => void)[] = [];

const sessionOf = ({ id, cookie }: Account): SyncSession => ({ api: cloud.address, userId: id, cookie });

/**
 * Also called in the middle of a test, as a restart: `root` stays, so what the folder recorded
 * about its workspace is found again. It waits until the folder is followed, not for a round.
 */
async function open(session: SyncSession | null = sessionOf(cloud.mara)): Promise<void> {
  const actor = { kind: 'user', id: cloud.mara.id, displayName: 'Mara' } as const;
  engine = await Engine.open(root, { userActor: actor, renderDebounceMs: 20, checkpointIdleMs: 20 });
  engine.events.on((event) => events.push(event));
  sync = new CloudSync({ engine, actor, session, syncTimeoutMs: 10_000 });
  await sync.started;
}
async function close(): Promise<void> {
  // The sync goes first, since its replica works on the engine.
  await sync.stop();
  await engine.shutdown();
}

beforeAll(async () => void (cloud = await startCloud()));
afterAll(() => cloud.close());
beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'cloud-sync-'));
  // Emptied in place, as the listener pushes into this same array.
  events.length = 0;
  await open();
});
afterEach(async () => {
  // `splice(0)` empties the list while handing it over, so nothing is called off a second time
  // after the next test.
  for (const callOff of calls.splice(0)) callOff();
  await close();
  rmSync(root, { recursive: true, force: true });
  vi.restoreAllMocks();
});

/**
 * On the disk and in the cloud paths begin with `Data/`; the engine's own paths leave that out.
 */
const file = (path: string): string => join(root, 'Data', path);
const trouble = (...args: Parameters<StandInCloud['trouble']>): void => void calls.push(cloud.trouble(...args));

test('a folder follows a workspace, and what changes on either side arrives by itself', async () => {
  const studio = await cloud.workspace({ content: { 'Data/Plan.md': 'ours\n' } });
  // Written past the engine and before there is a binding, so the sync has to find it without
  // having seen a write.
  writeFileSync(file('Mine.md'), 'mine\n');
  const status = await sync.connect(studio.id, 'Studio');
  expect(status).toMatchObject({ workspaceId: studio.id, workspaceName: 'Studio', failure: null, pending: 0 });
  expect(readFileSync(file('Plan.md'), 'utf8')).toBe('ours\n');
  await expect.poll(() => studio.contents().get('Data/Mine.md'), PATIENCE).toBe('mine\n');
  await expect(sync.connect(studio.id, 'Studio')).rejects.toMatchObject({ code: 'already_connected' });

  // Nobody calls `syncNow` from here on: both directions have to set off by themselves.
  await studio.write('Data/Later.md', 'theirs\n');
  await expect.poll(() => engine.files.exists('Later.md'), PATIENCE).toBe(true);
  await engine.pageWrite('Own.md', 'own\n', { kind: 'user', id: 'x' });
  await expect.poll(() => studio.contents().get('Data/Own.md'), PATIENCE).toBe('own\n');
});

test('a cloud that ends each stream of signals at once is not asked for one after the other', async () => {
  const studio = await cloud.workspace();
  const events = `GET /api/workspaces/${studio.id}/changes/events`;
  // Far more times than there are rounds, so that the trouble cannot run out halfway.
  trouble(events, { status: 200, times: 1000 });
  await sync.connect(studio.id, 'Studio');
  const rounds = 20;
  for (let at = 0; at < rounds; at++) await sync.syncNow();
  // One new stream for each round would make at least 20 requests; fewer than 10 are allowed.
  expect(cloud.asked(events).length).toBeLessThan(rounds / 2);
});

test('disconnecting while it syncs and connecting elsewhere deletes nothing', async () => {
  const [one, other] = await Promise.all([
    cloud.workspace({ name: 'One', content: { 'Data/One.md': 'one\n' } }),
    cloud.workspace({ name: 'Other', content: { 'Data/Other.md': 'other\n' } }),
  ]);
  for (let at = 0; at < 40; at++) writeFileSync(file(`${at}.txt`), `text ${at}`);
  // The executor below runs at once, so `release` is the real one before anybody calls it.
  let release = (): void => undefined;
  const held = new Promise<void>((resolve) => (release = resolve));
  // Ten uploads pass and the later ones hang. More than 12 requests thus mean that some are under
  // way when the folder is disconnected.
  trouble('POST /api/resources/*/versions', { wait: () => held, after: 10 });
  const connecting = sync.connect(one.id, 'One');
  await expect.poll(() => cloud.asked('POST /api/resources/*/versions').length, PATIENCE).toBeGreaterThan(12);
  // Not awaited before `release`, so that the held uploads are let go while the disconnecting is
  // under way.
  const disconnecting = sync.disconnect();
  release();
  expect(await disconnecting).toMatchObject({ workspaceId: null, pending: 0, failure: null });
  await connecting;

  expect(await sync.connect(other.id, 'Other')).toMatchObject({ workspaceName: 'Other', failure: null, attention: 0 });
  // The 40 own files, the page that came from One and the page of Other: 42 names, none lost and
  // none twice.
  const names = [...Array.from({ length: 40 }, (_, at) => `${at}.txt`), 'One.md', 'Other.md'];
  expect(readdirSync(join(root, 'Data')).toSorted()).toEqual(names.toSorted());
  const inCloud = () => [...other.contents().keys()].filter((path) => path.startsWith('Data/')).toSorted();
  await expect.poll(inCloud, PATIENCE).toEqual(names.map((name) => `Data/${name}`).toSorted());
  expect([...one.contents().keys()]).toContain('Data/One.md');
});

test('a cloud that never answers keeps nobody from disconnecting', async () => {
  const studio = await cloud.workspace({ content: { 'Data/Plan.md': 'ours\n' } });
  let asked = false;
  // The promise never settles; `asked` tells that the first round has got as far as this request.
  trouble('GET /api/workspaces/*/changes', { wait: () => ((asked = true), new Promise(() => undefined)) });
  const connecting = sync.connect(studio.id, 'Studio');
  await expect.poll(() => asked, PATIENCE).toBe(true);
  // This can settle only because ending what is followed aborts the client's signal, as the
  // request itself gets no answer.
  expect(await sync.disconnect()).toMatchObject({ workspaceId: null, failure: null });
  await connecting;
  expect(readdirSync(join(root, 'Data'))).toEqual(['Plan.md']);
});

test('a paused folder asks the cloud for nothing, also after a restart, and then catches up', async () => {
  const studio = await cloud.workspace();
  await sync.connect(studio.id, 'Studio');
  expect(await sync.pause()).toMatchObject({ paused: true, failure: null });
  await studio.write('Data/Later.md', 'later\n');
  await close();
  await open();
  // Counted after the reopening, so that only what `syncNow` asks for would show.
  const asked = cloud.log.length;
  expect(await sync.syncNow()).toMatchObject({ paused: true, failure: null });
  expect([cloud.log.length, await engine.files.exists('Later.md')]).toEqual([asked, false]);
  // `resume` waits for its first round, so the file can be looked for without polling.
  expect(await sync.resume()).toMatchObject({ paused: false, failure: null });
  expect(await engine.files.exists('Later.md')).toBe(true);
});

test('a session that the cloud refuses ends, and a newer one goes on', async () => {
  const studio = await cloud.workspace();
  await sync.connect(studio.id, 'Studio');
  trouble('GET /api/workspaces/*/changes', { status: 401 });
  expect(await sync.syncNow()).toMatchObject({ failure: 'signed_out' });
  await studio.write('Data/Later.md', 'later\n');
  // The refusal outlasts the round that met it.
  expect(await sync.syncNow()).toMatchObject({ failure: 'signed_out' });
  // Another cookie or user makes the sync follow anew. Handing in the same session again would
  // not.
  await sync.signIn(sessionOf(cloud.jonas));
  await expect.poll(() => engine.files.exists('Later.md'), PATIENCE).toBe(true);
  await expect.poll(() => sync.status().failure, PATIENCE).toBeNull();
});

test('whatever goes wrong with the cloud is told, and the next round tries again', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const studio = await cloud.workspace();
  await sync.connect(studio.id, 'Studio');
  // What the cloud does, the failure that the status then names, and whether the console hears of
  // it.
  const failures: [Parameters<StandInCloud['trouble']>[1], string, isLogged: boolean][] = [
    [{ drop: 'before' }, 'unreachable', false],
    [{ status: 500 }, 'server_error', true],
    [{ answer: { version: 99 } }, 'incompatible', true],
  ];
  for (const [what, failure, isLogged] of failures) {
    // Otherwise the calls of the row before would count for this one.
    log.mockClear();
    // Called off within the loop rather than after the test, because the second `syncNow` must
    // succeed. The high `times` outlasts repeated tries.
    const callOff = cloud.trouble('GET /api/workspaces/*/changes', { ...what, times: 1000 });
    expect(await sync.syncNow()).toMatchObject({ failure });
    callOff();
    expect(log.mock.calls.length > 0).toBe(isLogged);
    expect(await sync.syncNow()).toMatchObject({ failure: null });
  }
  // `unreachable` shows in the status only and makes no entry here. The set drops repeats and
  // keeps the order of the first occurrences.
  const told = sync.activity().flatMap(({ event, detail }) => (event === 'failed' ? [detail] : []));
  expect([...new Set(told)]).toEqual(['server_error', 'incompatible']);
});

test('a connection that breaks off once is no news, and a cloud that was away is soon found again', async () => {
  const studio = await cloud.workspace();
  await sync.connect(studio.id, 'Studio');
  trouble('GET /api/workspaces/*/changes', { drop: 'before' });
  expect(await sync.syncNow()).toMatchObject({ failure: null });

  const callOff = cloud.trouble('* /api/*', { drop: 'before', times: 1000 });
  expect(await sync.syncNow()).toMatchObject({ failure: 'unreachable' });
  callOff();
  // No round is asked for here: the sync has to notice by itself that the cloud is back.
  await expect.poll(() => sync.status().failure, PATIENCE).toBeNull();
});

test('what is written the moment that something else has gone goes at once, too', async () => {
  const studio = await cloud.workspace();
  await sync.connect(studio.id, 'Studio');
  for (const name of ['one.txt', 'two.txt', 'three.txt']) {
    await engine.fileWriteBinary(name, Buffer.from(name), { kind: 'user', id: cloud.mara.id });
    // Looks every millisecond, so that the next write falls right behind the arrival of the last.
    // `String` turns bytes into text, and a file not yet there into 'undefined', which matches no
    // name.
    await expect.poll(() => String(studio.contents().get(`Data/${name}`)), { ...PATIENCE, interval: 1 }).toBe(name);
  }
});

test('what needs the person is listed, and done as they say', async () => {
  // Both paths exist on either side with different text, which gives the two items that need the
  // person.
  const studio = await cloud.workspace({ content: { 'Data/Plan.md': 'theirs\n', 'Data/list.txt': 'theirs' } });
  writeFileSync(file('Plan.md'), 'mine\n');
  writeFileSync(file('list.txt'), 'mine');
  expect(await sync.connect(studio.id, 'Studio')).toMatchObject({ attention: 2 });
  const items = await sync.attention();
  const [page, list] = ['Plan.md', 'list.txt'].map((path) => items.find((item) => item.path === path)!);
  expect(page).toMatchObject({ kind: 'candidate', reason: 'already_in_workspace', content: 'text' });
  expect(await sync.candidateText(page!.id)).toBe('mine\n');

  // Turns a refusal into its code. A choice that went through would give a status instead and fail
  // the comparison.
  const refused = (id: string, choice: 'review' | 'keep_both', name?: string) =>
    sync.attend(id, choice, name).catch(({ code }: { code: string }) => code);
  expect(await refused('outbox:x', 'review')).toBe('unknown_item');
  expect(await refused('incoming:x', 'review')).toBe('unknown_item');
  expect(await refused(page!.id, 'review')).toBe('choice_not_offered');
  expect(await refused(page!.id, 'keep_both')).toBe('name_required');
  // A page cannot be kept under a name that ends in .txt, and Plan.md is taken by the workspace's
  // page.
  expect(await refused(page!.id, 'keep_both', 'Plan.txt')).toBe('invalid_name');
  expect(await refused(page!.id, 'keep_both', 'Plan.md')).toBe('name_unavailable');

  expect(await sync.attend(page!.id, 'keep_both', 'My plan.md')).toMatchObject({ attention: 1 });
  expect(readFileSync(file('My plan.md'), 'utf8')).toBe('mine\n');
  // For this file, trying again puts the folder's text in place of the cloud's, as the poll below
  // shows.
  expect(await sync.attend(list!.id, 'retry')).toMatchObject({ attention: 0 });
  await expect.poll(() => studio.contents().get('Data/list.txt')?.toString(), PATIENCE).toBe('mine');
  await expect.poll(() => studio.contents().get('Data/My plan.md'), PATIENCE).toBe('mine\n');
});

test('a long first round tells how far it is, can be paused, and goes on after a restart without sending twice', async () => {
  const count = 300;
  for (let at = 0; at < count; at++) writeFileSync(file(`${at}.txt`), `text ${at}`);
  const studio = await cloud.workspace();
  // The log still holds the uploads of earlier tests, so only what comes after this count is this
  // test's.
  const before = cloud.asked('POST /api/resources/*/versions').length;
  const sent = (): number => cloud.asked('POST /api/resources/*/versions').length - before;
  let release = (): void => undefined;
  const held = new Promise<void>((resolve) => (release = resolve));
  trouble('POST /api/resources/*/versions', { wait: () => held, after: 60 });
  const connecting = sync.connect(studio.id, 'Studio');
  await expect.poll(sent, PATIENCE).toBeGreaterThan(60);
  // Begun while uploads hang, so the pause meets a round in the middle of its work.
  const pausing = sync.pause();
  release();
  await pausing;
  expect(await connecting).toMatchObject({ paused: true, failure: null });
  // Had the pause come too late, all 300 would have gone and the restart would prove nothing.
  expect(sent()).toBeLessThan(count);
  const told = events.flatMap((event) => (event.type === 'cloud.status' ? [event.status.pending] : []));
  // At least four different numbers were told on the way, not just a beginning and an end.
  expect(new Set(told).size).toBeGreaterThan(3);
  await close();
  await open();
  expect(await sync.resume()).toMatchObject({ pending: 0, failure: null });
  // Exactly 300 over both runs: a single file sent again after the restart would make it 301.
  expect(sent()).toBe(count);
  expect([...studio.contents().keys()].filter((path) => path.endsWith('.txt'))).toHaveLength(count);
});
