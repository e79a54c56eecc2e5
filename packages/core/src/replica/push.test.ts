/*
 * Makes changes on a device and expects the cloud to hold the same after its rounds. The changes
 * come from two tables: calls to the engine, and plain file operations that go past it. The second
 * kind is tried while the folder is watched and while the application is closed. There the number
 * of resources is compared as well, so that a rename taken for a delete and a new file is noticed.
 */
import { renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Actor } from '@corvelane/protocol';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { type CloudWorkspace, startCloud, type StandInCloud } from '../../../../e2e/stand-ins/cloud/cloud.ts';
import type { Engine } from '../engine/engine.ts';
import { sampleContent } from './test/cloud-changes.ts';
import { type Device, openDevice } from './test/device.ts';
import { expectToFollow } from './test/follows.ts';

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
 * Each entry runs as a whole between two rounds, so its steps wait together and depend on their
 * order.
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
    await engine.fileRename('c.txt', 'H/F/d.txt', actor);
  },
  'swapped names': async (engine, actor) => {
    await engine.pageRename('a.md', 'x.md', actor);
    // The name a.md is free only because of the step before, and x.md is gone again by the end.
    // Comparing just the first and last names would lose that detour.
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
      // Many editors save like this: the finished file is moved over the old one. It is another
      // file on the disk, yet has to remain the same resource.
      writeFileSync(at('.tmp'), 'saved\n');
      renameSync(at('.tmp'), at(name));
    }
  },
  'new names': (at) => {
    renameSync(at('a.md'), at('z.md'));
    renameSync(at('c.txt'), at('H/z.txt'));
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
    // Counted after the first round, when the sample content is already known on both sides.
    const before = howMany();
    change(at);
    // The watcher reports changes with a delay, so rounds are repeated until one has seen them
    // all.
    await vi.waitFor(async () => {
      await device.round();
      await expectToFollow(device, workspace);
      expect(howMany()).toBe(before);
    }, 5000);
  });

  it('goes up after the application was closed', async () => {
    device = await openDevice(cloud, workspace);
    await device.round();
    const before = howMany();
    // The change is handed to the restart, so no watcher sees it and the folder has to be compared
    // with the registry.
    await device.restart(() => change(at));
    await device.round();
    await device.round();
    await expectToFollow(device, workspace);
    expect(howMany()).toBe(before);
  });
});
