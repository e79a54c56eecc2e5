/*
 * Tries FileStore on real folders on disk, along with the path helpers and the codes for failed
 * pages. Each test gets a new temporary root with its layout already made, so none sees the files
 * of another. Paths without a scheme land in Data and "team:" paths in Team, and some tests look
 * at the disk directly to confirm it.
 */
import { existsSync, mkdtempSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { failedPageCode, FileStore } from './file-store.ts';
import { resolveInside, toPosixRelative } from './resolve-inside.ts';

let root: string;
let files: FileStore;

beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'files-'));
  files = new FileStore(root);
  await files.ensureLayout();
});

test('paths stay below their root', () => {
  expect(['', 'a/..', 'a/b'].map((path) => resolveInside('/w/Data', path))).toEqual([
    '/w/Data',
    '/w/Data',
    '/w/Data/a/b',
  ]);
  // The last path resolves to /w/Data2/x, a sibling whose name merely begins like the root.
  // Comparing bare prefixes would let it through.
  for (const path of ['../x', 'a/../../x', '../Data2/x']) {
    expect(() => resolveInside('/w/Data', path)).toThrow(`path escapes workspace: ${path}`);
  }
  expect(toPosixRelative('/w', '/w/a/b')).toBe('a/b');
  expect(() => toPosixRelative('/w', '/w')).toThrow('path outside workspace: /w');
  // This target lies within the workspace but outside the folder of its own scheme, which is the
  // boundary that counts.
  expect(() => files.abs('team:../Data/x')).toThrow('path escapes workspace: ../Data/x');
});

test('content, machinery and the personal folder stand apart', async () => {
  await files.writeAtomic('Notes/a.md', 'a');
  await files.writeAtomic('team:Agents/Scout.md', 's');
  // A walk without a path covers content alone and includes folders, while listDocuments goes
  // through every scheme and keeps only files.
  expect((await files.walk()).map((entry) => entry.path)).toEqual(['Notes', 'Notes/a.md']);
  expect((await files.listDocuments()).map((entry) => entry.path)).toEqual(['Notes/a.md', 'team:Agents/Scout.md']);
  expect(existsSync(join(root, 'Team/Agents/Scout.md'))).toBe(true);
  // The store was made without a personal root. Questions about "user:" therefore get an empty
  // answer, while reading from it throws.
  expect(await files.exists('user:x.md')).toBe(false);
  expect(await files.walk('user:')).toEqual([]);
  await expect(files.read('user:x.md')).rejects.toThrow('no folder here for user:x.md');
  await expect(files.deleteTree('team:')).rejects.toThrow('refusing to delete a workspace root');
});

test('listings leave out hidden names and links', async () => {
  await files.writeAtomic('a.md', '');
  await files.writeAtomic('node_modules/x.md', '');
  await files.writeAtomic('.git/x.md', '');
  // The link points back at the root, so a walk that followed it would go round in circles.
  symlinkSync(root, join(root, 'Data/loop'));
  expect((await files.walk()).map((entry) => entry.path)).toEqual(['a.md']);
  expect(await files.links()).toEqual(['loop']);
});

test('a taken name is refused by its workspace path', async () => {
  await files.writeNew('team:a.txt', 'one');
  // The folder store knows only a.txt; the store puts the scheme back into the error.
  await expect(files.writeNew('team:a.txt', 'two')).rejects.toThrow('already exists: team:a.txt');
  await files.mkdir('folder');
  await expect(files.mkdir('folder')).rejects.toThrow('already exists: folder');
  // Appending answers the new size in bytes: three for 'one' and two for 'é' in UTF-8.
  expect(await files.append('team:a.txt', 'é')).toBe(5);
});

test('a prepared folder is swapped into place', async () => {
  await files.writeAtomic('old/gone.txt', '');
  await files.writeAtomic('new/here.txt', '');
  await files.replaceTree('new', 'old');
  expect(readdirSync(join(root, 'Data'))).toEqual(['old']);
  expect(readdirSync(join(root, 'Data/old'))).toEqual(['here.txt']);
});

test('a file held on demand counts as there and comes when it is read', async () => {
  files.serveOnDemand({
    listed: () => [{ path: 'far/away.md', kind: 'file', size: 7, mtimeMs: 5 }],
    // Writes through `disk`, which has no source on demand. Through `files` itself, the write
    // would first fetch the same path again, without end.
    fetch: async (path) => files.disk.writeAtomic(path, 'fetched'),
  });
  expect(await files.named('far/away.md')).toBe(true);
  expect(await files.stat('far/away.md')).toEqual({ size: 7, mtimeMs: 5, directory: false });
  expect((await files.readDir('far')).map((entry) => entry.path)).toEqual(['far/away.md']);
  // Only direct children count, and far/away.md lies one level deeper. Its folder is neither on
  // disk nor listed.
  expect(await files.readDir()).toEqual([]);
  await expect(files.writeNew('far/away.md', '')).rejects.toThrow('already exists: far/away.md');
  expect(await files.read('far/away.md')).toBe('fetched');
  // The file is now on disk and still listed by the source, yet it shows up once.
  expect(await files.walk('far')).toHaveLength(1);
});

test.each([
  [Object.assign(new Error(), { code: 'ENOENT' }), 'file_not_found'],
  [Object.assign(new Error(), { code: 'EPERM' }), 'permission_denied'],
  [new Error(), 'internal'],
])('a failed page has a code: %o', (error, code) => {
  expect(failedPageCode(error)).toBe(code);
});

test('names are compared as they are spelled', async () => {
  // On a disk that ignores case, notes.md would open this very file, so mere existence could not
  // tell the two spellings apart.
  writeFileSync(join(root, 'Data/Notes.md'), '');
  expect(await files.named('Notes.md')).toBe(true);
  expect(await files.named('notes.md')).toBe(false);
});
