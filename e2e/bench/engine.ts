/*
 * Times the engine against bare SQLite and file work that does a comparable job on the same large
 * workspace. `measureEngine` prepares the folder, one engine and one bare database, which the
 * measures share. The first index leaves both filled with words, then vectors are added to each,
 * and only then can searches be compared. Each figure pairs the engine's time with the bare one
 * and says how many times as long it may take.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { Engine } from '@corvelane/core/engine/engine';
import { chunkMarkdown } from '@corvelane/core/search/chunks';
import type { Embedder } from '@corvelane/core/search/embedding/embedder';
import { hashedNgrams } from '@corvelane/core/search/embedding/hashed-ngrams';
import { workerEmbedder } from '@corvelane/core/search/embedding/worker-embedder';
import { backfillSemantic } from '@corvelane/core/search/workspace-search';
import { load as loadVectorExtension } from 'sqlite-vec';
import { writeBare } from './bare-write.ts';
import { inTurns, median, type Figure } from './figure.ts';
import { filesBelow, PAGES, wordAt, writeLargeWorkspace } from './large-workspace.ts';
import { ada, folderOnDisk } from './on-disk.ts';

/** The engine's work on a large workspace: the first index, finding nothing changed, a search, a write. */
export async function measureEngine(): Promise<Figure[]> {
  const root = folderOnDisk();
  const embedder = workerEmbedder(join(import.meta.dirname, '../../src/workers/embedder.worker.ts'), {
    allowDownload: false,
  });
  // Replaced in every round of the first index; the database of the last round stays and serves
  // the searches.
  let bare = bareDatabase(root);
  try {
    writeLargeWorkspace(root);
    filesBelow(join(root, 'Data')).forEach((path) => readFileSync(path)); // both find the files in the system's cache
    // Both sides begin each round with nothing: `indexAnew` deletes the engine's folder, and the
    // bare database is closed before its files are removed and made again.
    const firstIndex = await inTurns(
      5,
      () => indexAnew(root),
      () => {
        bare.close();
        bare = bareDatabase(root);
        fillBareTable(bare, join(root, 'Data'));
      },
    );
    const engine = await Engine.open(root, { userActor: ada, embedder });
    // With pages left out, the engine would search fewer vectors than the bare table holds, and
    // the comparison would flatter it.
    if ((await backfillSemantic(engine)) !== PAGES) throw new Error('Not every page can be found by its meaning.');
    const chunks = filesBelow(join(root, 'Data')).flatMap((path) => chunkMarkdown(readFileSync(path, 'utf8')));
    fillBareVectors(bare, chunks.length, embedder.dimensions);

    // The entries are worked out from top to bottom. The write stands last because it adds a page,
    // which a second start would have to index and a search would have to pass.
    const figures = [
      { name: `first index of ${PAGES} pages`, ...firstIndex, target: { times: 2.5 } },
      measureSecondStart(root),
      ...(await measureSearch(engine, bare, embedder.dimensions)),
      await measureWrite(engine, embedder),
    ];
    await engine.shutdown();
    return figures;
  } finally {
    bare.close();
    await embedder.dispose();
    rmSync(root, { recursive: true, force: true });
  }
}

function bareDatabase(root: string): DatabaseSync {
  const path = join(root, 'bare.db');
  // SQLite keeps its log and shared memory beside the database. They go with it, or a new database
  // could meet the log of an old one.
  for (const suffix of ['', '-wal', '-shm']) rmSync(path + suffix, { force: true });
  return new DatabaseSync(path, { allowExtension: true });
}

/**
 * Opens without an embedder, so the first index covers the words alone. The shutdown is part of
 * the time.
 */
async function indexAnew(root: string): Promise<void> {
  rmSync(join(root, '.corvelane'), { recursive: true, force: true });
  await (await Engine.open(root, { userActor: ada })).shutdown();
}

