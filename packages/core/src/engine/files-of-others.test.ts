/*
 * Runs the whole engine on real files in a temporary folder and plays the other program by writing
 * to the disk directly, behind the engine's back. Each test gets its own folder and engine, then
 * compares what the engine answers with what stands in the files. Where a file was changed from
 * outside, a rescan or an ingest call tells the engine, or the next operation has to notice it by
 * itself.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Actor } from '@corvelane/protocol';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Engine } from './engine.ts';

// Pages as other programs make and keep them.

const ada: Actor = { kind: 'user', id: 'ada', displayName: 'Ada' };
const scout: Actor = { kind: 'agent', id: 'agt_scout', displayName: 'Scout' };
let root: string;
let engine: Engine;
const file = (path: string): string => join(root, 'Data', path);
/**
 * Latin-1 gives one character per byte, so a changed encoding shows up as different text.
 */
const bytes = (path: string): string => readFileSync(file(path), 'latin1');

beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'others-'));
  // The short delays keep the waits for writing and for checkpoints small. Opening also has to
  // make `Data`, since the tests write into it without creating it.
  engine = await Engine.open(root, { userActor: ada, renderDebounceMs: 20, checkpointIdleMs: 20 });
});
// Returns what shutdown returns, so that the runner waits for it before the next engine opens.
afterEach(() => engine.shutdown());

test('a page in an older encoding keeps its letters, whatever happens to it', async () => {
  // Here é is the single byte E9, which is not valid UTF-8 before a space.
  writeFileSync(file('Menu.md'), 'Caf\u00e9 [[Bar]]\r\n', 'latin1');
  writeFileSync(file('Bar.md'), '');
  await engine.rescan();
  expect((await engine.pageRead('Menu.md')).markdown).toBe('Café [[Bar]]\r\n');

  const { shadow } = (await engine.docOpen('Menu.md')).document;
  shadow.setText(`${shadow.text()}!`, 'local-editor');
  await engine.docClose('Menu.md');
  await engine.pageRename('Bar.md', 'Pub.md', ada);
  // The rename rewrote the link, while é is still one byte. The exclamation mark follows the line
  // break because it was added to the end of the whole text.
  expect(bytes('Menu.md')).toBe('Caf\u00e9 [[Pub]]\r\n!');
  const { path: copy } = await engine.pageDuplicate('Menu.md', ada);
  const { trashId } = await engine.pageDelete('Menu.md', ada);
  await engine.trashRestore(trashId!, ada);
  for (const path of [copy, 'Menu.md']) expect(bytes(path)).toBe('Caf\u00e9 [[Pub]]\r\n!');

  // The emoji has no place in a one-byte encoding, so the file has to change to UTF-8 to keep the
  // text.
  await engine.pageWrite('Menu.md', 'Café 😀', ada);
  expect(readFileSync(file('Menu.md'), 'utf8')).toBe('Café 😀');
});

test('a tag joins a page that another program saved just now, and no folder moves into itself', async () => {
  await engine.pageWrite('Notes/a.md', 'one', ada);
  await engine.docOpen('Notes/a.md');
  // The page is open, so the engine holds the text "one" while the file already says more.
  writeFileSync(file('Notes/a.md'), 'one, and two');
  await engine.pagePatchFrontmatter('Notes/a.md', { tags: ['lamps'] }, ada);
  // `[^]` matches line breaks too: the new tag has to stand above the text that came from outside.
  expect(readFileSync(file('Notes/a.md'), 'utf8')).toMatch(/tags:\s[^]*lamps[^]*one, and two/);
  // An async function turns an error thrown at once into a rejection as well, so the check holds
  // either way.
  const folder = async () => engine.folderRename('Notes', 'Notes/Notes', ada);
  await expect(folder).rejects.toThrow('A folder cannot be moved into itself.');
});

test('a name that only other programs allow stays with its page', async () => {
  const named = 'What now?.md';
  writeFileSync(file(named), 'text');
  await engine.rescan();
  // The number goes before the extension, and the question mark stays in the copy's name.
  expect(await engine.pageDuplicate(named, ada)).toEqual({ path: 'What now? 2.md' });
  const { trashId } = await engine.pageDelete(named, ada);
  expect(await engine.trashRestore(trashId!, ada)).toEqual({ path: named });
  await engine.pageRename(named, `Notes/${named}`, ada);
  await engine.pageRename(`Notes/${named}`, 'Notes/Now.md', ada);
  // The first entry listed under the new path is the rename, and restoring it brings the old name
  // back.
  const [moved] = engine.checkpoints.list({ pagePath: 'Notes/Now.md' });
  await engine.restoreCheckpoint(moved!.id, ada);
  expect(readFileSync(file(`Notes/${named}`), 'utf8')).toBe('text');
  // The same character is refused in a name that is newly given. This error is thrown at once and
  // not as a rejection, hence the plain function.
  expect(() => engine.pageRename(`Notes/${named}`, 'Notes/Why?.md', ada)).toThrow('unsafe file name');
});

