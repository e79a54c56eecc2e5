/*
 * Runs the workspace functions against real folders in a temporary place, with a shell whose
 * engine, window and browser only note in `did` that they were called. The order of those notes is
 * what proves that a move or switch happens in the right sequence. Dialogs are answered beforehand
 * through `answerQuestions`, and each test starts with a new place, shell and state store. Work
 * that goes on after a function has answered is awaited with `vi.waitFor`.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { answerQuestions, type AppWindow } from '@corvelane/desktop';
import { loadSettings, updateSettings } from '@corvelane/core/workspace/settings';
import { Ending } from '@corvelane/shared/ending';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { appPointerFile } from '../files/app-pointer.ts';
import type { Shell } from '../shell.ts';
import { WorkspaceStateStore } from '../workspace-state/store.ts';
import { backupOpenWorkspace } from './backup-open.ts';
import { openCloudWorkspace } from './cloud-workspace.ts';
import { deviceWorkspaces, placeOnDevice } from './device-workspaces.ts';
import { moveWorkspace, renameWorkspace } from './move-workspace.ts';
import { openWorkspace, switchWorkspace } from './open-workspace.ts';
import { relocateFolder } from './relocate.ts';

/**
 * On Linux this is a file system in memory, so it normally has another device number than the
 * temporary folder.
 */
const OTHER_DISK = '/dev/shm';
let place: string;
let shell: Shell;
let states: WorkspaceStateStore;
let did: string[];
const at = (...names: string[]) => join(place, ...names);
const window = {} as AppWindow;

function workspaceAt(path: string): string {
  mkdirSync(join(path, 'Data'), { recursive: true });
  writeFileSync(join(path, 'Data/a.md'), 'roses');
  return path;
}

beforeEach(() => {
  // The temporary folder can itself be a symbolic link, as on macOS. The real path keeps the
  // comparisons below exact.
  place = realpathSync(mkdtempSync(join(tmpdir(), 'workspaces-')));
  did = [];
  // Makes a fake that notes its name and, if it got one, its argument: `engine.start('/x')` leaves
  // `engine starts /x`.
  const step = (name: string) => async (value?: string) => void did.push(value ? `${name} ${value}` : name);
  const ending = new Ending();
  states = new WorkspaceStateStore(at('states'));
  shell = {
    personalRoot: at('me'),
    workspace: { path: null, pinned: false },
    pointer: appPointerFile(at('app.json')),
    ending,
    engine: { start: step('engine starts'), stop: step('engine saves') },
    main: { window: { close: step('window saves') }, browser: { end: step('browser ends') } },
    mayEnd: async () => true,
    // The ending runs first, as when the application really quits. A move adds its own step to
    // this same ending, so the relaunch is noted only once that step has settled.
    relaunch: async (path?: string) => {
      await ending.run();
      await step('relaunch')(path);
    },
  } as unknown as Shell;
});
afterEach(() => {
  // One test freezes the date; without this the tests after it would run at that time too.
  vi.useRealTimers();
  answerQuestions({});
  rmSync(place, { recursive: true, force: true });
});

test('a typed folder is opened where it says, or not at all', async () => {
  // The space in front and the slash at the end are dropped, and both missing folders are made.
  expect(await openWorkspace(shell, ` ${at('new', 'notes')}/`)).toEqual({ workspacePath: at('new/notes') });
  expect(did).toEqual([`engine starts ${at('new/notes')}`]);
  expect(shell.workspace.path).toBe(at('new/notes'));
  expect(shell.pointer.read().lastWorkspace).toBe(at('new/notes'));
  // A plain file stands where a parent folder would have to be, so `mkdir` fails for `file/x`.
  writeFileSync(at('file'), '');
  for (const refused of [
    '/',
    '/usr/..',
    'Notes',
    './Notes',
    '~other/Notes',
    at('me'),
    at('me/Agents/x'),
    at('file/x'),
  ]) {
    // Each refusal is a full sentence, so the check asks only for the full stop at its end.
    expect(await openWorkspace(shell, refused)).toEqual({ error: expect.stringMatching(/\.$/) });
  }
  const unwritable = { error: expect.stringContaining(`cannot write in ${at('file/x')}: `) };
  expect(await openWorkspace(shell, at('file/x'))).toEqual(unwritable);
  // The path is set only after the folder has been made, so the refused ones left the first
  // workspace open.
  expect(shell.workspace.path).toBe(at('new/notes'));
  // With the home folder as personal root, `~/Notes` is refused as personal, which also shows that
  // `~` was expanded.
  const home = { ...shell, personalRoot: homedir() };
  expect(await openWorkspace(home, '~/Notes')).toEqual({ error: expect.stringContaining('personal agents') });
});

