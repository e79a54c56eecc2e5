import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ReplicaRegistry } from '@corvelane/core/replica/registry/registry';
import { CloudScope } from '@corvelane/storage/cloud/scope';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startCloud, type CloudWorkspace, type StandInCloud } from '../../../../../e2e/stand-ins/cloud/cloud.ts';
import { wallClock } from '../../clock.ts';
import { CheckRound, type Subject } from '../held-switches.ts';
import { SharedSwitches } from '../shared-switches.ts';
import { FileSwitchedOn } from '../switched-on.ts';
import { holdServer } from './hold-server.ts';

let cloud: StandInCloud;
let workspace: CloudWorkspace;
/**
 * Collected over all tests and closed only at the end, so a registry from before `again` stays
 * open beside the new one.
 */
const open: ReplicaRegistry[] = [];

beforeAll(async () => void (cloud = await startCloud()));
// With a new workspace for each test, the shared task id starts without a record.
beforeEach(async () => void (workspace = await cloud.workspace()));
afterAll(async () => {
  for (const registry of open) registry.close();
  await cloud.close();
});

interface Device {
  readonly name: string;
  readonly switches: SharedSwitches;
  readonly file: FileSwitchedOn;
  readonly registry: ReplicaRegistry;
  /** What this device was told: what it took over, and which of its switches came too late or were refused. */
  readonly told: string[];
  /**
   * Looked up at each request for the server: once false, `server` gives null and the device is
   * treated as signed out.
   */
  isSignedIn: boolean;
  /** Starts anew on the same files. */
  again(): Promise<Device>;
}

/**
 * Without a `root` the device gets an empty folder; `again` passes the old one, so the switches
 * and records stored there are found again.
 */
async function device(
  name: string,
  { person = cloud.mara, root = mkdtempSync(join(tmpdir(), 'holds-')) } = {},
): Promise<Device> {
  const registry = ReplicaRegistry.open(root);
  open.push(registry);
  // A folder that is opened again keeps the binding it has, and with it the replica by which the
  // server's record knows this device.
  if (!registry.binding()) {
    registry.bind({ workspaceId: workspace.id, userId: person.id, name: 'Studio', relayUrl: '', maxFileBytes: null });
  }
  const file = await FileSwitchedOn.open(root);
  const scope = new CloudScope({
    session: () => ({ api: cloud.address, cookie: person.cookie }),
    workspaceId: () => workspace.id,
  });
  const told: string[] = [];
  const made: Device = {
    name,
    file,
    registry,
    told,
    isSignedIn: true,
    // Only the files carry over: the new device starts signed in and with an empty `told`.
    again: () => device(name, { person, root }),
    switches: new SharedSwitches({
      file,
      binding: () => registry.binding(),
      server: () => (made.isSignedIn ? holdServer(scope) : null),
      deviceName: () => name,
      stored: { read: () => registry.lastHolds(), write: (holds) => registry.holdsRead(holds) },
      tookOver: async ({ id }) => void told.push(`took over ${id}`),
    }),
  };
  made.switches.overtaken.on(({ id }) => void told.push(`${id} came too late`));
  made.switches.refused.on(({ code }) => void told.push(code));
  return made;
}

const task: Subject = { kind: 'task', id: 'tsk_water' };
/**
 * Tells three cases apart: undefined where the cloud has no record, null where a record names no
 * holder, and otherwise the holder's device name.
 */
const holder = (id = task.id): string | null | undefined =>
  workspace.state.holds.get(id) && (workspace.state.holds.get(id)?.holder?.deviceName ?? null);
/**
 * Each call is a round of its own and therefore asks the server afresh instead of sharing an
 * earlier answer.
 */
const mayFire = ({ switches }: Device): Promise<boolean> => switches.mayFire(task, new CheckRound(wallClock));
/**
 * One after another, because order counts: a device named later already reads what the earlier
 * ones changed.
 */
const settled = async (...devices: Device[]): Promise<void> => {
  for (const { switches } of devices) await switches.reconcile();
};

