import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ReplicaRegistry } from '@corvelane/core/replica/registry/registry';
import type { Occurrence } from '@corvelane/protocol';
import { ThreadMeta } from '@corvelane/protocol/model/threads/threads';
import { CloudScope } from '@corvelane/storage/cloud/scope';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startCloud, type CloudWorkspace, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { CloudOccurrences } from './cloud-occurrences.ts';
import { OccurrenceSync, shownOnServer } from './occurrence-sync.ts';
import { FileOccurrenceStore } from './store.ts';

const HOUR = 3_600_000;
const ago = (hours: number): string => new Date(Date.now() - hours * HOUR).toISOString();
/**
 * A start 0.01 hours, or 36 seconds, before the end keeps the order by start the same as the order
 * by end. All share one task, so they compete for the same places in its history.
 */
const ended = (id: string, hours: number): Occurrence => ({
  id: `occ_${id}`,
  taskId: 'tsk_a',
  trigger: 'cron',
  status: 'done',
  startedAt: ago(hours + 0.01),
  endedAt: ago(hours),
  steps: [],
});

test('the server shows the newest of each task, what is still going, and what ended within a day', () => {
  // These ended 30 to 179 hours ago, all outside the day's window, so only their place in the list
  // can keep them.
  const old = Array.from({ length: 150 }, (_, n) => ended(`old${n}`, 30 + n));
  // What is still going has no end time. It comes 151st in its task, so its status alone keeps it:
  // 100 by count and this one make 101.
  const { endedAt: _endedAt, ...live } = { ...ended('live', 500), status: 'waiting' as const };
  // These ended 0 to 11.9 hours ago, so all 120 are within the day. They also use up the task's
  // places by count, and none of the old ones gets in.
  const fresh = Array.from({ length: 120 }, (_, n) => ended(`new${n}`, n / 10));
  expect(shownOnServer([...old, live], Date.now()).size).toBe(101);
  expect(shownOnServer([...fresh, ...old], Date.now()).size).toBe(120);
  // The one of 25 hours ago is past the window but second of its task, so the count keeps it.
  expect(shownOnServer([ended('a', 23), ended('b', 25)], Date.now()).size).toBe(2);
});

let cloud: StandInCloud;
let workspace: CloudWorkspace;
/**
 * Collected by device() so that afterAll can close the registries before the cloud.
 */
const open: ReplicaRegistry[] = [];
beforeAll(async () => void (cloud = await startCloud()));
// A new workspace starts with nothing shown, so the sizes expected below do not depend on the
// tests before.
beforeEach(async () => void (workspace = await cloud.workspace()));
afterAll(async () => {
  for (const registry of open) registry.close();
  await cloud.close();
});

/** A folder that follows the workspace, in the name of whoever is signed in. */
function device(deviceName: string, root = mkdtempSync(join(tmpdir(), 'occurrences-'))) {
  const registry = ReplicaRegistry.open(root);
  open.push(registry);
  const { mara, jonas, address: api } = cloud;
  // A folder opened for the second time has its binding already and is not bound again.
  if (!registry.binding()) {
    registry.bind({ workspaceId: workspace.id, userId: mara.id, name: 'Studio', relayUrl: '', maxFileBytes: null });
  }
  // Object.assign below returns this same object, so a test that sets person changes what session
  // and userId answer from then on. Null means signed out.
  const made = { person: mara as typeof mara | null };
  const scope = new CloudScope({
    session: () => made.person && { api, cookie: made.person.cookie },
    workspaceId: () => registry.binding()?.workspaceId ?? null,
  });
  const occurrences = new FileOccurrenceStore(root);
  const sync = new OccurrenceSync({
    registry,
    binding: () => registry.binding(),
    occurrences,
    // The run ids serve as thread ids here, which lets a test tie an occurrence to a conversation
    // through its steps.
    threadsOf: async ({ steps }) => steps.flatMap(({ runIds }) => runIds),
    request: (path, call, schema) => scope.request(path, call, schema),
    userId: () => made.person?.id ?? null,
    deviceName: () => deviceName,
  });
  const elsewhere = new CloudOccurrences(scope, () => registry.binding()?.replicaId ?? null);
  return Object.assign(made, { root, registry, occurrences, sync, elsewhere, jonas });
}
const puts = (): number => cloud.asked('PUT /api/workspaces/*/device-occurrences/*').length;
/**
 * The cloud is shared by all tests, so only the difference between two counts says what this work
 * sent.
 */
