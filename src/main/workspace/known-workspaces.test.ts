import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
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
  for (const name of ['garden', 'unplugged', 'long-ago']) states.patch(at(name), { closedFolders: [] });
  await states.flush();
  rememberWorkspace(pointer(), at('unplugged'));
  rememberWorkspace(pointer(), workspace('garden'));
  open();
  rememberWorkspace(pointer(), workspace('stranger'));

  renameSync(at('garden'), at('park'));
  const known = open();
  expect(known.idsFor(at('park'))).toEqual(['garden']);
  expect(known.idsFor(at('stranger'))).toEqual(['garden']);
  expect(known.idsFor(workspace('unplugged'))).toContain('unplugged');
  expect(known.idsFor(workspace('long-ago'))).toContain('long-ago');
  // Somebody else's folder may come to lie where one of them was.
  for (const name of ['garden', 'unplugged']) expect(open().idsFor(workspace(name, 'forged'))).not.toContain('forged');
});

test('a workspace that was opened once is known from then on, and a broken list is made anew', () => {
  open().add('orchard', workspace('orchard'));
  expect(open().idsFor(at('orchard'))).toEqual(['orchard']);
  rememberWorkspace(pointer(), at('orchard'));
  writeFileSync(at('known-workspaces.json'), '{');
  expect(open().idsFor(at('nowhere'))).toEqual(['orchard']);
});
