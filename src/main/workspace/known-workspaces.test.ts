/*
 * Checks which folders KnownWorkspaces recognises, using real folders, a real pointer file and
 * state files in a temporary place. Each call of open builds a new instance, so whatever one call
 * adds must have reached the list on disk for the next to see it.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { appPointerFile } from '../files/app-pointer.ts';
import { WorkspaceStateStore } from '../workspace-state/store.ts';
import { KnownWorkspaces } from './known-workspaces.ts';
import { rememberWorkspace } from './recent.ts';

let place: string;
const at = (name: string): string => join(place, name);
const pointer = () => appPointerFile(at('app.json'));
const open = (): KnownWorkspaces => new KnownWorkspaces(place, pointer().read());

function workspace(name: string, id = name): string {
  mkdirSync(join(at(name), '.corvelane'), { recursive: true });
  writeFileSync(join(at(name), '.corvelane/workspace.json'), JSON.stringify({ workspaceId: id }));
  return at(name);
}

beforeEach(() => {
  place = mkdtempSync(join(tmpdir(), 'known-'));
});
afterEach(() => rmSync(place, { recursive: true, force: true }));

test('what this device worked with before there was a list is known, wherever it is by now', async () => {
  const states = new WorkspaceStateStore(at('workspace-state'));
  // Leaves one file for each folder, named by the hash of its path. For long-ago, which never
  // joins the recent ones, that name is the only trace.
  for (const name of ['garden', 'unplugged', 'long-ago']) states.patch(at(name), { closedFolders: [] });
  await states.flush();
  rememberWorkspace(pointer(), at('unplugged'));
  rememberWorkspace(pointer(), workspace('garden'));
  // The first opening writes the list from the traces so far; stranger becomes recent after it and
  // so stays unknown.
  open();
  rememberWorkspace(pointer(), workspace('stranger'));

  // garden was there to give its id, so it is known by that at its new place. The other two had no
  // folder yet and are known by the hash of their path.
  renameSync(at('garden'), at('park'));
  const isKnown = (folder: string): boolean => open().remembered(folder).isKnown;
  expect(isKnown(at('stranger'))).toBe(false);
  for (const folder of [at('park'), workspace('unplugged'), workspace('long-ago')]) {
    expect(isKnown(folder)).toBe(true);
    // A desk takes the folder's id and path hash off the list, so neither can vouch for another
    // folder.
    open().add(`desk in ${folder}`, folder);
    // Somebody else's folder may come to lie where one of them was, or call itself the same.
    expect(isKnown(folder)).toBe(false);
    expect(isKnown(workspace(basename(folder), 'forged'))).toBe(false);
  }
});

test('a desk is remembered from then on, and when the list breaks all rests once', () => {
  open().add('a-desk', workspace('orchard'));
  rememberWorkspace(pointer(), at('orchard'));
  expect(open().remembered(at('orchard'))).toEqual({ desks: ['a-desk'], isKnown: false });
  // A broken list counts as empty and is not built again from the recent folders, although orchard
  // is among them.
  writeFileSync(at('known-workspaces.json'), '{');
  expect(open().remembered(at('orchard'))).toEqual({ desks: [], isKnown: false });
});
