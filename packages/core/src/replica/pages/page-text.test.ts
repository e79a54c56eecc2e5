import { writeFileSync } from 'node:fs';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { type CloudWorkspace, startCloud, type StandInCloud } from '../../../../../e2e/stand-ins/cloud/cloud.ts';
import { findAt } from '../../../../../e2e/stand-ins/cloud/content.ts';
import { type Device, openDevice } from '../test/device.ts';
import { otherDevice, type OtherDevice } from '../test/other-device.ts';

let cloud: StandInCloud;
let workspace: CloudWorkspace;
let other: OtherDevice;
let devices: Device[];
beforeAll(async () => void (cloud = await startCloud()));
afterAll(() => cloud.close());
beforeEach(async () => {
  workspace = await cloud.workspace({ content: { 'Data/Plan.md': 'one\n', 'Data/Other.md': 'other\n' } });
  other = otherDevice(cloud, workspace);
  devices = [];
});
afterEach(async () => {
  for (const device of devices) await device.end();
});

/**
 * Reads `workspace` when called, so a test that replaces the workspace must do so first. The first
 * round is over on return, so the device already has the cloud's pages.
 */
async function follow(person = cloud.mara): Promise<Device> {
  const device = await openDevice(cloud, workspace, { person });
  devices.push(device);
  await device.round();
  return device;
}
const patient = { timeout: 20_000 };
/**
 * The cloud's paths carry `Data/`, the device's do not: `Data/Plan.md` there is `Plan.md` here.
 */
const inCloud = (path = 'Data/Plan.md') => workspace.contents().get(path);
const textOf = async (device: Device, path = 'Plan.md') => (await device.contents())[path];
/** Two edits of one place may come to stand in either order. */
const lines = (text: unknown) => String(text).split('\n').toSorted();
/**
 * An empty list means that no page still owes the cloud a text or waits for one.
 */
const waits = ({ registry }: Device) => registry.waitingTexts().map(({ path, textWaiting }) => [path, textWaiting]);
const setAside = async ({ engine }: Device) =>
  Promise.all(
    (await engine.recovery.list()).map(async ({ id, origin }) => [origin.reason, await engine.recovery.readText(id)]),
  );

it('two people type in one page, and a third who has it closed gets it too', async () => {
  // The third device never opens the page, so it gets the text through its round and not through a
  // live document.
  const [mara, jonas, closed] = [await follow(), await follow(cloud.jonas), await follow()];
  const [hers, his] = await Promise.all(
    [mara, jonas].map(async ({ engine }) => (await engine.docOpen('Plan.md')).document.shadow),
  );
  hers!.setText('one\nMara\n', 'local-editor');
  his!.setText('Jonas\none\n', 'local-editor');
  // The edits lie on either side of `one`, so the merged order is certain and the texts can be
  // compared exactly.
  await vi.waitFor(() => expect([hers!.text(), his!.text()]).toEqual(Array(2).fill('Jonas\none\nMara\n')), patient);
  await vi.waitFor(
    async () =>
      expect([await textOf(mara), await textOf(jonas), inCloud()]).toEqual(Array(3).fill('Jonas\none\nMara\n')),
    patient,
  );
  await closed.round();
  expect(await textOf(closed)).toBe('Jonas\none\nMara\n');
  for (const device of [mara, jonas]) {
    await device.round();
    await vi.waitFor(() => expect(waits(device)).toEqual([]), patient);
  }
});

it('what changed here and there at once is in both', async () => {
  const device = await follow();
  // The device has not heard of this when it writes its own line, so both changes start from `one`
  // and have to merge.
  await other.write('Data/Plan.md', 'one\ntheirs\n');
  await device.engine.pageWrite('Plan.md', 'mine\none\n', device.actor);
  const both = lines('mine\none\ntheirs\n');
  await vi.waitFor(() => expect(lines(inCloud())).toEqual(both), patient);
  await device.round();
  await vi.waitFor(async () => expect(await textOf(device)).toBe(inCloud()), patient);
  expect([waits(device), await setAside(device)]).toEqual([[], []]);
});

it('what was typed without the cloud arrives, also when nobody closed the page', async () => {
  const device = await follow();
  await device.replica.pause();
  const { document } = await device.engine.docOpen('Plan.md');
  document.shadow.setText('one\noffline\n', 'local-editor');
  await vi.waitFor(async () => expect(await textOf(device)).toBe('one\noffline\n'), patient);
  // The restart must find both the text in the file and the note that it is to be sent, so both
  // are awaited before it.
  await vi.waitFor(() => expect(waits(device)).toEqual([['Plan.md', 'send']]), patient);
  await other.write('Data/Plan.md', 'theirs\none\n');
  // The document is still open here. After the restart the page has to be sent from what was
  // saved, and meets a change made in the cloud meanwhile.
  await device.restart();
  await device.round();
  await vi.waitFor(() => expect(lines(inCloud())).toEqual(lines('theirs\none\noffline\n')), patient);
  await vi.waitFor(async () => expect(await textOf(device)).toBe(inCloud()), patient);
});

