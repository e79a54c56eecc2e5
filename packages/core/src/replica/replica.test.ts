import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { SYNC_EVERYTHING } from '@corvelane/protocol/model/cloud/cloud-sync';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { type CloudWorkspace, startCloud, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import { findAt } from '../../../../e2e/stand-ins/cloud/content.ts';
import { updateSettings } from '../workspace/settings.ts';
import { ReplicaEnded, RoundStopped } from './state.ts';
import { type Device, openDevice } from './test/device.ts';
import { expectToFollow } from './test/follows.ts';
import { cloudContents, otherDevice, type OtherDevice } from './test/other-device.ts';

let cloud: StandInCloud;
let workspace: CloudWorkspace;
let other: OtherDevice;
let device: Device;
const calls: (() => void)[] = [];
beforeAll(async () => void (cloud = await startCloud()));
afterAll(() => cloud.close());
beforeEach(async () => {
  workspace = await cloud.workspace({
    content: { 'Data/a.md': 'a\n', 'Data/c.txt': 'c\n', 'Data/F/b.md': 'b\n', 'Data/F/p.png': 'picture' },
  });
  other = otherDevice(cloud, workspace);
  device = await openDevice(cloud, workspace);
});
afterEach(async () => {
  // Emptied while it is read, so that nothing is called off again after the next test.
  for (const callOff of calls.splice(0)) callOff();
  await device.end();
});

/**
 * The device's folder stands for Data in the cloud: Data/c.txt there is c.txt here.
 */
const file = (path: string): string => device.engine.files.abs(path);
/**
 * Each copy as its reason, the version it was based on, the version that took its place, and its
 * text.
 */
const setAside = async () =>
  Promise.all(
    (await device.engine.recovery.list()).map(async ({ id, origin: { reason, baseVersion, headVersion } }) => [
      reason,
      baseVersion,
      headVersion,
      await device.engine.recovery.readText(id),
    ]),
  );
/**
 * Without the time, so that entries can be compared whole.
 */
const events = () => device.activity.map(({ event, path, detail }) => [event, path, detail]);

describe('files', () => {
  it('that were written here and in the cloud are both kept', async () => {
    await device.round();
    writeFileSync(file('c.txt'), 'mine\n');
    await other.write('Data/c.txt', 'theirs\n');
    await device.round();
    expect(readFileSync(file('c.txt'), 'utf8')).toBe('theirs\n');
    // The cloud's text takes the path. The one written here was based on version 1 and gave way to
    // version 2.
    expect(await setAside()).toEqual([['binary_conflict', 1, 2, 'mine\n']]);
  });

  it('that were here first are set aside, unless they are the same', async () => {
    writeFileSync(file('c.txt'), 'mine\n');
    await device.round();
    // No round had brought the file yet, so the copy has no base version, and the cloud is still
    // at its first.
    expect(await setAside()).toEqual([['already_in_workspace', undefined, 1, 'mine\n']]);
    // Counts the requests for file contents, to show below that equal contents are not fetched.
    const asked = () => cloud.log.filter(({ path }) => path.startsWith('/bucket')).length;
    const before = asked();
    writeFileSync(file('c.txt'), 'both\n');
    await other.write('Data/c.txt', 'both\n');
    await device.round();
    // Still the one copy from before, and not one more request to the bucket.
    expect([await setAside(), asked()]).toEqual([[expect.anything()], before]);
  });

  it('of others never go through a link that this device has under the name of their folder', async () => {
    await device.round();
    const elsewhere = join(device.engine.root, 'elsewhere');
    mkdirSync(elsewhere);
    symlinkSync(elsewhere, file('Photos'));
    // This link leads to nothing. A check that follows links would call the name free, though it
    // is taken.
    symlinkSync(join(elsewhere, 'unmounted'), file('Films'));
    await other.write('Data/Photos/new.txt', 'theirs');
    await other.write('Data/Films/new.txt', 'theirs');
    await device.round();
    // What came stands in real folders, and nothing was written where the first link leads.
    expect([readdirSync(elsewhere), readdirSync(file('Photos')), readdirSync(file('Films'))]).toEqual([
      [],
      ['new.txt'],
      ['new.txt'],
    ]);
    // The links gave way under new names and still lead where they did, even the one without a
    // target.
    expect([readlinkSync(file('Photos 2')), readlinkSync(file('Films 2'))]).toEqual([
      elsewhere,
      join(elsewhere, 'unmounted'),
    ]);
  });

  it('keep their rights, and are never half there', async () => {
    await device.round();
    chmodSync(file('c.txt'), 0o755);
    await other.write('Data/c.txt', 'theirs\n');
    // The answer does not match the checksum of the version, so it must not reach the path.
    calls.push(cloud.trouble('GET /bucket/*', { answer: 'something else' }));
    await device.round();
    expect(events().at(-1)).toEqual(['failed', 'c.txt', 'checksum_mismatch']);
    expect(readFileSync(file('c.txt'), 'utf8')).toBe('c\n');
    await other.write('Data/c.txt', 'theirs again\n');
    await device.round();
    expect([readFileSync(file('c.txt'), 'utf8'), statSync(file('c.txt')).mode & 0o777]).toEqual([
      'theirs again\n',
      0o755,
    ]);
  });

  it('that another program holds wait until it lets go', async () => {
    await device.round();
    await other.write('Data/c.txt', 'theirs\n');
    // Kept so that it can be put back. In between, every take fails as it does for a file that is
    // held open.
    const { fileTake } = device.engine;
    Object.assign(device.engine, { fileTake: () => Promise.reject(Object.assign(new Error(), { code: 'EBUSY' })) });
    await device.round();
    const [waiting] = device.registry.wanted();
    // The version that could not be put in place stays noted as wanted, so that it can be fetched
    // without a new round.
    expect([waiting?.wanted?.fileVersion, events().at(-1)]).toEqual([2, ['failed', 'c.txt', 'file_in_use']]);
    await expect(device.replica.retryWanted(waiting!.id)).rejects.toThrow('another application holds c.txt');
    Object.assign(device.engine, { fileTake });
    await device.replica.retryWanted(waiting!.id);
    await expectContents();
  });
});
/**
 * Stands below its first use, which works because tests run only after the whole module was read.
 */
const expectContents = async (): Promise<void> => expect(await device.contents()).toEqual(cloudContents(workspace));

describe('what this device keeps out', () => {
  const withoutFolder = { ...SYNC_EVERYTHING, excludedFolders: ['F'] };

  it('does not come, and comes when it is wanted again', async () => {
    await device.replica.select({ ...withoutFolder, images: false });
    await device.round();
    // Neither the folder F itself nor anything in it is here, not even the page.
    expect(Object.keys(await device.contents())).toEqual(['a.md', 'c.txt']);
    await device.replica.select({ ...SYNC_EVERYTHING, images: false });
    await device.round();
    // Images are still kept out, so F comes back without p.png.
    expect(Object.keys(await device.contents()).toSorted()).toEqual(['F', 'F/b.md', 'a.md', 'c.txt']);
    await device.replica.select(SYNC_EVERYTHING);
    await device.round();
    await expectToFollow(device, workspace);
  });

  it('takes in what the cloud moves there, and gives out what it moves away', async () => {
    await device.replica.select(withoutFolder);
    await device.round();
    await other.move('Data/a.md', 'Data/F');
    await other.write('Data/F/G/c.md', 'c\n');
    await device.round();
    // The page moved into F left this device, and the one written there never came.
    expect(await device.contents()).toEqual({ 'c.txt': 'c\n' });
    await other.move('Data/F/G', 'Data');
    await other.move('Data/F/a.md', 'Data');
    await device.round();
    // Null stands for a folder. G and its page arrive here for the first time, although they are
    // not new in the cloud.
    expect(await device.contents()).toEqual({ 'c.txt': 'c\n', 'a.md': 'a\n', G: null, 'G/c.md': 'c\n' });
  });
});

describe('a delete in the cloud', () => {
  it('takes nothing that exists here alone, whatever the settings say', async () => {
    await device.round();
    // The harshest setting, under which a delete would leave nothing in the trash.
    await updateSettings(device.root, { files: { deleteBehaviour: 'permanent' } });
    // Keeps the next edit of the page from being sent, so that it exists here alone when the cloud
    // deletes F.
    await device.replica.pause();
    await device.engine.pageWrite('F/b.md', 'b\nunsent\n', device.actor);
    writeFileSync(file('c.txt'), 'unsent\n');
    for (const path of ['Data/F', 'Data/c.txt', 'Data/a.md']) await other.delete(path);
    await device.round();
    await expectContents();
    const trashed = await device.engine.trash.list();
    // Only a.md is missing from the trash: it had nothing unsent, so the setting holds for it.
    expect(trashed.map(({ originalPath }) => originalPath).toSorted()).toEqual(['F/b.md', 'F/p.png', 'c.txt']);
    // No record is left of what was deleted, nor of what F held.
    expect(device.registry.resources().map(({ path }) => path)).toEqual(['', 'team:']);
  });

  it('shows in the trash, and can be undone from there', async () => {
    await device.round();
    // Written on this device alone. It has to come back with its folder at the end.
    writeFileSync(file('F/.env'), 'hidden');
    await other.delete('Data/F');
    await device.round();
    const listed = await device.engine.trashList();
    const folder = listed.find(({ originalPath }) => originalPath === 'F')!;
    expect(folder).toMatchObject({ kind: 'folder', deletedBy: cloud.jonas.name });
    await device.engine.trash.cloud()!.restore(folder.id as ResourceId);
    await device.round();
    await expectToFollow(device, workspace);
    expect(await device.engine.trashList()).toEqual([]);
    expect(readFileSync(file('F/.env'), 'utf8')).toBe('hidden');
  });
});

it('names that would lead elsewhere are refused, and the others still come', async () => {
  const [page, folder] = ['Data/a.md', 'Data/F'].map((path) => findAt(workspace.state, path)!);
  page!.name = '../../a.md';
  folder!.name = '..';
  await device.round();
  // b.md and p.png are missing too, since the folder that holds them was refused.
  expect(await device.contents()).toEqual({ 'c.txt': 'c\n' });
  expect(existsSync(`${device.root}/a.md`)).toBe(false);
  expect(events().filter(([event]) => event === 'refused')).toEqual([
    ['refused', '../../a.md', 'invalid_name'],
    ['refused', '..', 'invalid_name'],
  ]);
});

it('a round that is paused goes on where it was', async () => {
  // Not awaited: pausing waits for the turn that this round holds, and the round waits for this
  // answer. The request to stop is set at once, which is enough.
  calls.push(cloud.trouble('GET /api/workspaces/*/manifest', { wait: () => void device.replica.pause() }));
  await expect(device.round()).rejects.toThrow(RoundStopped);
  expect(await device.contents()).toEqual({});
  await device.round();
  await expectToFollow(device, workspace);
});

it('a folder that follows another workspace meanwhile is left alone by the round that was under way', async () => {
  await device.round();
  await other.delete('Data/a.md');
  let disposed: Promise<void> | undefined;
  calls.push(
    cloud.trouble('GET /api/workspaces/*/changes', {
      wait: () => {
        // The replica counts as ended before this call returns, so the unbinding below already
        // finds it so. Its promise settles only once the round has given up its turn, and is
        // therefore awaited after it.
        disposed = device.replica.dispose();
        device.registry.unbind();
      },
    }),
  );
  await expect(device.round()).rejects.toThrow(ReplicaEnded);
  await disposed;
  // a.md was deleted in the cloud, yet it stays: the round wrote neither to the folder nor to the
  // record afterwards.
  expect([Object.keys(await device.contents()), device.registry.resources()]).toEqual([
    expect.arrayContaining(['a.md']),
    [],
  ]);
});

it('a refused, cut or slow request costs nothing but the round', async () => {
  const routes = [
    'GET /api/workspaces/*/manifest',
    'POST /api/workspaces/*/documents',
    'GET /api/resources/*/versions/*',
    'GET /bucket/*',
  ];
  // One device goes through all four failures with no good round in between, so each round has to
  // cope with what the broken one before it left behind.
  for (const route of routes) {
    calls.push(cloud.trouble(route, { drop: 'after' }));
    await expect(device.round()).rejects.toThrow();
  }
  await device.round();
  await expectToFollow(device, workspace);
});