test.skipIf(process.platform === 'win32')('whoever may read a page still may when it was saved here', async () => {
  writeFileSync(file('a.md'), 'one');
  // Set separately, because a mode given on creation would be cut by the process's umask.
  chmodSync(file('a.md'), 0o664);
  await engine.pageWrite('a.md', 'two', ada);
  // The mask drops the file type bits: a regular file's 0o100664 becomes 0o664.
  expect(statSync(file('a.md')).mode & 0o777).toBe(0o664);
});

test('a page that cannot be read does not count as an empty one', async () => {
  // Nobody, not even the system's own user, can read a text from a folder.
  mkdirSync(file('a.md'));
  await expect(engine.pageDuplicate('a.md', ada)).rejects.toMatchObject({ code: 'EISDIR' });
  // Appending needs the old text first, and a failed read taken for an empty text would lose it.
  await expect(engine.fileWrite('a.md', 'more', scout, { append: true })).rejects.toMatchObject({ code: 'EISDIR' });
  await expect(engine.docOpen('a.md')).rejects.toThrow('“a” cannot be read.');
});

test.each(['index.db', 'history.db'])('what stands in its file has not failed while %s is locked', async (name) => {
  const quiet = vi.spyOn(console, 'error').mockReturnValue();
  await engine.pageWrite('a.md', 'one', ada);
  await engine.pageWrite('b.md', 'gone', ada);
  const other = new DatabaseSync(join(root, '.corvelane', name));
  // Takes the write lock at once, so the engine cannot write to this database until the rollback.
  other.exec('BEGIN IMMEDIATE');
  await engine.pageWrite('a.md', 'findable', scout);
  await engine.pageRename('a.md', 'c.md', ada);
  await engine.pageDelete('b.md', ada);
  // Checked while the lock is still held: the file operations must not depend on the database.
  expect(readFileSync(file('c.md'), 'utf8')).toBe('findable');
  other.exec('ROLLBACK');
  other.close();
  await vi.waitFor(
    async () => expect((await engine.index.search('findable')).map(({ path }) => path)).toEqual(['c.md']),
    20_000,
  );
  await vi.waitFor(() => {
    const entries = engine.checkpoints.list().map(({ pagePath, intent, after }) => [pagePath, intent, after]);
    // Order and further entries do not matter, since the first writes leave entries too. The write
    // made under `a.md` is expected under `c.md`, as history follows the rename.
    expect(entries).toEqual(
      expect.arrayContaining([
        ['c.md', 'write', 'findable'],
        ['c.md', 'move', 'c.md'],
        ['b.md', 'delete', ''],
      ]),
    );
  }, 20_000);
  expect(engine.index.allPagePaths()).toEqual(['c.md']);
  quiet.mockRestore();
});

test('a project that is kept with Git has nothing to commit when somebody only looks', async () => {
  const git = (...args: string[]): string => execFileSync('git', ['-C', root, ...args], { encoding: 'utf8' });
  git('init', '--quiet');
  await engine.rescan();
  await engine.pageWrite('Plan.md', 'one', ada);
  // With `all`, Git names single files instead of folding them into `Data/`, so whatever else the
  // engine left visible would show here.
  expect(git('status', '--short', '--untracked-files=all')).toBe('?? Data/Plan.md\n');
});

test('the packages of a project, which no list shows, are not found either', async () => {
  for (const path of ['app/docs/Lamp.md', 'app/node_modules/lamp/README.md']) {
    mkdirSync(dirname(file(path)), { recursive: true });
    writeFileSync(file(path), 'a lamp');
    // Told directly, so the test does not wait for a file watcher.
    await engine.ingestExternalChange(path, 'create');
  }
  expect((await engine.search('lamp')).map(({ path }) => path)).toEqual(['app/docs/Lamp.md']);
});

test('a page that begins with a byte-order mark keeps it, and its properties are read', async () => {
  const marked = '\uFEFF---\ntags: [lamps]\n---\nOak';
  writeFileSync(file('Lamp.md'), marked);
  await engine.rescan();
  expect(engine.index.tagsOfPage('Lamp.md')).toEqual(['lamps']);
  const { shadow } = (await engine.docOpen('Lamp.md')).document;
  // The open document holds the text without the mark, which is one character long.
  expect(shadow.text()).toBe(marked.slice(1));
  shadow.setText(`${shadow.text()}!`, 'local-editor');
  await engine.docClose('Lamp.md');
  // Node keeps the mark when it reads UTF-8, so this comparison covers it.
  expect(readFileSync(file('Lamp.md'), 'utf8')).toBe(`${marked}!`);
});