/** Each in a new process: at a start nothing is compiled yet, and the database has read none of its pages. */
function measureSecondStart(root: string): Figure {
  const run = (...args: string[]): number =>
    Number(execFileSync(process.execPath, [join(import.meta.dirname, 'second-start.ts'), root, ...args]));
  // Who goes first changes from round to round, so neither side gains from the other having warmed
  // the system. Even rounds run the bare side first and are then turned round: `[40, 50]` becomes
  // `[50, 40]`, so the engine's time always comes first.
  const times = [1, 2, 3, 4, 5].map((round) => (round % 2 ? [run(), run('bare')] : [run('bare'), run()].toReversed()));
  return {
    name: 'finding at the second start that no page changed',
    ms: median(times.map(([ms = 0]) => ms)),
    bareMs: median(times.map(([, bareMs = 0]) => bareMs)),
    target: { times: 1.5 },
  };
}

/** A person's search asks for words and for meaning. The words stand alone too, or the slower half would hide them. */
async function measureSearch(engine: Engine, bare: DatabaseSync, dimensions: number): Promise<Figure[]> {
  // Ranks the pages and cuts an excerpt of up to 12 tokens from the body, so the bare side does
  // more than look up matches.
  const words = bare.prepare(
    `SELECT path, snippet(words, 1, '', '', '…', 12) FROM words WHERE words MATCH ? ORDER BY rank LIMIT 20`,
  );
  const near = bare.prepare('SELECT rowid, distance FROM vectors WHERE embedding MATCH ? AND k = 20');
  // Words that a few dozen pages say.
  const queryOf = (round: number): string => wordAt(5000 + 97 * round);
  // The quotes make FTS5 take the word as text and not as syntax, and the star also matches words
  // that begin with it. Each round asks for another word, 97 places further on.
  const byWords = await inTurns(
    51,
    (round) => engine.index.search(queryOf(round)),
    (round) => words.all(`"${queryOf(round)}"*`),
  );
  const whole = await inTurns(
    51,
    (round) => engine.search(queryOf(round)),
    (round) => [words.all(`"${queryOf(round)}"*`), near.all(hashedNgrams(queryOf(round), dimensions))],
  );
  return [
    { name: 'a search by words', ...byWords, target: { times: 2 } },
    { name: 'a search by words and meaning', ...whole, target: { times: 2 } },
  ];
}

async function measureWrite(engine: Engine, embedder: Embedder): Promise<Figure> {
  // 25 characters 80 times make 2000. The round at the end makes each text differ from the one
  // before, so no write finds its page unchanged.
  const textOf = (round: number): string => `${'A page of two kilobytes. '.repeat(80)}${round}`;
  const write = await inTurns(
    101,
    (round) => engine.pageWrite('Written.md', textOf(round), ada),
    (round) => writeBare(join(engine.root, 'bare.md'), textOf(round)),
    // Answered after the page's own text, which the write has sent to be embedded.
    () => embedder.embed(['']),
  );
  return { name: 'a write', ...write, target: { times: 3 } };
}

function fillBareTable(db: DatabaseSync, folder: string): void {
  // The journal mode has to be set before `BEGIN`, as SQLite does not change it inside a
  // transaction. One transaction then holds all the inserts, or the time would mostly be that of
  // committing them.
  db.exec(`PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;
    CREATE VIRTUAL TABLE words USING fts5(path, body, tokenize='unicode61 remove_diacritics 2'); BEGIN`);
  const insert = db.prepare('INSERT INTO words (path, body) VALUES (?, ?)');
  for (const path of filesBelow(folder)) insert.run(path, readFileSync(path, 'utf8'));
  db.exec('COMMIT');
}

/** As many vectors as the engine has. How long the nearest take to find does not depend on what they say. */
function fillBareVectors(db: DatabaseSync, count: number, dimensions: number): void {
  // The `vec0` table type comes from this extension, so it is loaded first; the database was
  // opened with `allowExtension` for it.
  loadVectorExtension(db);
  db.exec(`CREATE VIRTUAL TABLE vectors USING vec0 (embedding float[${dimensions}]); BEGIN`);
  const insert = db.prepare('INSERT INTO vectors (embedding) VALUES (?)');
  for (let at = 0; at < count; at++) insert.run(hashedNgrams(`text ${at}`, dimensions));
  db.exec('COMMIT');
}