test('work runs on the device that made it, until another takes it over', async () => {
  const [desk, lap] = [await device('Desk'), await device('Lap', { person: cloud.jonas })];
  await desk.switches.setTask(task.id, true);
  // `setTask` does not wait for the server, so the record has to be polled for.
  await vi.waitFor(() => expect(holder()).toBe('Desk'), 20_000);
  await settled(lap);
  expect(lap.switches.runsWhere(task.id, 'task')).toEqual({
    kind: 'other_device',
    deviceName: 'Desk',
    personName: 'Mara Lind',
  });
  expect([await mayFire(desk), await mayFire(lap)]).toEqual([true, false]);
  // To switch it on is to say that it should run, and it does.
  expect(await lap.switches.switchOn(task)).toEqual({});
  expect(holder()).toBe('Desk');

  expect(await lap.switches.takeOver(task)).toEqual({});
  expect(lap.told).toEqual(['took over tsk_water']);
  // The other device finds out when its time comes, if not before.
  expect([await mayFire(desk), await mayFire(lap)]).toEqual([false, true]);
  // Asking whether it may fire was enough: Desk read Lap's record, could not claim it, and
  // switched itself off.
  expect(desk.switches.taskOn(task.id)).toBe(false);

  // Off is off for everybody.
  expect(await desk.switches.switchOff(task)).toEqual({});
  await settled(lap);
  // Null and not undefined: switching off empties the record but leaves it in place.
  expect([holder(), lap.switches.runsWhere(task.id, 'task')]).toEqual([null, { kind: 'nowhere' }]);
  expect(lap.told).toHaveLength(1);
  await lap.switches.switchOn(task);
  expect([holder(), await mayFire(lap)]).toEqual(['Lap', true]);
  await lap.switches.setTask(task.id, false, 'past its end date');
  await vi.waitFor(() => expect(holder()).toBeNull(), 20_000);
  expect(lap.switches.offReason(task.id)).toBe('past its end date');
});

test('without the server a device goes on with its own work, but does not begin with that of another', async () => {
  const [desk, lap] = [await device('Desk'), await device('Lap')];
  await desk.switches.switchOn(task);
  await settled(lap);
  // One rule stops the list, the other the changes, so a device can neither ask who holds the task
  // nor claim it.
  const cut = cloud.trouble('* /api/workspaces/*/holds', { drop: 'before', times: 1000 });
  const cutSets = cloud.trouble('PUT /api/workspaces/*/holds/*', { drop: 'before', times: 1000 });
  expect(await mayFire(desk)).toBe(true);
  // The last known holder is Desk, so a mere switch-on leaves the work there and still counts as a
  // success.
  expect(await lap.switches.switchOn(task)).toEqual({});
  expect(lap.switches.taskOn(task.id)).toBe(false);
  expect(await lap.switches.takeOver(task)).toEqual({});
  expect(lap.switches.runsWhere(task.id, 'task')).toEqual({ kind: 'this_device', takenFrom: 'Desk' });
  // On but awaited: Desk may still be running the task, so Lap has to hold back until its claim
  // has reached the server.
  expect([lap.switches.isAwaited(task), await mayFire(lap)]).toEqual([true, false]);
  // That it waits outlives the application.
  const lapAgain = await lap.again();
  expect([lapAgain.switches.isAwaited(task), await mayFire(lapAgain)]).toEqual([true, false]);
  cut();
  cutSets();
  // Lap goes first so that its claim is on record when Desk reads; Desk then steps back.
  await settled(lapAgain, desk);
  expect([holder(), lapAgain.told, await mayFire(lapAgain)]).toEqual(['Lap', ['took over tsk_water'], true]);
  // Desk hears nothing because it had no unsent switch that could come too late.
  expect([desk.switches.taskOn(task.id), desk.told]).toEqual([false, []]);
});

