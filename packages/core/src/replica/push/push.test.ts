/*
 * Follows local changes up to a simulated cloud, including the ways this can go wrong. A device
 * makes a change through the engine or straight on the disk, one or more rounds run, and both
 * sides are compared. In between, cloud.trouble holds up, drops or refuses a chosen request, so
 * that interrupted uploads, lost answers, conflicts and refusals happen at a known point. The
 * cloud is shared by all the tests, while workspace and device are new for each. Devices that do
 * not watch their folder are told of changes by noticeFiles or find them after a restart.
 */
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Actor } from '@corvelane/protocol';
import { UPLOAD_PART_BYTES } from '@corvelane/protocol/model/cloud/cloud-blobs';
import type { CloudActivityEntry } from '@corvelane/protocol/model/cloud/cloud-sync';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { type CloudWorkspace, startCloud, type StandInCloud } from '../../../../../e2e/stand-ins/cloud/cloud.ts';
import type { Engine } from '../../engine/engine.ts';
import { noticeFiles } from '../folder/following.ts';
import { RoundStopped } from '../state.ts';
import { sampleContent } from '../test/cloud-changes.ts';
import { type Device, openDevice } from '../test/device.ts';
import { expectToFollow } from '../test/follows.ts';

let cloud: StandInCloud;
let workspace: CloudWorkspace;
let device: Device;
beforeAll(async () => void (cloud = await startCloud()));
afterAll(() => cloud.close());
beforeEach(async () => {
  workspace = await cloud.workspace({ content: sampleContent });
});
afterEach(() => device.end());

/** Deleted ones too: a rename makes no new one. */
const howMany = (): number => workspace.state.resources.size;

/**
 * The steps of an entry are all done before the next round, so they go up together and have to
 * keep their order.
 */
const inTheApplication = {
  'new pages, files and folders': async (engine, actor) => {
    await engine.pageWrite('Notes/Week/Monday.md', 'Monday\n', actor);
    await engine.fileWriteBinary('Notes/plan.txt', Buffer.from('plan'), actor);
    await engine.folderCreate('Empty', actor);
  },
  'other names and places': async (engine, actor) => {
    await engine.pageRename('a.md', 'z.md', actor);
    await engine.folderRename('F', 'H/F', actor);
    // Needs the folder rename before it, and changes the name and the parent of the file in one
    // call.
    await engine.fileRename('c.txt', 'H/F/d.txt', actor);
  },
  'swapped names': async (engine, actor) => {
    // The detour by x.md frees a.md for the other page. Sent without it, either rename would meet
    // a name still in use.
    await engine.pageRename('a.md', 'x.md', actor);
    await engine.pageRename('b.md', 'a.md', actor);
    await engine.pageRename('x.md', 'b.md', actor);
  },
  deletes: async (engine, actor) => {
    await engine.fileDelete('c.txt', actor);
    await engine.folderDelete('F', actor);
  },
  'one in the place of another': async (engine, actor) => {
    await engine.pageDelete('a.md', actor);
    await engine.pageRename('b.md', 'a.md', actor);
    // This b.md is a new page, while the former one lives on as a.md. A name alone therefore does
    // not tell which resource is meant.
    await engine.pageWrite('b.md', 'new\n', actor);
  },
} satisfies Record<string, (engine: Engine, actor: Actor) => Promise<unknown>>;

describe.each(Object.entries(inTheApplication))('done in the application: %s', (_what, change) => {
  it('goes up', async () => {
    device = await openDevice(cloud, workspace);
    await device.round();
    await change(device.engine, device.actor);
    await device.round();
    await expectToFollow(device, workspace);
    expect(await device.contents()).not.toEqual(sampleContent);
  });
});

type InFolder = (at: (path: string) => string) => void;
const byAnotherProgram = {
  'an editor replaces files': (at) => {
    for (const name of ['a.md', 'c.txt']) {
      // The file moved into place is a new one on the disk, but the count of resources must not
      // grow: it is a change of content.
      writeFileSync(at('.tmp'), 'saved\n');
      renameSync(at('.tmp'), at(name));
    }
  },
  'new names': (at) => {
    renameSync(at('a.md'), at('z.md'));
    renameSync(at('c.txt'), at('H/z.txt'));
    // What lies in F moves along with it, and none of it may count as deleted and made anew.
    renameSync(at('F'), at('E'));
  },
  deletes: (at) => {
    rmSync(at('a.md'));
    rmSync(at('F'), { recursive: true });
  },
} satisfies Record<string, InFolder>;

