/*
 * Exercises the search index on a real SQLite database in a temporary folder that is made anew for
 * each test. Many tests put pages straight into the index and read them back through search,
 * backlinks, tags and field queries, while the rebuild and the graph work from files on disk. The
 * tests at the end concern slow queries: they must leave this thread free, stop when their signal
 * aborts, and still be answered while the database file is out of reach.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { emptyCanvas, serializeCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { FileStore } from '@corvelane/storage';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { openIndexDb } from '../db/index-db.ts';
import { SearchIndex } from './full-text.ts';

let root: string;
let db: DatabaseSync;
let index: SearchIndex;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'search-'));
  db = openIndexDb(root);
  index = new SearchIndex(db);
});
afterEach(() => db.close());

const canvas = (...texts: string[]): string => {
  const element = { type: 'text', version: 1, versionNonce: 1, index: null, isDeleted: false };
  return serializeCanvas({ ...emptyCanvas(), elements: texts.map((text, at) => ({ ...element, id: `e${at}`, text })) });
};
/**
 * Each page gets the modification time 1, so a test that cares about time calls upsertPage itself.
 */
const add = (pages: Record<string, string>): void => {
  for (const [path, text] of Object.entries(pages)) index.upsertPage(path, text, 1);
};
/**
 * Paths come back in ranked order, at most 20 of them. Where rank is not the point, the tests sort
 * them or count them.
 */
const found = async (query: string, folders?: string[]): Promise<string[]> =>
  (await index.search(query, 20, { folders })).map(({ path }) => path);

test('pages are found by the beginnings of all words, those with the word in the title first', async () => {
  add({
    'Notes/Plan.md': 'the gardén and its brochure',
    'Notes 2/Garden.md': 'a brochure',
    'Notes/Other.md': 'only a garden here',
    'team:Skills/garden.md': 'garden brochure',
    'user:Memory/garden.md': 'garden brochure',
  });
  // Both words match as beginnings and without regard to accents, so "gar" finds "gardén".
  // "Notes/Other.md" has no word that begins with "bro", and the pages in team:Skills and
  // user:Memory hold both words but count as machinery, which search leaves out.
  expect(await found('gar bro')).toEqual(['Notes 2/Garden.md', 'Notes/Plan.md']);
  expect((await index.search('garden'))[0]).toMatchObject({ title: 'Garden', score: expect.any(Number) });
  expect((await index.search('brochure', 1, { folders: ['Notes/'] }))[0]?.snippet).toBe(
    'the gardén and its «brochure»',
  );
  // Apart from a word that no page has, these are blanks, quotes and signs of the full-text query
  // syntax. They must give an empty list and not a syntax error.
  for (const query of ['  ', '""', '" " "', 'roses', '*', ')', '&']) expect(await found(query)).toEqual([]);
  // The operator and the unclosed quote are ignored, and the two words are left to search for.
  expect(await found('garden & "brochure')).toHaveLength(2);
});

test('a page is found by its name, whatever else mentions it', async () => {
  add({ 'Hub page.md': 'about', 'Sub/Hub page.md': 'Hub', 'Hub pages.md': '', 'My hub page.md': 'x', 'Höhle.md': '' });
  // Forty pages repeat the words in their bodies, while the body of "Hub page.md" lacks them, so a
  // ranking by body alone would favour the forty.
  add(
    Object.fromEntries(Array.from({ length: 40 }, (_, at) => [`Entry ${at}.md`, 'the hub page, hub page, hub page'])),
  );
  // Titles equal to the query lead, then one that begins with it, then one that holds it further
  // in. Case and the doubled blank do not matter.
  expect((await found('hub  PAGE')).slice(0, 4)).toEqual([
    'Hub page.md',
    'Sub/Hub page.md',
    'Hub pages.md',
    'My hub page.md',
  ]);
  // The match lies in the title alone, so the snippet shows the body without marks.
  expect(await index.search('hub page', 1)).toMatchObject([{ path: 'Hub page.md', snippet: 'about' }]);
  expect(await index.search('hub page', 1, { folders: ['Sub'] })).toMatchObject([
    { path: 'Sub/Hub page.md', snippet: '«Hub»' },
  ]);
  // Sorted by path, "Entry 10.md" would stand before "Entry 2.md". The order expected here is the
  // one in which the pages were added.
  expect((await found('entry')).slice(0, 3)).toEqual(['Entry 0.md', 'Entry 1.md', 'Entry 2.md']);
  expect(await found('entry')).toHaveLength(20);
  expect(await found('hohle')).toEqual(['Höhle.md']);
});

