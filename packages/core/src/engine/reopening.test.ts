/*
 * Checks what the engine does when it opens a folder it has known before: which files it reads
 * again, and how it gets by with a damaged database. Each test gets its own temporary folder, and
 * shuts one engine down before the next opens on it.
 */
import {
  closeSync,
  mkdtempSync,
  openSync,
  readFileSync,
  statSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { beforeEach, expect, test, vi } from 'vitest';
import { Engine } from './engine.ts';

const ada = { kind: 'user', id: 'ada' } as const;
let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'reopening-'));
});
const open = (): Promise<Engine> => Engine.open(root, { userActor: ada });

test('the second start with 10,000 pages reads none that is unchanged', async () => {
  // The first start creates the Data folder that the loop writes into.
  await (await open()).shutdown();
  const pathOf = (at: number): string => join(root, 'Data', `${at}.md`);
  for (let at = 0; at < 10_000; at++) writeFileSync(pathOf(at), `page number${at}`);
  utimesSync(pathOf(7), 5, 5);
  await (await open()).shutdown();
  // Other words with the same date: only who reads the file would know them.
  for (const [at, seconds] of [
    [7, 5],
    [8, 6],
  ] as const) {
    writeFileSync(pathOf(at), 'rewritten');
    // Page 7 gets back the date it was indexed with, page 8 a new one. Only 8 is found afterwards,
    // although 7 also shrank from 12 characters to 9: the date alone decides.
    utimesSync(pathOf(at), seconds, seconds);
  }
  const again = await open();
  expect((await again.index.search('rewritten')).map(({ path }) => path)).toEqual(['8.md']);
  expect(await again.index.search('number9999')).toHaveLength(1);
  await again.shutdown();
});

test.each(['index.db', 'history.db'])('a folder opens although its %s is damaged inside', async (name) => {
  const quiet = vi.spyOn(console, 'error').mockReturnValue();
  const engine = await open();
  for (let at = 0; at < 50; at++) await engine.pageWrite(`${at}.md`, `findable ${'text '.repeat(500)}`, ada);
  await engine.shutdown();
  const path = join(root, '.corvelane', name);
  const db = new DatabaseSync(path);
  // Moves everything from the write-ahead log into the main file, so that the damage below hits
  // the real content.
  db.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  db.close();
  const file = openSync(path, 'r+');
  const { size } = statSync(path);
  // The first 32,768 bytes stay intact, header included, so the file still looks like a database
  // from outside.
  for (let at = 8 * 4096; at < size; at += 4096) writeSync(file, Buffer.alloc(4096, 'Z'), 0, 4096, at);
  closeSync(file);

  const again = await open();
  expect(await again.index.search('findable', 100)).toHaveLength(50);
  await again.pageWrite('0.md', 'written', ada);
  expect(readFileSync(join(root, 'Data/0.md'), 'utf8')).toBe('written');
  // The index can be built again from the pages; the history cannot, so only that file is kept
  // aside.
  expect(again.historySetAside).toEqual(name === 'history.db' ? expect.stringContaining('history.unreadable-') : null);
  await again.shutdown();
  quiet.mockRestore();
});
