/*
 * Runs WorkspaceStateStore against a real temporary folder, made anew for each test, and looks
 * both at what it reads back and at the files it leaves. The tests follow a patch from memory to
 * disk, through a write that fails and is tried again, and along a folder that moves or is
 * forgotten. HOME and OFFICE need not exist, because the store only hashes their paths.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { emptyWorkspaceState } from './state.ts';
import { WorkspaceStateStore } from './store.ts';

const [HOME, OFFICE] = ['/folders/home', '/folders/office'];
const fileOf = (root: string) => `${createHash('sha256').update(root).digest('hex')}.json`;
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'state-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test('patches show at once and reach the disk together', async () => {
  const states = new WorkspaceStateStore(folder, 20);
  expect(await states.read(HOME)).toEqual(emptyWorkspaceState());
  states.patch(HOME, { editorFolds: { 'a.md': [3] } });
  // The relative spelling resolves to HOME again, so this patch joins the one before it instead of
  // starting a second file.
  states.patch(relative('.', HOME), { cloudNoticeSeen: ['ada'] });
  const expected = {
    v: 1,
    editorFolds: { 'a.md': [3] },
    closedFolders: null,
    cloudNoticeSeen: ['ada'],
    unsavedDrawings: {},
    untoldHosts: {},
  };
  expect(await states.read(HOME)).toEqual(expected);
  expect(readdirSync(folder)).toEqual([]);
  await vi.waitFor(() => expect(readdirSync(folder)).toEqual([fileOf(HOME)]), 20_000);
  // Compares text and not just values, so the order of the keys, the indentation and the final
  // line break count too.
  expect(readFileSync(join(folder, fileOf(HOME)), 'utf8')).toBe(`${JSON.stringify(expected, null, 2)}\n`);
});

test('what cannot be written is kept for the next time', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const states = new WorkspaceStateStore(folder);
  // The store refuses a file of a higher version, so HOME's patch fails to be written and stays in
  // memory.
  writeFileSync(join(folder, fileOf(HOME)), '{"v": 2}');
  states.patch(HOME, { cloudNoticeSeen: ['ada'], unsavedDrawings: { 'Fair/Stand.excalidraw': '{}' } });
  states.patch(OFFICE, { cloudNoticeSeen: ['bob'], unsavedDrawings: { 'Desk.excalidraw': '{}' } });
  await states.flush();
  // OFFICE comes after HOME in the same flush and still reaches the disk, so Desk is not listed.
  // Stand has lost its folder and its extension.
  expect(states.drawingsNowhere()).toEqual(['Stand']);
  await expect(states.read(HOME)).rejects.toMatchObject({ code: 'written-by-newer-app' });
  rmSync(join(folder, fileOf(HOME)));
  await states.flush();
  expect(states.drawingsNowhere()).toEqual([]);
  const again = new WorkspaceStateStore(folder);
  expect((await again.read(HOME)).cloudNoticeSeen).toEqual(['ada']);
  expect((await again.read(OFFICE)).cloudNoticeSeen).toEqual(['bob']);
});

test('the state follows a folder that moves and goes with one that is forgotten', async () => {
  const states = new WorkspaceStateStore(folder);
  states.patch(HOME, { editorFolds: { 'a.md': [3] } });
  // The patch is still only in memory under HOME; move flushes first, which gives the rename a
  // file to take along.
  await states.move(HOME, OFFICE);
  expect((await states.read(OFFICE)).editorFolds).toEqual({ 'a.md': [3] });
  expect(readdirSync(folder)).toEqual([fileOf(OFFICE)]);
  states.patch(OFFICE, { cloudNoticeSeen: ['ada'] });
  await states.forget(OFFICE);
  // HOME's file went to OFFICE earlier, so this rename finds nothing and must neither throw nor
  // bring the state back.
  await states.move(HOME, OFFICE);
  expect(await states.read(OFFICE)).toEqual(emptyWorkspaceState());
  expect(readdirSync(folder)).toEqual([]);
});
