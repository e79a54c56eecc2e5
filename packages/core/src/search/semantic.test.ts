/*
 * Tests how pages are cut into chunks, how their vectors are staged, promoted, moved and searched,
 * and how two result lists are fused. Hashed n-grams stand in for a model, so the results are
 * repeatable. Each test starts with an empty database in a new folder. The embedder records its
 * batches in a shared list, by which tests tell what was embedded anew, and a shared hook lets
 * them act in the middle of an embedding.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openIndexDb } from '../db/index-db.ts';
import { chunkMarkdown } from './chunks.ts';
import { EmbedError, type Embedder } from './embedding/embedder.ts';
import { hashedNgrams } from './embedding/hashed-ngrams.ts';
import { fuseResults } from './fused-results.ts';
import { SemanticIndex } from './semantic.ts';

let db: DatabaseSync;
let asked: string[][];
/** Runs before each batch is embedded. */
let meanwhile: () => void;
let index: SemanticIndex;

const embedder = (space = 'small@64', dimensions = 64): Embedder => ({
  space,
  dimensions,
  embed: async (texts) => {
    // The hook runs before the batch is recorded, so a batch that fails here leaves no trace.
    meanwhile();
    asked.push([...texts]);
    return texts.map((text) => hashedNgrams(text, dimensions));
  },
});

beforeEach(() => {
  db = openIndexDb(mkdtempSync(join(tmpdir(), 'meaning-')));
  asked = [];
  meanwhile = () => undefined;
  index = new SemanticIndex(db, embedder());
});
afterEach(() => db.close());

const paths = async (query: string, folders?: string[]): Promise<string[]> =>
  (await index.search(query, 3, { folders })).map(({ path }) => path);
/** A page of so many chunks. */
const pageOf = (count: number, word = 'word'): string =>
  Array.from({ length: count }, (_, at) => `${word}${at} `.padEnd(900, '.')).join('\n\n');

test('a page is cut into whole paragraphs with the lines on which they begin', () => {
  const [a, b, c] = ['a', 'b', 'c'].map((letter) => letter.repeat(400));
  expect(chunkMarkdown(`---\ntitle: x\n---\n\n${a}\n\n\n${b}\n\n${c}\n`)).toEqual([
    { text: `${a}\n\n${b}`, line: 5 },
    { text: c, line: 10 },
  ]);
  // A single paragraph stays whole, however far it exceeds the usual size.
  expect(chunkMarkdown('x'.repeat(2000))).toHaveLength(1);
  expect(chunkMarkdown('---\ntitle: x\n---\n \n\n\n ')).toEqual([]);
  expect(chunkMarkdown('---\nno end')).toEqual([{ text: '---\nno end', line: 1 }]);
});

test('the nearest parts of pages are found, within a scope', async () => {
  // With no chunks stored, search answers before it embeds the query.
  expect(await index.search('garden')).toEqual([]);
  expect(asked).toEqual([]);
  await index.upsertPage('Notes/a.md', 'Sheds in gardens\n\nand flowers');
  await index.upsertPage('Notes 2/b.md', 'An unpaid invoice');
  await index.upsertPage('c.md', `The garden shed ${'with more words '.repeat(20)}`);
  expect((await paths('garden sheds'))[0]).toBe('Notes/a.md');
  expect(await paths('garden sheds', ['Notes 2/'])).toEqual(['Notes 2/b.md']);
  // An empty scope permits nothing, whereas an absent one permits everything.
  expect(await paths('garden sheds', [])).toEqual([]);
  const [hit] = await index.search('garden shed', 1, { folders: ['c.md'] });
  expect(hit).toMatchObject({ line: 1, distance: expect.any(Number) });
  // The text has over 300 characters, so the snippet is cut at 220 and trimmed before the
  // ellipsis.
  expect(hit?.snippet).toMatch(/^The garden shed with .*\S…$/);

  // Renaming onto an existing page replaces it: the old chunks of c.md go first.
  index.renamePage('Notes/a.md', 'c.md');
  expect(index.indexedPaths()).toEqual(['Notes 2/b.md', 'c.md']);
  expect((await index.search('garden sheds'))[0]).toMatchObject({
    path: 'c.md',
    snippet: 'Sheds in gardens\n\nand flowers',
  });
  index.removePage('c.md');
  expect(await paths('garden sheds')).toEqual(['Notes 2/b.md']);
});

test('only changed text is embedded; a page without text counts as indexed', async () => {
  for (const text of ['one', 'one', '---\na: 1\n---\none', '---\na: 1\n---\n']) {
    expect(await index.upsertPage('a.md', text)).toBe(true);
  }
  // The second text is unchanged and skipped. The third differs in its frontmatter alone, which
  // the fingerprint covers, so the same chunk is embedded again. The fourth has no chunks and is
  // promoted empty.
  expect(asked).toEqual([['one'], ['one']]);
  expect(index.indexedPaths()).toEqual(['a.md']);
  expect(await index.search('one')).toEqual([]);
});