test('another workspace starts the application anew, with the person in it', async () => {
  const [known, fresh] = [workspaceAt(at('known')), workspaceAt(at('fresh'))];
  const profile = { name: 'Ada', role: 'Editor', email: 'ada@example.org' };
  await updateSettings(known, { profile, ui: { language: 'de' } });
  // The first recent folder does not exist, so the profile and language expected below can only
  // come from `known`.
  shell.pointer.write({ recentWorkspaces: [at('gone'), known] });
  expect(await switchWorkspace(shell, fresh)).toBe(true);
  expect(await loadSettings(fresh)).toMatchObject({ profile, ui: { language: 'de' } });
  // `switchWorkspace` answers without waiting for the relaunch, so the note may come later. No
  // engine start appears, because the new run has to do that.
  await vi.waitFor(() => expect(did).toEqual([`relaunch ${fresh}`]), 20_000);
  // The new folder goes to the front and the others keep their order; `gone` stays listed although
  // it is missing.
  expect(shell.pointer.read().recentWorkspaces).toEqual([fresh, at('gone'), known]);
  expect(await switchWorkspace(shell, at('gone'))).toBe(false);
  // Here the personal root is the parent of `known`, which makes an otherwise good workspace a
  // personal folder.
  expect(await switchWorkspace({ ...shell, personalRoot: place }, known)).toBe(false);
});

test('a folder gets a new name, unless that is unsafe or taken', async () => {
  const old = workspaceAt(at('old'));
  workspaceAt(at('taken'));
  const rename = (name: string) => renameWorkspace(shell, states, old, name);
  // The folder is not on the recent list yet. The same request succeeds further down, once the
  // list names it.
  expect(await rename('new')).toEqual({ refused: 'failed' });
  shell.pointer.write({ recentWorkspaces: [old], lastWorkspace: old });
  states.patch(old, { cloudNoticeSeen: ['ada'] });
  // The name it already has is no refusal and no move: `renameTarget` answers null.
  expect(await rename('old')).toBeNull();
  for (const name of ['notes.md', 'a/b', '', 'board.excalidraw']) {
    expect(await rename(name)).toEqual({ refused: 'unsafe_name' });
  }
  expect(await rename('taken')).toEqual({ refused: 'name_taken' });
  // The open workspace lies inside the folder to be renamed, so the rename would pull its path
  // away.
  shell.workspace.path = join(old, 'inner');
  expect(await rename('new')).toEqual({ refused: 'failed' });
  shell.workspace.path = null;
  expect(await rename('new')).toEqual({ path: at('new') });
  // List, last workspace and remembered state all follow to the new path; the old one is not kept
  // beside it.
  expect(shell.pointer.read()).toEqual({ recentWorkspaces: [at('new')], lastWorkspace: at('new') });
  expect((await states.read(at('new'))).cloudNoticeSeen).toEqual(['ada']);
});