describe.each(Object.entries(byAnotherProgram))('by another program: %s', (_what, change) => {
  const at = (path: string): string => join(device.root, 'Data', path);

  it('goes up while the application runs', async () => {
    device = await openDevice(cloud, workspace, { isWatched: true });
    await device.round();
    const before = howMany();
    change(at);
    // A round may run before the watcher has reported everything, so rounds are repeated until
    // both sides agree.
    await vi.waitFor(async () => {
      await device.round();
      await expectToFollow(device, workspace);
      expect(howMany()).toBe(before);
    }, 20_000);
  });

  it('goes up after the application was closed', async () => {
    device = await openDevice(cloud, workspace);
    await device.round();
    const before = howMany();
    // The change happens while nothing watches, so it can only be found by comparing the folder
    // afterwards.
    await device.restart(() => change(at));
    await device.round();
    await device.round();
    await expectToFollow(device, workspace);
    expect(howMany()).toBe(before);
  });
});

it.each(['while the application runs', 'while it is closed'])(
  'a folder in the place of a file, and a file in that of a folder, are new things: %s',
  async (when) => {
    // Taken from the title of the case: only the first one contains 'runs'.
    const isOpen = when.includes('runs');
    device = await openDevice(cloud, workspace, { isWatched: isOpen });
    await device.round();
    // Swaps the kinds both ways: the file c.txt becomes a folder with a page in it, and the folder
    // H becomes a file. The paths stay, so going by path alone would confuse the old resources
    // with the new.
    const change = (): void => {
      const at = (path: string): string => join(device.root, 'Data', path);
      rmSync(at('c.txt'));
      mkdirSync(at('c.txt'));
      writeFileSync(at('c.txt/d.md'), 'd\n');
      rmSync(at('H'), { recursive: true });
      writeFileSync(at('H'), 'no folder any more\n');
    };
    if (isOpen) change();
    else await device.restart(change);
    await vi.waitFor(async () => {
      await device.round();
      await expectToFollow(device, workspace);
    }, 20_000);
    expect(await device.contents()).toMatchObject({ 'c.txt/d.md': 'd\n', H: 'no folder any more\n' });
  },
);

describe('a file', () => {
  // Two and a half parts, so an undisturbed upload takes three requests.
  const LARGE = Buffer.alloc(2.5 * UPLOAD_PART_BYTES, 'large');
  const large = (): string => join(device.root, 'Data/large.bin');
  beforeEach(async () => {
    device = await openDevice(cloud, workspace);
    await device.round();
    writeFileSync(large(), LARGE);
    // This device does not watch its folder, so it has to be told about the file.
    await noticeFiles(device.replica.state, ['large.bin']);
  });
  // Counts over the whole life of the shared cloud, so only differences between two calls mean
  // anything.
  const parts = (): number => cloud.asked('PUT /bucket/parts/*').length;
  const inCloud = (): Buffer => workspace.contents().get('Data/large.bin') as Buffer;

  it('goes on where it was cut off', async () => {
    const before = parts();
    // Two parts get through and the third is lost before it arrives.
    cloud.trouble('PUT /bucket/parts/*', { after: 2, drop: 'before' });
    await expect(device.round()).rejects.toThrow();
    await device.restart();
    await device.round();
    // Four requests are the two parts that arrived, the third that was lost, and the third once
    // more after the restart. Beginning again from the first part would make six.
    expect([parts() - before, LARGE.equals(inCloud())]).toEqual([4, true]);
    await expectToFollow(device, workspace);
  });

  it('that changes while it is sent is sent as it is in the end', async () => {
    // The file shrinks on the disk while its parts are under way, so what was begun no longer
    // matches it. The second round gives the device the chance to send the final content.
    cloud.trouble('PUT /bucket/parts/*', { after: 1, wait: () => writeFileSync(large(), 'small') });
    await device.round();
    await device.round();
    expect(inCloud().toString()).toBe('small');
    await expectToFollow(device, workspace);
  });

  it('whose arrival was never confirmed does not count as somebody else’s', async () => {
    // The version reaches the cloud and only the answer is lost, so the cloud is ahead of what the
    // device knows.
    cloud.trouble('POST /api/resources/*/versions', { drop: 'after' });
    await expect(device.round()).rejects.toThrow();
    // Now the local file differs from a head that the device did not see confirmed. It must
    // recognise that head as its own, or it would find a conflict where there is none.
    writeFileSync(large(), 'newer');
    await device.round();
    expect(inCloud().toString()).toBe('newer');
    await expectToFollow(device, workspace);
  });

  it('that others changed between a pull and its arrival is set aside for theirs', async () => {
    // Sends the large file first, so that both sides change the same known version afterwards.
    await device.round();
    writeFileSync(large(), 'mine');
    const wait = (): Promise<void> => workspace.write('Data/large.bin', 'theirs');
    // Their version is written when the upload is requested, which is after this round has pulled.
    // The device can learn of it only from the cloud's answer to its own version.
    cloud.trouble('POST /api/workspaces/*/uploads', { wait });
    await device.round();
    expect((await device.contents())['large.bin']).toBe('theirs');
    const [kept] = await device.engine.recovery.list();
    // The local text is not lost: it lies in recovery with the reason, while the folder has
    // theirs.
    expect([kept?.origin.reason, await device.engine.recovery.readText(kept!.id)]).toEqual(['binary_conflict', 'mine']);
  });
});

