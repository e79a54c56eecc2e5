import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { open, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { Engine } from '@corvelane/core/engine/engine';
import type { Actor } from '@corvelane/protocol';
import { FileStore } from '@corvelane/storage';
import { inTurns, timed, type Figure } from './figure.ts';
import { PAGES, writeLargeWorkspace } from './large-workspace.ts';

const ada: Actor = { kind: 'user', id: 'ada', displayName: 'Ada' };

/** The engine's work on a large workspace: the first index, finding nothing changed, a search, a write. */
export async function measureEngine(): Promise<Figure[]> {
  // Not the system's folder for temporary files, which may lie in memory, where syncing costs nothing.
  const root = mkdtempSync(join(import.meta.dirname, '../../dist/bench-'));
  try {
    writeLargeWorkspace(root);
    const bare = new DatabaseSync(join(root, 'bare.db'));
    filesBelow(join(root, 'Data')).forEach((path) => readFileSync(path)); // both find the files in the system's cache
    const bareIndexMs = await timed(() => fillBareTable(bare, join(root, 'Data')));
    let engine!: Engine;
    const firstIndexMs = await timed(async () => (engine = await Engine.open(root, { userActor: ada })));

    const files = new FileStore(root);
    const unchanged = await inTurns(
      9,
      () => engine.index.rebuild(files),
      () => filesBelow(join(root, 'Data')).forEach((path) => statSync(path)),
    );
    const query = bare.prepare(
      `SELECT path, snippet(words, 1, '', '', '…', 12) FROM words WHERE words MATCH ? ORDER BY rank LIMIT 20`,
    );
    const search = await inTurns(
      51,
      (round) => engine.index.search(`term${round}`),
      (round) => query.all(`"term${round}"*`),
    );
    const text = 'A page of two kilobytes. '.repeat(80);
    const write = await inTurns(
      41,
      (round) => engine.pageWrite(`Written.md`, `${text}${round}`, ada),
      (round) => writeBare(join(root, 'bare.md'), `${text}${round}`),
    );
    await engine.shutdown();
    bare.close();
    return [
      { name: `first index of ${PAGES} pages`, ms: firstIndexMs, bareMs: bareIndexMs, target: { times: 3 } },
      { name: 'finding that no page changed', ...unchanged, target: { times: 3 } },
      { name: 'a search', ...search, target: { times: 2 } },
      { name: 'a write', ...write, target: { times: 3 } },
    ];
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
}

function filesBelow(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) =>
    entry.isDirectory() ? filesBelow(join(folder, entry.name)) : join(folder, entry.name),
  );
}

function fillBareTable(db: DatabaseSync, folder: string): void {
  db.exec(`PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;
    CREATE VIRTUAL TABLE words USING fts5(path, body, tokenize='unicode61 remove_diacritics 2'); BEGIN`);
  const insert = db.prepare('INSERT INTO words (path, body) VALUES (?, ?)');
  for (const path of filesBelow(folder)) insert.run(path, readFileSync(path, 'utf8'));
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