it('a page that was here first is compared with the cloud’s, not merged', async () => {
  const device = await openDevice(cloud, workspace);
  // Not opened with `follow()`, because the files must lie in the folder before the first round.
  // It is therefore listed by hand, so that it is ended too.
  devices.push(device);
  for (const [path, text] of [
    ['Plan.md', 'my own plan\n'],
    ['Other.md', 'other\n'],
  ] as const) {
    writeFileSync(device.engine.files.abs(path), text);
  }
  await device.round();
  expect(await device.contents()).toEqual({ 'Plan.md': 'one\n', 'Other.md': 'other\n' });
  // Only the page that differed is set aside. `Other.md` read the same on both sides, so the
  // cloud's document replaced this device's and nothing was lost.
  expect([waits(device), await setAside(device)]).toEqual([[], [['already_in_workspace', 'my own plan\n']]]);
  // Shows that the page now shares the cloud's document: two unrelated ones merged would hold
  // `other` twice.
  await device.engine.pageWrite('Other.md', 'other\nmore\n', device.actor);
  await vi.waitFor(() => expect(inCloud('Data/Other.md')).toBe('other\nmore\n'), patient);
});

it('a person who may only read gets their own text back, and sees the cloud’s', async () => {
  // Replaces the workspace of `beforeEach`. `other` still writes to the earlier one, so it is of
  // no use in this test.
  workspace = await cloud.workspace({ content: { 'Data/Plan.md': 'one\n' }, roles: { jonas: 'viewer' } });
  const device = await follow(cloud.jonas);
  expect(await device.replica.mayOnlyRead('')).toBe(true);
  await device.engine.pageWrite('Plan.md', 'one\nmine\n', device.actor);
  await vi.waitFor(async () => expect(await textOf(device)).toBe('one\n'), patient);
  // No wait is needed for the recovered text: it is stored before the cloud's text is written over
  // the file.
  expect([inCloud(), await setAside(device)]).toEqual(['one\n', [['read_only', 'one\nmine\n']]]);
  expect(await (await follow()).replica.mayOnlyRead('Plan.md')).toBe(false);
});

it('a page whose document began anew is taken from there', async () => {
  const device = await follow();
  // The epoch is part of the name of the live document, so the device has to join under the new
  // one before its text can arrive.
  workspace.beginAnew('Data/Plan.md');
  await other.write('Data/Plan.md', 'anew\n');
  await device.round();
  expect(await textOf(device)).toBe('anew\n');
  await device.engine.pageWrite('Plan.md', 'anew\nmine\n', device.actor);
  await vi.waitFor(() => expect(inCloud()).toBe('anew\nmine\n'), patient);
  // Still the second document after the device's own write, which therefore went into it and did
  // not begin another.
  expect(findAt(workspace.state, 'Data/Plan.md')?.contentEpoch).toBe(2);
});

it('a page too large for anybody to open stays here until it is smaller', async () => {
  const device = await follow();
  // One byte for each character, so the file has 20,000,001 bytes, which is what the size check
  // reads.
  const huge = 'x'.repeat(20_000_001);
  // `Log.md` is new to the cloud and `Plan.md` is known there, so the limit is tried on a first
  // upload and on a change.
  for (const path of ['Log.md', 'Plan.md']) writeFileSync(device.engine.files.abs(path), huge);
  await device.restart();
  await device.round();
  const told = device.registry.unsynced().map(({ path, reason }) => [path, reason]);
  expect(told).toEqual([
    ['Log.md', 'too_large'],
    ['Plan.md', 'too_large'],
  ]);
  // The cloud keeps its old text, and a page held back for its size does not count as pending.
  expect([inCloud('Data/Log.md'), inCloud(), device.registry.pendingCount()]).toEqual([undefined, 'one\n', 0]);

  for (const path of ['Log.md', 'Plan.md']) writeFileSync(device.engine.files.abs(path), 'short\n');
  await device.restart();
  await device.round();
  expect([inCloud('Data/Log.md'), inCloud(), device.registry.unsynced()]).toEqual(['short\n', 'short\n', []]);
});

it('a page that cannot be written keeps no other from the cloud', async () => {
  const device = await follow();
  await device.replica.pause();
  for (const path of ['Other.md', 'Plan.md']) await device.engine.pageWrite(path, 'mine\n', device.actor);
  const { takeCloudDocument } = device.engine;
  // Fails for one page at the step that takes over the cloud's document, after the merged text has
  // gone to the relay.
  const unlessOther: typeof takeCloudDocument = (path, state) =>
    path === 'Other.md' ? Promise.reject(new Error('The disk is full.')) : takeCloudDocument(path, state);
  Object.assign(device.engine, { takeCloudDocument: unlessOther });
  await expect(device.round()).rejects.toThrow('The disk is full.');
  // `Plan.md` is settled although the round failed. `Other.md` is still to be sent, since the note
  // is cleared only once the device has taken the document.
  expect(waits(device)).toEqual([['Other.md', 'send']]);
  Object.assign(device.engine, { takeCloudDocument });
  await device.round();
  expect(waits(device)).toEqual([]);
});