describe('what the cloud refuses', () => {
  const refusals = (): unknown[] => device.registry.refused().map(({ command, code }) => [command.kind, code]);
  const events = (kind: CloudActivityEntry['event']): unknown[] =>
    device.activity.filter(({ event }) => event === kind).map(({ path, detail }) => [path, detail]);
  beforeEach(async () => {
    device = await openDevice(cloud, workspace);
    await device.round();
  });

  it('keeps nothing else from going, and is asked once more when a name may have become free', async () => {
    const { engine, actor } = device;
    // This refusal may pass, since another change can free the name. The rename is expected to
    // succeed on a second try, so it does not show up among the refusals below.
    cloud.trouble('POST /api/resources/*/rename', { code: 'name_unavailable' });
    cloud.trouble('POST /api/resources/*/move', { code: 'invalid_name' });
    await engine.pageRename('a.md', 'z.md', actor);
    await engine.pageRename('b.md', 'H/b.md', actor);
    await engine.pageWrite('new.md', 'new\n', actor);
    await device.round();
    expect(refusals()).toEqual([['move', 'invalid_name']]);
    expect(events('refused')).toEqual([['H/b.md', 'invalid_name']]);
    // The rename and the new page went up although the move between them was refused.
    expect(Array.from(workspace.contents().keys())).toEqual(expect.arrayContaining(['Data/z.md', 'Data/new.md']));
  });

  it('and was never there goes without a word when it is deleted here, with what was made in it', async () => {
    const { engine, actor } = device;
    cloud.trouble('POST /api/workspaces/*/resources', { code: 'invalid_name' });
    await engine.folderCreate('New', actor);
    // The cloud already knows a.md, but not the folder it moves into. Its move and the new b.md
    // both depend on a create that is refused.
    await engine.pageRename('a.md', 'New/a.md', actor);
    await engine.pageWrite('New/b.md', 'b\n', actor);
    await device.round();
    // Only the create counts as refused: what depends on it is not reported on its own.
    expect(refusals()).toEqual([['create', 'invalid_name']]);
    await engine.folderDelete('New', actor);
    device.activity.length = 0;
    await device.round();
    await expectToFollow(device, workspace);
    // Deleting the folder here also deletes a.md, which the cloud still had in its former place.
    expect(workspace.contents().has('Data/a.md')).toBe(false);
  });

  it('because the person may only read keeps the texts for them', async () => {
    // The right to write is taken away after the first round, so the device finds out only when
    // its rename is refused.
    workspace.state.members.set(cloud.mara.id, 'viewer');
    await device.engine.pageRename('a.md', 'z.md', device.actor);
    await device.round();
    expect(refusals()).toEqual([['rename', 'permission_denied']]);
    expect(events('recovered')).toEqual([['z.md', 'permission_denied']]);
  });

  // In the first row the names differ only in case, which many file systems do not tell apart. In
  // the second the colon is the trouble, as Windows does not allow it in names, and the neighbour
  // plays no part.
  it.each([
    ['plan.md', 'Plan.md', 'name_clash', 'plan 2.md'],
    ['a:b.txt', 'a.md', 'unsafe_name', 'a b.txt'],
  ])('%s beside %s is marked and not sent, until it has another name', async (name, other, reason, suggestion) => {
    const { engine, registry, actor, root } = device;
    await engine.pageWrite(other, 'first\n', actor);
    await device.round();
    // Written straight to the disk, as another program would do it.
    writeFileSync(join(root, 'Data', name), 'second\n');
    await noticeFiles(device.replica.state, [name]);
    await device.round();
    expect(registry.unsynced()).toEqual([{ path: name, reason, folder: false, suggestion }]);
    renameSync(join(root, 'Data', name), join(root, 'Data', suggestion));
    // Both names are reported, the one that is gone and the one that is new, so that the mark on
    // the first can go.
    await noticeFiles(device.replica.state, [name, suggestion]);
    await device.round();
    await expectToFollow(device, workspace);
    expect(registry.unsynced()).toEqual([]);
  });

  it('because it is too large stays here with a mark, and goes up once it is smaller', async () => {
    const { root, registry } = device;
    // With a limit of 10 bytes, both texts of 13 bytes are too large and 'small' with 5 fits. One
    // file is new and the other already known, since the two are marked alike but leave different
    // things in the cloud.
    registry.limits(10);
    writeFileSync(join(root, 'Data/new.txt'), 'far too large');
    writeFileSync(join(root, 'Data/c.txt'), 'too large now');
    const both = ['new.txt', 'c.txt'];
    await noticeFiles(device.replica.state, both);
    await device.round();
    expect(registry.unsynced().map(({ path, reason }) => [path, reason])).toEqual(
      both.toSorted().map((path) => [path, 'too_large']),
    );
    // The known file keeps its last accepted version in the cloud.
    expect(workspace.contents().get('Data/c.txt')?.toString()).toBe('c\n');
    for (const path of both) writeFileSync(join(root, 'Data', path), 'small');
    await noticeFiles(device.replica.state, both);
    await device.round();
    await expectToFollow(device, workspace);
    expect(registry.unsynced()).toEqual([]);
  });
});

