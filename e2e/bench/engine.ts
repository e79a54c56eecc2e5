import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { open, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { Engine } from '@corvelane/core/engine/engine';
import type { Embedder } from '@corvelane/core/search/embedding/embedder';
import { hashedNgrams } from '@corvelane/core/search/embedding/hashed-ngrams';
import { workerEmbedder } from '@corvelane/core/search/embedding/worker-embedder';
import { backfillSemantic } from '@corvelane/core/search/workspace-search';
import type { Actor } from '@corvelane/protocol';
import { load as loadVectorExtension } from 'sqlite-vec';
import { inTurns, median, timed, type Figure } from './figure.ts';
import { filesBelow, PAGES, writeLargeWorkspace } from './large-workspace.ts';

const ada: Actor = { kind: 'user', id: 'ada', displayName: 'Ada' };
// Not the system's folder for temporary files, which may lie in memory, where syncing costs nothing.
const ON_DISK = join(import.meta.dirname, '../../dist');

/** The engine's work on a large workspace: the first index, finding nothing changed, a search, a write. */
export async function measureEngine(): Promise<Figure[]> {
  mkdirSync(ON_DISK, { recursive: true });
  const root = mkdtempSync(join(ON_DISK, 'bench-'));
  const embedder = workerEmbedder(join(import.meta.dirname, '../../src/workers/embedder.worker.ts'), {
    allowDownload: false,
  });
  const bare = new DatabaseSync(join(root, 'bare.db'), { allowExtension: true });
  try {
    writeLargeWorkspace(root);
    filesBelow(join(root, 'Data')).forEach((path) => readFileSync(path)); // both find the files in the system's cache
    const bareMs = await timed(() => fillBareTable(bare, join(root, 'Data')));
    let engine!: Engine;
    const ms = await timed(async () => (engine = await Engine.open(root, { userActor: ada, embedder })));
    if ((await backfillSemantic(engine)) !== PAGES) throw new Error('Not every page can be found by its meaning.');
    fillBareVectors(bare, embedder.dimensions);

    const figures = [
      { name: `first index of ${PAGES} pages`, ms, bareMs, target: { times: 3 } },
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

/** Each in a new process: at a start nothing is compiled yet, and the database has read none of its pages. */
function measureSecondStart(root: string): Figure {
  const run = (...args: string[]): number =>
    Number(execFileSync(process.execPath, [join(import.meta.dirname, 'second-start.ts'), root, ...args]));
  const times = [1, 2, 3].map(() => ({ ms: run(), bareMs: run('bare') }));
  return {
    name: 'finding at the second start that no page changed',
    ms: median(times.map(({ ms }) => ms)),
    bareMs: median(times.map(({ bareMs }) => bareMs)),
    target: { times: 3 },
  };
}

/** A person's search asks for words and for meaning. The words stand alone too, or the slower half would hide them. */
async function measureSearch(engine: Engine, bare: DatabaseSync, dimensions: number): Promise<Figure[]> {
  const words = bare.prepare(
    `SELECT path, snippet(words, 1, '', '', '…', 12) FROM words WHERE words MATCH ? ORDER BY rank LIMIT 20`,
  );
  const near = bare.prepare('SELECT rowid, distance FROM vectors WHERE embedding MATCH ? AND k = 20');
  const byWords = await inTurns(
    51,
    (round) => engine.index.search(`term${round}`),
    (round) => words.all(`"term${round}"*`),
  );
  const whole = await inTurns(
    51,
    (round) => engine.search(`term${round}`),
    (round) => [words.all(`"term${round}"*`), near.all(hashedNgrams(`term${round}`, dimensions))],
  );
  return [
    { name: 'a search by words', ...byWords, target: { times: 2 } },
    { name: 'a search by words and meaning', ...whole, target: { times: 2 } },
  ];
}

async function measureWrite(engine: Engine, embedder: Embedder): Promise<Figure> {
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
  db.exec(`PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;
    CREATE VIRTUAL TABLE words USING fts5(path, body, tokenize='unicode61 remove_diacritics 2'); BEGIN`);
  const insert = db.prepare('INSERT INTO words (path, body) VALUES (?, ?)');
  for (const path of filesBelow(folder)) insert.run(path, readFileSync(path, 'utf8'));
  db.exec('COMMIT');
}

/** One vector for each page. How long the nearest take to find does not depend on what they say. */
function fillBareVectors(db: DatabaseSync, dimensions: number): void {
  loadVectorExtension(db);
  db.exec(`CREATE VIRTUAL TABLE vectors USING vec0 (embedding float[${dimensions}]); BEGIN`);
  const insert = db.prepare('INSERT INTO vectors (embedding) VALUES (?)');
  for (let page = 0; page < PAGES; page++) insert.run(hashedNgrams(`page ${page}`, dimensions));
  db.exec('COMMIT');
}

/** The least that survives a power loss: the text synced, then its name. */
async function writeBare(path: string, text: string): Promise<void> {
  const file = await open(`${path}.tmp`, 'w');
  await file.writeFile(text);
  await file.sync();
  await file.close();
  await rename(`${path}.tmp`, path);
  const folder = await open(join(path, '..'), 'r');
  await folder.sync();
  await folder.close();
}