test('the open workspace moves after its window has closed and its engine has saved', async () => {
  const root = workspaceAt(at('home'));
  // `shelf` already holds a `home`, so the move into it must be refused, while `desk` is free.
  mkdirSync(at('shelf/home'), { recursive: true });
  mkdirSync(at('desk'));
  shell.pointer.write({ recentWorkspaces: [root], lastWorkspace: root });
  const moveInto = (folder: string | null) => {
    answerQuestions({ path: () => folder });
    return moveWorkspace(shell, states, window);
  };
  expect(await moveInto(null)).toEqual({ error: 'No workspace is open.' });
  shell.workspace.path = root;
  expect(await moveInto(null)).toBeNull();
  expect(await moveInto(join(root, 'Data'))).toEqual({ error: 'Pick a folder outside the workspace itself.' });
  expect(await moveInto(at('me'))).toEqual({ error: expect.stringContaining('personal agents') });
  expect(await moveInto(at('shelf'))).toEqual({ error: '“home” already exists there.' });
  // The person keeps a text for which there is no room yet.
  vi.spyOn(shell, 'mayEnd').mockResolvedValueOnce(false);
  // The refusal ends the attempt before the window closes. It must also release the shell, or the
  // move below would be ignored.
  expect(await moveInto(at('desk'))).toBeNull();
  // While the person is asked, they ask for something else.
  vi.spyOn(shell, 'mayEnd').mockImplementationOnce(async () => {
    // The first move is still waiting for its answer, so this rename returns at once and leaves no
    // trace in the steps below.
    expect(await renameWorkspace(shell, states, root, 'other')).toBeNull();
    return true;
  });
  expect(await moveInto(at('desk'))).toBeNull();
  // The window closes first so that its page can save, and the engine stops last, before the
  // folder is touched. The relaunch already names the new place.
  const steps = ['window saves', 'browser ends', 'engine saves', `relaunch ${at('desk/home')}`];
  await vi.waitFor(() => expect(did).toEqual(steps), 20_000);
  expect(readFileSync(at('desk/home/Data/a.md'), 'utf8')).toBe('roses');
  expect(shell.pointer.read().lastWorkspace).toBe(at('desk/home'));
});

test('a backup goes to a folder of its own, outside the workspace', async () => {
  const root = workspaceAt(at('home'));
  const backUpInto = (folder: string | null) => {
    answerQuestions({ path: () => folder });
    return backupOpenWorkspace(root, window);
  };
  expect(await backupOpenWorkspace(null, window)).toEqual({ error: 'No workspace is open.' });
  expect(await backUpInto(null)).toBeNull();
  // A backup inside the workspace would be part of what is being copied.
  expect(await backUpInto(join(root, 'Data'))).toEqual({ error: expect.stringContaining('copy itself forever') });
  // Only `Date` is faked, so timers go on as usual while the files are copied.
  vi.useFakeTimers({ now: Date.parse('2026-03-04T05:06:07Z'), toFake: ['Date'] });
  // The name stops at the minute: 05:06:07 becomes `05.06`. With the clock standing still, the
  // second backup meets the same name and is refused.
  const path = at('home backup 2026-03-04 05.06');
  expect(await backUpInto(place)).toEqual({ path });
  expect(readFileSync(join(path, 'Data/a.md'), 'utf8')).toBe('roses');
  expect(await backUpInto(place)).toEqual({ error: 'A backup with this name already exists there.' });
});

test('a workspace that cannot move says so and opens where it is', async () => {
  const root = workspaceAt(at('home'));
  shell.pointer.write({ recentWorkspaces: [root] });
  shell.workspace.path = root;
  // Stopping the engine takes the folder away, so the rename after it fails with ENOENT. That is
  // not EXDEV, so no copy is tried and the error reaches the person.
  shell.engine.stop = async () => rmSync(root, { recursive: true });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const told: string[] = [];
  answerQuestions({ choice: ({ title, text }) => told.push(title, text) });
  // The failure comes after the answer, so null is returned here and the reason is told in a box
  // instead.
  expect(await renameWorkspace(shell, states, root, 'new')).toBeNull();
  // The new place never came to count, so the application starts again with the old path.
  await vi.waitFor(() => expect(did).toContain(`relaunch ${root}`), 20_000);
  expect(told).toEqual([
    'The workspace could not be renamed',
    expect.stringMatching(/^There is no such file or folder\.\n\nThe workspace stays at .*home\.$/s),
  ]);
});

/**
 * On one and the same device a plain rename would succeed, and the copy that this test is about
 * would never run.
 */
