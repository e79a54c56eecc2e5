import { existsSync, globSync, readFileSync } from 'node:fs';
import { cp, mkdir, mkdtemp, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { PERSONAL_LAYOUT } from '@corvelane/protocol';
import { FileStore, FolderStore, writeFileAtomic } from '@corvelane/storage';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { watchWorkspace, type WatchedEngine, type WorkspaceWatch } from './watch-workspace.ts';

let base: string;
/**
 * Lines such as "create new.md" or "delete team:t.md", and emitted events as JSON.
 */
let seen: string[];
/**
 * What is in here gets stopped after the test, even one that failed. A test that stops a watch
 * itself takes it out.
 */
let watches: WorkspaceWatch[];

beforeEach(async () => {
  base = await mkdtemp(join(tmpdir(), 'watch-'));
  seen = [];
  watches = [];
  // The tests write files without making their folders, so these must exist. "node_modules" is
  // there twice because only the one at the root is ignored.
  for (const path of ['ws/Data/Notes/deep', 'ws/Team/.git', 'ws/node_modules', 'ws/Data/node_modules', 'me/Agents']) {
    await mkdir(join(base, path), { recursive: true });
  }
  await put('ws/Data/old.md');
  await put('ws/Data/Notes/deep/a.md');
  await put('me/Agents/b.md');
});
afterEach(async () => {
  // The watches stop first, or the removal of the tree would itself be heard as a change.
  await Promise.all(watches.map((watch) => watch.stop()));
  await rm(base, { recursive: true, force: true });
});

const put = (path: string, text = 'x'): Promise<void> => writeFile(join(base, path), text);

/**
 * The index is a fixed list of the three files made before each test. It does not follow what is
 * ingested, so it stands for what the engine knew at its start.
 */
function engineOver(root: string, files: FileStore, personalRoot: string | null): WatchedEngine {
  return {
    root,
    files,
    personalRoot,
    pluginPackages: new FolderStore(join(root, '.corvelane/plugins')),
    folderIsThere: () => existsSync(join(root, 'Data')),
    events: { emit: (event) => void seen.push(JSON.stringify(event)) },
    ingestExternalChange: async (path, change) => void seen.push(`${change} ${path}`),
    ingestExternalDelete: async (path) => void seen.push(`delete ${path}`),
    index: { allDocumentPaths: () => ['Notes/deep/a.md', 'old.md', 'user:Agents/b.md'] },
  };
}

/**
 * Rejects when "ws" is missing, and then adds nothing to the watches.
 */
async function start(options?: Parameters<typeof watchWorkspace>[1]): Promise<void> {
  const root = join(base, 'ws');
  const personalRoot = join(base, 'me');
  const engine = engineOver(root, new FileStore(root, { personalRoot }), personalRoot);
  watches.push(await watchWorkspace(engine, options));
}

/** Waits until the marker arrives, which was made last: by then everything before it has. */
async function told(): Promise<string[]> {
  // The marker waits for quiet like any other path, and its wait begins last. This works once in a
  // test: "seen" keeps the line, so a second call would find it there and not wait.
  await put('ws/Data/marker');
  const marker = 'create marker';
  await vi.waitFor(() => expect(seen).toContain(marker), 20_000);
  return seen.filter((line) => line !== marker).toSorted();
}

/** On a slow disk a path might else be quiet between two of its changes, and be told of twice. */
const unhurried = { debounceMs: 1000 };

// All steps fall within one quiet second, so only the outcome counts: brief.md came and went and
// is told as a delete, though its creation never was. Notes/deep/a.md went and came back, which
// makes one update.
it('tells once what became of each file', async () => {
  await start(unhurried);
  await put('ws/Data/new.md');
  await put('ws/Data/new.md', 'more');
  await put('ws/Data/new.md', 'more still');
  await put('ws/Data/brief.md');
  await rm(join(base, 'ws/Data/brief.md'));
  await writeFileAtomic(join(base, 'ws/Data/old.md'), 'changed');
  await put('ws/Data/Notes/deep/a.md');
  await rm(join(base, 'ws/Data/Notes/deep/a.md'));
  await put('ws/Data/Notes/deep/a.md', 'again');
  await put('me/Agents/a.md');
  await put('ws/Team/t.md');
  expect(await told()).toEqual([
    'create new.md',
    'create team:t.md',
    'create user:Agents/a.md',
    'delete brief.md',
    'update Notes/deep/a.md',
    'update old.md',
  ]);
});

// At the new place folders and files are each told. At the old one it is the folder that went and
// the files below it, without "delete Notes/deep", since nothing happened to that folder by
// itself.
it('tells of the files of a folder that was renamed', async () => {
  await start();
  await rename(join(base, 'ws/Data/Notes'), join(base, 'ws/Data/Moved'));
  expect(await told()).toEqual([
    'create Moved',
    'create Moved/deep',
    'create Moved/deep/a.md',
    'delete Notes',
    'delete Notes/deep/a.md',
  ]);
});

const move = (from: string, to: string): Promise<void> => rename(join(base, from), join(base, to));

it('goes on with a folder that took the place of another at once', async () => {
  await mkdir(join(base, 'other/deep'), { recursive: true });
  await put('other/deep/b.md');
  await start();
  await move('ws/Data/Notes', 'aside');
  await move('other', 'ws/Data/Notes');
  // The swap has been noticed once this delete is told. Only then is c.md written, so it has to be
  // heard in the folder that now has the name.
  await vi.waitFor(() => expect(seen).toContain('delete Notes/deep/a.md'), 20_000);
  await put('ws/Data/Notes/deep/c.md');
  // A watch still attached to the folder that was moved away would tell this as a file of Notes.
  await put('aside/deep/nobody.md');
  expect(await told()).toEqual(['create Notes/deep/b.md', 'create Notes/deep/c.md', 'delete Notes/deep/a.md']);
});

// Each row gives a way to go and a way to come back. An empty path is the base itself, so the
// second row renames the folder above both "ws" and "me".
it.each([
  ['renamed', (): Promise<void> => move('ws', 'away'), (): Promise<void> => move('away', 'ws')],
  ['below one that is renamed', (): Promise<void> => move('', '../gone'), (): Promise<void> => move('../gone', '')],
  [
    'replaced by a copy',
    (): Promise<void> => move('ws', 'away'),
    async (): Promise<void> => {
      // The files keep their times, so those do not tell the copy from the folder that went.
      await cp(join(base, 'away'), join(base, 'ws'), { recursive: true, preserveTimestamps: true });
    },
  ],
])('tells what changed in a folder that was %s, and goes on', async (_, goAway, comeBack) => {
  await start();
  await goAway();
  // Nothing that is missing now is deleted.
  await new Promise((resolve) => setTimeout(resolve, 300));
  // The pause of 300 ms is twice the default quiet time, so a delete would have been told by now.
  expect(seen).toEqual([]);
  await comeBack();
  await put('ws/Data/Notes/new.md');
  await put('ws/Data/old.md', 'changed');
  await rm(join(base, 'ws/Data/Notes/deep/a.md'));
  // A return may be noticed only at the next look, up to two seconds later. late.md follows after
  // that, to show that the watch goes on once it has caught up.
  await vi.waitFor(() => expect(seen).toContain('delete Notes/deep/a.md'), 20_000);
  await put('ws/Data/Notes/late.md');
  expect(await told()).toEqual([
    'create Notes/late.md',
    'create Notes/new.md',
    'delete Notes/deep/a.md',
    'update old.md',
  ]);
});

it.runIf(process.platform === 'linux')('watches nothing of a project that the workspace lies in', async () => {
  for (let folder = 0; folder < 50; folder++) await mkdir(join(base, `ws/src/${folder}`), { recursive: true });
  const before = watchedFolders();
  await start();
  // Watching "src" would add 51 watches. The bound leaves room for the few folders that are the
  // workspace's own.
  expect(watchedFolders() - before).toBeLessThan(20);
});

/**
 * Linux lists each watch of an inotify descriptor on a line of its own in fdinfo. The count covers
 * the whole process, so only a difference between two counts tells anything. A descriptor may be
 * closed between the listing and the reading.
 */
function watchedFolders(): number {
  const opened = globSync('/proc/self/fdinfo/*').map((file) => (existsSync(file) ? readFileSync(file, 'utf8') : ''));
  return opened.join('\n').match(/^inotify wd:/gm)?.length ?? 0;
}

it('leaves alone what is hidden or belongs to nobody', async () => {
  await start();
  await mkdir(join(base, 'ws/Data/.cache'));
  for (const path of ['Data/.cache/x', 'Data/.tmp', 'Team/.git/HEAD', 'node_modules/x', '.corvelane/y', 'top.md']) {
    await put(`ws/${path}`);
  }
  // Below the root's own level "node_modules" is a name like any other, so this one is told.
  await put('ws/Data/node_modules/readme.md');
  expect(await told()).toEqual(['create node_modules/readme.md']);
});

it('tells once that a plugin changed', async () => {
  await start(unhurried);
  const plugins = join(base, 'ws/.corvelane/plugins');
  // No parents are made here: the plugins folder exists because starting the watch creates it.
  await mkdir(join(plugins, '.staging'));
  await writeFile(join(plugins, '.staging/a'), '');
  await mkdir(join(plugins, 'board'));
  for (const name of ['a', 'b', 'c']) await writeFile(join(plugins, 'board', name), '');
  // The new folder and its three files share one timer under "board". The dot keeps ".staging"
  // out.
  expect(await told()).toEqual(['{"type":"plugin.changed","id":"board"}']);
});

it('watches the folder of the person as an engine of its own', async () => {
  await start();
  const root = join(base, 'me');
  watches.push(await watchWorkspace(engineOver(root, new FileStore(root, { layout: PERSONAL_LAYOUT }), null)));
  await put('me/Agents/a.md');
  // Both engines write into the same list, so one file gives two equal lines.
  expect(await told()).toEqual(['create user:Agents/a.md', 'create user:Agents/a.md']);
});

it('drops what is pending when it stops, and needs a folder to start', async () => {
  await start({ debounceMs: 500 });
  await put('ws/Data/late.md');
  // Taken out of the list, so that it is not stopped again afterwards. The pause then outlasts the
  // 500 ms that the change would have waited.
  await watches.pop()!.stop();
  await new Promise((resolve) => setTimeout(resolve, 600));
  expect(seen).toEqual([]);
  await rm(join(base, 'ws'), { recursive: true });
  await expect(start()).rejects.toMatchObject({ code: 'ENOENT' });
});

it('tells after its first look what changed before it', async () => {
  await start({ debounceMs: 150, firstLookAfter: pause(1500) });
  await put('ws/Data/old.md', 'changed');
  await put('ws/Data/new.md');
  await rm(join(base, 'ws/Data/Notes'), { recursive: true });
  // Here "delete Notes/deep" is told too: a recursive removal deletes each folder by itself, where
  // a rename moves them as one.
  expect(await told()).toEqual([
    'create new.md',
    'delete Notes',
    'delete Notes/deep',
    'delete Notes/deep/a.md',
    'update old.md',
  ]);
});

it('tells what changed while the engine had read the folder and nobody watched it yet', async () => {
  await put('ws/Data/new.md');
  await rm(join(base, 'ws/Data/old.md'));
  // Every file was changed after time 0, so whatever still stands is an update, even new.md, which
  // the index does not list. old.md is listed but gone, hence a delete.
  await start({ readSince: 0 });
  expect(await told()).toEqual(['delete old.md', 'update Notes/deep/a.md', 'update new.md', 'update user:Agents/b.md']);
});

it('tells what was in a folder that went before it was looked at', async () => {
  // The move comes before the look at 300 ms, yet a.md, which the index lists, must still be told
  // as deleted.
  await start({ debounceMs: 20, firstLookAfter: pause(300) });
  await move('ws/Data/Notes', 'aside');
  expect(await told()).toEqual(['delete Notes', 'delete Notes/deep/a.md']);
});