const sentSince = async (work: () => Promise<unknown>): Promise<number> => {
  const before = puts();
  await work();
  return puts() - before;
};

test('other devices see what this one does, each change once, and nothing after the folder has left', async () => {
  const desk = device('Desk');
  const lap = device('Lap');
  await desk.occurrences.write(ended('a', 1));
  await desk.occurrences.write(ended('b', 2));
  expect(await sentSince(desk.sync.send)).toBe(2);
  expect(await sentSince(desk.sync.send)).toBe(0);
  // The new store reads its records from the files, so their digests are computed again and must
  // equal those that the registry kept.
  const again = device('Desk', desk.root);
  expect(await sentSince(again.sync.send)).toBe(0);

  expect((await lap.elsewhere.refresh()).map(({ id }) => id).toSorted()).toEqual(['occ_a', 'occ_b']);
  expect([lap.elsewhere.deviceOf('occ_a'), lap.elsewhere.has('occ_a')]).toEqual(['Desk', false]);
  expect(await desk.elsewhere.refresh()).toEqual([]);
  expect(await lap.elsewhere.history('tsk_a')).toHaveLength(2);

  // The removal waits for the person who sent them.
  const binding = desk.registry.binding()!;
  // The copy is queued before unbind, while the binding still tells the workspace, the replica and
  // the user.
  desk.sync.leaving(binding);
  desk.registry.unbind();
  desk.person = desk.jonas;
  // Jonas is signed in but the queued copy is Mara's, so it is passed over and both occurrences
  // stay.
  await desk.sync.takeBackOwed();
  expect(workspace.state.elsewhere.size).toBe(2);
  desk.person = cloud.mara;
  await desk.sync.takeBackOwed();
  expect([workspace.state.elsewhere.size, desk.registry.occurrenceTakeBacks()]).toEqual([0, []]);

  lap.person = null;
  expect([await lap.elsewhere.refresh(), lap.elsewhere.onDevices('tsk_a')]).toEqual([[], []]);
});

test('a refusal for good is not repeated, and trouble on the way only delays', async () => {
  const { occurrences, sync, registry } = device('Desk');
  await occurrences.write(ended('a', 1));
  const route = 'PUT /api/workspaces/*/device-occurrences/*';
  // A 503 is not a refusal for good: the round ends without a digest being noted, so the next send
  // offers the occurrence again.
  cloud.trouble(route, { status: 503 });
  expect(await sentSince(sync.send)).toBe(1);
  // This refusal counts as final. The digest is noted as if it had been taken, and the third send
  // has nothing to do.
  cloud.trouble(route, { code: 'not_found' });
  expect(await sentSince(sync.send)).toBe(1);
  expect(await sentSince(sync.send)).toBe(0);

  // Its conversation goes first.
  const threadId = 'thr_waits';
  const meta = ThreadMeta.parse({ id: threadId, agentId: 'agt_a', createdAt: ago(1), updatedAt: ago(1) });
  // A write still queued for the thread holds back each occurrence that is worked on in it.
  registry.enqueueThreadWrite({ kind: 'meta', threadId, meta });
  await occurrences.write({ ...ended('b', 1), steps: [{ state: 'done', runIds: [threadId] }] });
  // True says that something waits for its conversation. Nothing was put, and the refused one
  // never arrived, hence twice zero.
  expect([await sentSince(async () => expect(await sync.send()).toBe(true)), workspace.state.elsewhere.size]).toEqual([
    0, 0,
  ]);
  // With the queue for the thread empty the occurrence goes, and send answers false as nothing
  // waits any more.
  registry.dropThreadWrites(threadId);
  expect(await sync.send()).toBe(false);
  expect(workspace.state.elsewhere.size).toBe(1);
});