const hasOtherDisk = existsSync(OTHER_DISK) && statSync(OTHER_DISK).dev !== statSync(tmpdir()).dev;
test.runIf(hasOtherDisk)('a folder moves to another disk whole or not at all', async () => {
  const root = workspaceAt(at('home'));
  const shelf = mkdtempSync(join(OTHER_DISK, 'shelf-'));
  try {
    // The old folder must still be there when `arrived` is called, since it is removed only
    // afterwards.
    const arrived = vi.fn(async () => expect(existsSync(root)).toBe(true));
    // The parent of the target is missing, so the move rejects. The old folder stays and `arrived`
    // is not called.
    await expect(relocateFolder(root, join(shelf, 'missing/home'), arrived)).rejects.toThrow('ENOENT');
    expect([existsSync(root), arrived.mock.calls.length]).toEqual([true, 0]);
    expect(await relocateFolder(root, join(shelf, 'home'), arrived)).toEqual({ leftBehind: false });
    expect(readFileSync(join(shelf, 'home/Data/a.md'), 'utf8')).toBe('roses');
    // One call in all: the failed attempt added none.
    expect([existsSync(root), arrived.mock.calls.length]).toEqual([false, 1]);
  } finally {
    // The shelf lies outside `place`, so the cleanup after each test does not reach it.
    rmSync(shelf, { recursive: true });
  }
});

test('folders are matched to the cloud workspaces that they follow', () => {
  const [id, other] = ['019b5f3e-0000-7000-8000-000000000001', '019b5f3e-0000-7000-8000-000000000002'];
  const [first, second, plain] = ['first', 'second', 'plain'].map((name) => workspaceAt(at(name))) as [
    string,
    string,
    string,
  ];
  // Both folders are bound to the same cloud workspace through a small `replica.db`, which holds
  // just the table read here; `plain` gets none.
  for (const folder of [first, second]) {
    mkdirSync(join(folder, '.corvelane'));
    const db = new DatabaseSync(join(folder, '.corvelane/replica.db'));
    db.exec(`CREATE TABLE binding (workspace_id, name); INSERT INTO binding VALUES ('${id}', 'Team')`);
    db.close();
  }
  // `gone` does not exist and drops out of the result, while the other three keep their order.
  const device = deviceWorkspaces([first, at('gone'), second, plain], second);
  const cloud = { id, name: 'Team' };
  expect(device).toEqual([
    { path: first, parent: place, name: 'first', current: false, cloud },
    { path: second, parent: place, name: 'second', current: true, cloud },
    { path: plain, parent: place, name: 'plain', current: false, cloud: null },
  ]);
  const listed = [id, other].map((each) => ({ id: each, name: 'Team', role: 'admin' as const }));
  // Two folders follow the first id, and the open one, `second`, is chosen although `first` is
  // listed earlier. Nothing follows the other id, so its path is null.
  expect(placeOnDevice(listed, device)).toMatchObject([
    { localPath: second, current: true },
    { localPath: null, current: false },
  ]);
});

test('a cloud workspace gets a new folder, and none when anything is wrong', async () => {
  const follow = vi.fn<(root: string, name: string) => void>();
  // `prepare` hands back `follow`, so the test can tell a refusal before any preparation from a
  // failure after it.
  const prepare = vi.fn(async () => follow);
  const open = (name: string, parent: string | null = place) => {
    answerQuestions({ path: () => parent });
    return openCloudWorkspace(name, { personalRoot: at('me'), prepare });
  };
  workspaceAt(at('Taken'));
  expect(await open('a/b')).toEqual({ error: '“a/b” cannot be used as a folder name on this device.' });
  expect(await open('Team', null)).toBeNull();
  expect(await open('Team', at('me'))).toEqual({ error: expect.stringContaining('personal agents') });
  expect(await open('Taken')).toEqual({ error: '“Taken” already exists there.' });
  // A bad name, a closed dialog, a personal folder and a taken name are all settled before
  // anything is prepared.
  expect(prepare).not.toHaveBeenCalled();
  expect(await open('Team')).toEqual({ path: at('Team') });
  expect(follow).toHaveBeenCalledWith(at('Team'), 'Team');
  // The usual place is a workspace itself, once the first start has made one.
  mkdirSync(at('Taken/.corvelane'));
  // The chosen parent is a workspace, so the new folder goes beside it rather than into it.
  // `Taken` exists there, which leads to `Taken 2`.
  expect(await open('Taken', at('Taken'))).toEqual({ path: at('Taken 2') });
  follow.mockImplementation(() => {
    throw new Error('no room');
  });
  await expect(open('Next')).rejects.toThrow('no room');
  // The folder made for the failed attempt is gone again, so its name is free for another try.
  expect(existsSync(at('Next'))).toBe(false);
});