test('a scope admits just what lies in its folders, before the limit cuts', async () => {
  // "Notes 2" begins like "Notes", and "_" would match any character in a LIKE pattern, so a loose
  // comparison would let in pages from the wrong folders.
  add({ 'Notes/a.md': 'rose', 'Notes 2/a.md': 'rose rose rose', 'N_tes/a.md': 'rose', 'Notes/Sub/b.md': 'rose' });
  expect((await found('rose', ['Notes/'])).toSorted()).toEqual(['Notes/Sub/b.md', 'Notes/a.md']);
  expect(await found('rose', ['N_tes', 'Notes/Sub'])).toHaveLength(2);
  // "Notes 2/a.md" has the word three times. If the limit were applied before the scope, that page
  // could take the only place and leave nothing.
  expect(await index.search('rose', 1, { folders: ['N_tes'] })).toHaveLength(1);
  expect(await found('rose', [])).toEqual([]);
  // A chain of 5001 conditions would go past SQLite's default expression depth of 1000, so the
  // folders have to reach the query in another form.
  expect(await found('rose', Array.from({ length: 5000 }, (_, at) => `Folder ${at}`).concat('N_tes'))).toHaveLength(1);
});

test('a very long body gets a plain preview around the longest word that occurs as it stands', async () => {
  const rest = 'x'.repeat(40_000);
  const preview = async (text: string, query = 'rose'): Promise<string | undefined> => {
    // The same path is written each time, so each call replaces the page of the call before.
    add({ 'long.md': text });
    return (await index.search(query))[0]?.snippet;
  };
  // The preview runs from 60 characters before the match to 140 after it. Here the match starts
  // the text, so only the end is cut: one blank and 139 x make the 140.
  expect(await preview(`123456789Rose ${rest}`, '123456789rose')).toBe(`«123456789Rose» ${'x'.repeat(139)} … `);
  expect(await preview(`12345678 Rose ${rest}`)).toBe(`12345678 «Rose» ${'x'.repeat(139)} … `);
  // The 60 blanks fill the space before the match, so the emoji falls outside and is left out
  // whole.
  expect(await preview(`😀${' '.repeat(60)}Rose ${rest}`)).toBe(` … ${' '.repeat(60)}«Rose» ${'x'.repeat(139)} … `);
  // "rose" is the longest word of the query, so it alone is marked. The 57 x and " a " make the 60
  // characters before it.
  expect(await preview(`${rest} a Rose.`, 'a rose')).toBe(` … ${'x'.repeat(57)} a «Rose».`);
  // The accent keeps "rose" from occurring as it stands, so the preview is the first 200
  // characters without a mark: "ròse", a blank and 195 x.
  expect(await preview(`ròse ${rest}`)).toBe(`ròse ${'x'.repeat(195)} … `);
});

test('the fields that others read without opening pages; what has the wrong shape is absent', async () => {
  add({
    'team:Memory/a.md': '---\ndescription: About\ntype: fact\noriginRunId: r1\nsources: [Notes, Plans]\n---\nBody',
    'team:Memory/b.md': '---\ndescription: 5\nsources: [1]\nicon: " "\nproject: { id: nope }\n---\nB',
    'team:Memory2/c.md': 'C',
    'Folder/Folder.md':
      '---\nicon: " star "\nagentNotes: " Write short. "\nproject: { id: prj_a1 }\ntags: [x, x, y]\n---\n',
  });
  // The second write replaces the row and gives it a later time, which puts it first in the list
  // of memories. A number is no description and no source, so both fields are null.
  index.upsertPage('team:Memory/b.md', '---\ndescription: 5\nsources: [1]\n---\nB', 2);
  const none = { description: null, memory_type: null, origin_run_id: null, memory_sources: null };
  // "team:Memory2" begins with the same letters but is another folder, so its page must be
  // missing.
  expect(index.memoriesUnder('team:Memory/')).toEqual([
    { path: 'team:Memory/b.md', body: 'B', ...none, mtime_ms: 2 },
    {
      path: 'team:Memory/a.md',
      body: 'Body',
      description: 'About',
      memory_type: 'fact',
      origin_run_id: 'r1',
      memory_sources: '["Notes","Plans"]',
      mtime_ms: 1,
    },
  ]);
  expect([...index.iconsByPath()]).toEqual([['Folder/Folder.md', 'star']]);
  expect([...index.agentNotesFor(['Folder/Folder.md', 'none.md', 'team:Memory/a.md'])]).toEqual([
    ['Folder/Folder.md', 'Write short.'],
  ]);
  expect(index.projectPages()).toEqual([{ path: 'Folder/Folder.md', projectId: 'prj_a1' }]);
  // The page lists x twice, but a tag is stored once for each page.
  expect(index.tagsOfPage('Folder/Folder.md').toSorted()).toEqual(['x', 'y']);
  add({ 'Z.md': '---\ntags: [y]\n---\n' });
  expect(index.pagesWithTag('y')).toEqual(['Folder/Folder.md', 'Z.md']);
  // The larger count goes first, so y stands before x in spite of the alphabet.
  expect(index.allTags()).toEqual([
    { tag: 'y', count: 2 },
    { tag: 'x', count: 1 },
  ]);
});