it('a first round that was paused goes on after a restart, and sends nothing twice', async () => {
  device = await openDevice(cloud, workspace);
  const names = Array.from({ length: 40 }, (_, at) => `New/${at}.txt`);
  mkdirSync(join(device.root, 'Data/New'));
  for (const name of names) writeFileSync(join(device.root, 'Data', name), name);
  let pausing: Promise<void> | undefined;
  const uploads = 'POST /api/resources/*/versions';
  // Nine uploads pass and the tenth asks for the pause. Its promise is kept and not returned,
  // because returning it would hold the request until the pause is over.
  cloud.trouble(uploads, { after: 9, wait: () => void (pausing = device.replica.pause()) });
  await expect(device.round()).rejects.toThrow(RoundStopped);
  await pausing;
  // Shows that the round really stopped midway, with a good part of the 40 files still waiting.
  expect(device.registry.pendingCount()).toBeGreaterThan(10);
  await device.restart();
  await device.round();
  await expectToFollow(device, workspace);
  const versions = Array.from(workspace.state.resources.values(), (resource) => resource.versions.length);
  // A file sent again after the restart would have a second version.
  expect(Math.max(...versions)).toBe(1);
});

describe('a folder whose files are all gone at once deletes nothing', () => {
  const data = (): string => join(device.root, 'Data');
  // Puts an empty folder in the place of the full one, which looks from the outside as if
  // everything had been deleted.
  const takeAway = (): void => {
    renameSync(data(), `${data()} elsewhere`);
    mkdirSync(data());
  };
  const expectAllThere = (): void => {
    // Keeps the paths with a dot, which leaves out the folders, as the sample content lists only
    // files.
    const there = Array.from(workspace.contents().keys()).filter((path) => path.includes('.'));
    expect(there.toSorted()).toEqual(Object.keys(sampleContent).toSorted());
  };

  it('while the application runs', async () => {
    device = await openDevice(cloud, workspace, { isWatched: true });
    await device.round();
    takeAway();
    // The round fails before any delete goes up, as the check after it confirms.
    await expect(device.round()).rejects.toThrow(/is empty/);
    expectAllThere();
    // The empty folder has to go first to free the name for the full one.
    rmSync(data(), { recursive: true });
    renameSync(`${data()} elsewhere`, data());
    await device.round();
    await expectToFollow(device, workspace);
  });

  it('unless the person says that it is meant to be so', async () => {
    device = await openDevice(cloud, workspace);
    await device.round();
    takeAway();
    await expect(device.round()).rejects.toThrow(/is empty/);
    // Without this word from the person the next round would be refused like the one before.
    await device.engine.believeEmptied();
    await device.round();
    // Looks only below Data, where the files were taken away.
    expect(Array.from(workspace.contents().keys()).filter((path) => path.startsWith('Data/'))).toEqual([]);
  });

  it('while the application is closed, and fills again', async () => {
    device = await openDevice(cloud, workspace);
    await device.round();
    await device.restart(takeAway);
    // Unlike in the running application, these rounds do not fail: the emptied folder is filled
    // again from the cloud.
    await device.round();
    await device.round();
    expectAllThere();
    await expectToFollow(device, workspace);
  });
});