test('what was switched without the server yields to what others did since', async () => {
  const [desk, lap] = [await device('Desk'), await device('Lap')];
  await desk.switches.switchOn(task);
  await settled(lap);
  lap.isSignedIn = false;
  await lap.switches.switchOff(task);
  expect(lap.switches.runsWhere(task.id, 'task')).toMatchObject({ kind: 'other_device', offUnsent: true });
  expect([holder(), lap.switches.hasUnsent]).toEqual(['Desk', true]);
  lap.isSignedIn = true;
  // Nobody changed the record since Lap's switch-off, so Lap may still empty it, and Desk follows.
  await settled(lap, desk);
  expect([holder(), desk.switches.taskOn(task.id), lap.switches.hasUnsent]).toEqual([null, false, false]);

  lap.isSignedIn = false;
  await lap.switches.switchOn(task);
  // The record Lap last read has no holder, so there is no other device to wait for and it may
  // fire without the server.
  expect(await mayFire(lap)).toBe(true);
  await desk.switches.switchOn(task);
  lap.isSignedIn = true;
  // Lap's mark was made over the empty record. Desk's claim has changed that since, so the mark no
  // longer fits and Lap gives way.
  expect(await mayFire(lap)).toBe(false);
  expect([holder(), lap.told]).toEqual(['Desk', ['tsk_water came too late']]);
});

test('two devices that switch at once, and answers that never arrive, leave one device that runs it', async () => {
  const [desk, lap] = [await device('Desk'), await device('Lap')];
  await desk.switches.switchOn(task);
  await settled(lap);
  await desk.switches.switchOff(task);
  await settled(lap, desk);
  // Both go by the same empty record, so the slower change finds a holder it did not expect.
  const outcomes = await Promise.all([desk.switches.switchOn(task), lap.switches.switchOn(task)]);
  expect(outcomes).toContainEqual({});
  await settled(desk, lap);
  expect([desk, lap].filter(({ switches }) => switches.taskOn(task.id)).map(({ name }) => name)).toEqual([holder()]);

  const other = holder() === 'Desk' ? lap : desk;
  // Here the change arrives and only the answer is lost, so the device has to find out from the
  // record that it is the holder.
  cloud.trouble('PUT /api/workspaces/*/holds/*', { drop: 'after' });
  await other.switches.takeOver(task);
  await settled(desk, lap);
  expect([holder(), await mayFire(other), await mayFire(other === lap ? desk : lap)]).toEqual([
    other.name,
    true,
    false,
  ]);
});

test('a refusal is told to whoever asked, or else to the windows', async () => {
  const desk = await device('Desk');
  // Two refusals: one for the take-over, which throws, and one for `setTask`, which nobody awaits
  // and which therefore comes through `refused`.
  cloud.trouble('PUT /api/workspaces/*/holds/*', { code: 'permission_denied', times: 2 });
  await expect(desk.switches.takeOver(task)).rejects.toMatchObject({ code: 'permission_denied' });
  await desk.switches.setTask(task.id, true);
  await vi.waitFor(() => expect(desk.told).toEqual(['permission_denied']), 20_000);
  expect(desk.switches.taskOn(task.id)).toBe(false);
});

test('a folder that leaves its workspace keeps its switches and frees its work for others', async () => {
  const desk = await device('Desk');
  await desk.switches.switchOn(task);
  desk.isSignedIn = false;
  await desk.switches.setRoutine('agt_scout', true);
  desk.isSignedIn = true;
  // The binding is handed over before `unbind`, as the registry has none to give afterwards and
  // the hold is released by its ids.
  desk.switches.leave(desk.registry.binding()!);
  desk.registry.unbind();
  await vi.waitFor(() => expect(holder()).toBeNull(), 20_000);
  expect([await mayFire(desk), desk.switches.runsWhere(task.id, 'task')]).toEqual([true, undefined]);
  // The routine was switched on without the server. With the workspace gone nobody is left to
  // tell, so it must not go on counting as unsent.
  await vi.waitFor(() => expect(desk.switches.hasUnsent).toBe(false), 20_000);
});