test('links lead to what stands there when they are read, also after moves', async () => {
  add({ 'a.md': '---\nicon: x\n---\n[[Later#Part|soon]] and [[a]]', 'b.md': '\n[[sub/later]] [[Later]]' });
  expect(await index.backlinksOf('sub/Later.md')).toEqual([]);
  // This page links to itself, which does not count as a backlink.
  add({ 'sub/Later.md': '[[Later]]' });
  const links = [
    { fromPath: 'a.md', target: 'Later#Part', line: 4 },
    { fromPath: 'b.md', target: 'sub/later', line: 2 },
    { fromPath: 'b.md', target: 'Later', line: 2 },
  ];
  expect(await index.backlinksOf('sub/Later.md')).toEqual(links);
  // The rename below has to remove this row first, since a path can have only one.
  add({ 'top.md': 'a row that its vanished file left' });
  index.renamePage('sub/Later.md', 'top.md');
  expect(await index.backlinksOf('sub/Later.md')).toEqual([]);
  expect(index.allDocumentPaths()).toEqual(['a.md', 'b.md', 'top.md']);
  index.renamePage('top.md', 'Later.md');
  // "Later#Part" and "Later" lead to the page at its new path, while "sub/later" names a folder
  // that it has left.
  expect(await index.backlinksOf('Later.md')).toHaveLength(2);
  expect(await found('vanished')).toEqual([]);
  expect((await found('Later'))[0]).toBe('Later.md');
});

test('a canvas is found by its words, and keeps them while its file cannot be read', async () => {
  index.upsertCanvas('Board.excalidraw', canvas('roses', 'thorns'), 1);
  // A lone brace is no canvas, so nothing is written: the words and the time 1 of the first call
  // both stay.
  index.upsertCanvas('Board.excalidraw', '{', 2);
  expect(await index.search('thorns')).toMatchObject([{ title: 'Board', snippet: 'roses\n«thorns»' }]);
  expect(index.knownMtime('Board.excalidraw')).toBe(1);
  expect(index.allPagePaths()).toEqual([]);
});

test('a rebuild reads what changed, forgets what went, and fails at the end for what it cannot read', async () => {
  const files = new FileStore(root);
  const write = (path: string, text: string): void => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  };
  write('Data/Notes/a.md', 'alpha');
  write('Data/b.excalidraw', canvas('beta'));
  write('Team/c.md', 'gamma');
  write('Data/d.txt', 'delta');
  // Four files were written, but the text file is no document. The second run finds no changed
  // times and reads nothing.
  expect(await index.rebuild(files)).toBe(3);
  expect(await index.rebuild(files)).toBe(0);
  expect(index.allDocumentPaths()).toEqual(['Notes/a.md', 'b.excalidraw', 'team:c.md']);

  write('Data/Notes/a.md', 'omega');
  // Two writes in quick succession might share a modification time, so a clearly different one is
  // set by hand.
  utimesSync(join(root, 'Data/Notes/a.md'), 5, 5);
  write('Data/new.md', 'epsilon');
  rmSync(join(root, 'Data/b.excalidraw'));
  // The changed page and the new one are read. The deleted canvas is forgotten without being
  // counted.
  expect(await index.rebuild(files)).toBe(2);
  expect(await Promise.all(['alpha', 'omega', 'beta', 'epsilon'].map((word) => found(word)))).toEqual([
    [],
    ['Notes/a.md'],
    [],
    ['new.md'],
  ]);
  index.upsertPage('new.md', 'zeta', 1);
  expect([await found('epsilon'), await found('zeta')]).toEqual([[], ['new.md']]);

  // Inherits from the real store but leads one page to a directory, which fails with EISDIR when
  // read. The time 9 differs from what is indexed, so every document counts as changed.
  const broken = Object.create(files, {
    abs: { value: (path: string) => (path === 'Notes/a.md' ? root : files.abs(path)) },
    listedOnDemand: { value: () => undefined },
    listDocumentsSync: { value: () => files.listDocumentsSync().map((entry) => ({ ...entry, mtimeMs: 9 })) },
  }) as FileStore;
  await expect(index.rebuild(broken)).rejects.toThrow('EISDIR');
  // The time 9 proves that this page was still indexed although the other one failed.
  expect(index.knownMtime('new.md')).toBe(9);
});