test('a stopped page keeps its old vectors and goes on where it stopped, unless its text changed', async () => {
  await index.upsertPage('a.md', 'before');
  const stopAfter = async (batches: number, text: string): Promise<void> => {
    const stop = new AbortController();
    let left = batches;
    meanwhile = () => {
      left -= 1;
      // The signal fires while the last of the wanted batches is being embedded, and that batch is
      // still kept.
      if (left === 0) stop.abort();
    };
    await expect(index.upsertPage('a.md', text, { signal: stop.signal })).rejects.toMatchObject({
      code: 'EMBED_CANCELLED',
    });
    meanwhile = () => undefined;
    asked = [];
  };
  const text = pageOf(70);
  await stopAfter(2, text);
  expect((await index.search('before'))[0]?.snippet).toBe('before');
  asked = [];
  // A new index on the same database shows that the staged chunks do not depend on memory.
  index = new SemanticIndex(db, embedder());
  expect(await index.upsertPage('a.md', text)).toBe(true);
  // Two batches of 16 were kept, so chunks 0 to 31 are skipped and 38 of the 70 remain.
  expect(asked.map((batch) => batch.length)).toEqual([16, 16, 6]);
  expect(asked[0]?.[0]).toContain('word32 ');
  expect(db.prepare('SELECT count(*) AS n FROM chunks').get()).toMatchObject({ n: 70 });

  await stopAfter(2, pageOf(40, 'other'));
  await index.upsertPage('a.md', pageOf(33, 'changed'));
  // Another text has another fingerprint, so nothing is resumed. Had the 32 staged chunks counted,
  // only one of these 33 would have been embedded.
  expect(asked.map((batch) => batch.length)).toEqual([16, 16, 1]);
  expect(db.prepare("SELECT count(*) AS n FROM chunks WHERE text LIKE 'changed%'").get()).toMatchObject({ n: 33 });
});

test('a page that is written again, moves or goes while it is embedded', async () => {
  // The second call starts before the first batch of the first is stored. The first then finds its
  // page taken over, stores nothing and still answers true.
  const both = [index.upsertPage('a.md', pageOf(20, 'old')), index.upsertPage('a.md', 'newest')];
  expect(await Promise.all(both)).toEqual([true, true]);
  expect((await index.search('old1', 9)).map(({ snippet }) => snippet)).toEqual(['newest']);

  // The page moves before its only batch is staged, and the vectors must follow it to the new
  // path.
  meanwhile = () => index.renamePage('b.md', 'c.md');
  await index.upsertPage('b.md', 'moving');
  meanwhile = () => index.removePage('d.md');
  await index.upsertPage('d.md', 'going');
  expect(index.indexedPaths()).toEqual(['a.md', 'c.md']);
  expect(db.prepare('SELECT count(*) AS n FROM chunk_staging').get()).toMatchObject({ n: 0 });
});

test('another model starts with no vectors, whatever their width', async () => {
  await index.upsertPage('a.md', 'one');
  // A different space empties the tables and makes the vector table anew with 128 dimensions.
  index = new SemanticIndex(db, embedder('large@128', 128));
  expect(index.indexedPaths()).toEqual([]);
  expect(await index.upsertPage('a.md', 'one')).toBe(true);
  expect(await paths('one')).toEqual(['a.md']);
});

test('failures leave search by meaning empty and say that it is unavailable', async () => {
  const quiet = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  await index.upsertPage('a.md', 'one');
  meanwhile = () => {
    throw new EmbedError('EMBED_WORKER_GONE', 'gone');
  };
  expect(await index.search('one')).toEqual([]);
  expect(await index.upsertPage('a.md', 'two')).toBe(false);
  expect(index.available).toBe(false);
  meanwhile = () => undefined;
  // The tables are set up already, so an earlier failure does not keep the page from being tried
  // again.
  expect(await index.upsertPage('a.md', 'two')).toBe(true);

  const bare = new SemanticIndex(db, embedder('bad@0', 0));
  // The order matters: availability is read after the set-up has failed on a vector of no width.
  expect([bare.init(), bare.available, await bare.upsertPage('b.md', 'x')]).toEqual([false, false, false]);
  quiet.mockRestore();
});

test('fused results lead with what both searches rank high', () => {
  const hit = (path: string, snippet: string) => ({ path, snippet, title: path, score: 1 });
  const byWords = [hit('a', 'words'), hit('b', 'words')];
  const byMeaning = [hit('c', 'meaning'), hit('b', 'meaning'), hit('c', 'again')];
  // With k = 60, c scores 1/61 + 1/63 ≈ 0.03227, just above b with 2/62 ≈ 0.03226, and a has 1/61.
  // The second c adds to the score but does not replace the first snippet.
  expect(fuseResults(byWords, byMeaning).map(({ path, snippet }) => `${path} ${snippet}`)).toEqual([
    'c meaning',
    'b words',
    'a words',
  ]);
  // Both score 1/61, and the stable sort leaves the hit found by words in front.
  expect(fuseResults([hit('a', '')], [hit('b', '')]).map(({ path }) => path)).toEqual(['a', 'b']);
});
