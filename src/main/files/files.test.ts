/*
 * Tests the small files kept on this device and the mapping of workspace and attachment addresses
 * to disk paths. The file tests work in a temporary folder made anew for each test, while the path
 * tests use invented roots, `/w` and `/me`, and compare only the resulting strings.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { rememberWorkspace } from '../workspace/recent.ts';
import { appPointerFile, patchPointer } from './app-pointer.ts';
import { readOrMintDeviceId } from './device-id.ts';
import { baseUrlOf, providerUrlsFile } from './provider-urls.ts';
import { attachmentDiskPath, workspaceFileTarget } from './workspace-file.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'files-'));
  // Only a path: nothing exists there until a test writes it, which is why the first device id
  // below is a minted one.
  file = join(folder, 'file');
});
afterEach(() => rmSync(folder, { recursive: true }));

test('the pointer keeps what it knows, and a broken one is set aside', () => {
  const pointer = appPointerFile(file);
  // `later` is not in the schema, so reading drops it and the patched file no longer has it.
  writeFileSync(file, '{"lastWorkspace":"/a","later":1}');
  patchPointer(pointer, { startupBackground: '#181818' });
  expect(readFileSync(file, 'utf8')).toBe('{\n  "lastWorkspace": "/a",\n  "startupBackground": "#181818"\n}\n');
  // Valid JSON of the wrong shape counts as broken too: the read answers with an empty pointer and
  // leaves the old content under `.bad`.
  writeFileSync(file, '{"recentWorkspaces":5}');
  expect(pointer.read()).toEqual({});
  expect(existsSync(`${file}.bad`)).toBe(true);
});

test('the latest eight workspaces are remembered, each once', () => {
  const pointer = appPointerFile(file);
  // Ten folders leave `/9` down to `/2`. Opening `/5` again moves it to the front, so the list
  // stays at eight and `/2` is not pushed out.
  for (let i = 0; i < 10; i++) rememberWorkspace(pointer, `/${i}`);
  rememberWorkspace(pointer, '/5');
  expect(pointer.read()).toEqual({
    lastWorkspace: '/5',
    recentWorkspaces: ['/5', '/9', '/8', '/7', '/6', '/4', '/3', '/2'],
  });
});

test('a provider has its own address again when the one set is cleared', () => {
  const urls = providerUrlsFile(file);
  urls.write('custom', ' http://localhost:1 ');
  urls.write('openai', 'http://localhost:2');
  // An address of nothing but spaces removes the entry, while the one for `custom` stays, trimmed.
  urls.write('openai', '  ');
  expect([baseUrlOf(urls, 'openai'), urls.read()]).toEqual(['', { custom: 'http://localhost:1' }]);
});

test('the device keeps its id, and gets a new one for an empty file', () => {
  const id = readOrMintDeviceId(file);
  expect(readOrMintDeviceId(file)).toBe(id);
  // A lone line end trims to nothing, so the file counts as empty although it has a byte.
  writeFileSync(file, '\n');
  expect(readOrMintDeviceId(file)).not.toBe(id);
});

test.each([
  ['Notes/a.md', '/w/Data/Notes/a.md'],
  ['team:Agents/a.md', '/w/Team/Agents/a.md'],
  ['user:Skills/a.md', '/me/Skills/a.md'],
  ['.corvelane/recovery/1/Data/a.md', '/w/.corvelane/recovery/1/Data/a.md'],
  ['../Team/a.md', null],
  ['.corvelane/recovery/../settings.json', null],
])('%s lies at %s', (path, expected) => {
  const shell = { workspace: { path: '/w', pinned: false }, personalRoot: '/me' };
  expect(workspaceFileTarget(shell, path)).toBe(expected);
  // Without an open workspace even a `user:` path resolves to null, although its root does not
  // depend on the workspace.
  expect(workspaceFileTarget({ ...shell, workspace: { path: null, pinned: false } }, path)).toBeNull();
});

test('an attachment lies in the folder of its thread, whatever its address claims', () => {
  const shell = { workspace: { path: '/w', pinned: false } };
  expect(attachmentDiskPath(shell, 'cvl-attachment://t1/f.png')).toBe('/w/.corvelane/threads/t1/files/f.png');
  // A thread named `..` would lead out of the threads folder, so the answer is null.
  expect(attachmentDiskPath(shell, 'cvl-attachment://../f.png')).toBeNull();
});