test('the graph joins files by the links between them, once each', async () => {
  mkdirSync(join(root, 'Data'));
  for (const name of ['a.md', 'b.md', 'pic.png', 'c.excalidraw']) writeFileSync(join(root, 'Data', name), '12');
  // The two links to b make one edge. The link of a.md to itself, the one that leads nowhere and
  // the one from a page without a file make none.
  add({ 'a.md': '[[b]] [[B]] [[a]] [[pic.png]] [[none]]', 'b.md': '[[c]]', 'gone.md': '[[a]]' });
  expect(await index.graph(new FileStore(root))).toEqual({
    nodes: [
      { path: 'a.md', title: 'a', size: 2 },
      { path: 'b.md', title: 'b', size: 2 },
      { path: 'c.excalidraw', title: 'c', fileType: 'canvas', size: 2 },
      { path: 'pic.png', title: 'pic.png', fileType: 'image', size: 2 },
    ],
    edges: [
      { from: 'a.md', to: 'b.md' },
      { from: 'b.md', to: 'c.excalidraw' },
      { from: 'a.md', to: 'pic.png' },
    ],
  });
});

test('in a large workspace others have their turn while a question is answered, by what is written until then', async () => {
  // One row with rowid 10000 is enough to make this workspace count as large.
  db.exec(`INSERT INTO pages (rowid, path, title, body, mtime_ms) VALUES (10000, 'Last.md', 'Last', 'rose', 1)`);
  add({ 'New.md': 'a rose' });
  expect((await found('rose')).toSorted()).toEqual(['Last.md', 'New.md']);
  let turns = 0;
  // The timer can fire only while this thread is free, so any turn at all shows that counting to a
  // million did not block it.
  const counting = setInterval(() => (turns += 1));
  const million = `WITH RECURSIVE counted (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM counted WHERE n < 1e6)`;
  expect(await index.slowQueries.all(`${million} SELECT count(*) AS count FROM counted`)).toEqual([{ count: 1e6 }]);
  clearInterval(counting);
  expect(turns).toBeGreaterThan(0);
  // The search by meaning asks there as well.
  expect(await index.slowQueries.all('SELECT vec_version() AS version')).toHaveLength(1);
});

test('a question that nobody waits for any more keeps no other waiting', async () => {
  db.exec(`INSERT INTO pages (rowid, path, title, body, mtime_ms) VALUES (10000, 'Last.md', 'Last', 'rose', 1)`);
  const outdated = new AbortController();
  // Counting to ten billion would far outlast the test, so the query can settle in time only if
  // the abort stops it.
  const counting = `WITH RECURSIVE counted (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM counted WHERE n < 1e10)`;
  const first = found('rose');
  const unwanted = index.slowQueries.all(`${counting} SELECT max(n) FROM counted`, [], outdated.signal);
  // The expectation is attached before the abort, so the rejection already has a handler when it
  // comes.
  const refused = expect(unwanted).rejects.toThrow('typed on');
  outdated.abort(new Error('typed on'));
  // Both the search begun before the long count and this one asked after it must be answered.
  expect(await found('ros')).toEqual(['Last.md']);
  expect(await first).toEqual(['Last.md']);
  await refused;
});

test('a large workspace is searched although its index is out of reach for a while', async () => {
  db.exec(`INSERT INTO pages (rowid, path, title, body, mtime_ms) VALUES (10000, 'Last.md', 'Last', 'rose', 1)`);
  const warned = vi.spyOn(console, 'warn').mockReturnValue();
  onTestFinished(() => warned.mockRestore());
  const file = db.location()!;
  // The open connection still has the file, but its path leads nowhere now, so no other connection
  // can be opened by it.
  renameSync(file, `${file}.away`);
  expect(await index.slowQueries.all('SELECT path FROM pages')).toEqual([{ path: 'Last.md' }]);
  renameSync(`${file}.away`, file);
  expect(await index.slowQueries.all('SELECT path FROM pages')).toEqual([{ path: 'Last.md' }]);
  // The query made while the file was away gives the one warning, and the one after its return
  // adds none.
  expect(warned).toHaveBeenCalledTimes(1);
});
