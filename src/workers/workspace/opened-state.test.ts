/*
 * Checks OpenedState against real files: what a new start reads back after many changes, and what
 * remains when reading or writing fails. Changes only reach the file some time later, so `flush`
 * comes before each look at it.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { OpenedState } from './opened-state.ts';
import { newFolder } from '../test/running-engine.ts';

const at = '2026-01-01T00:00:00.000Z';

test('marks survive, however many are set at once', async () => {
  const root = newFolder();
  const opened = await OpenedState.open(root);
  opened.markAll(Object.fromEntries(Array.from({ length: 500 }, (_, i) => [`${i}.md`, at])));
  for (let i = 1; i < 500; i++) opened.removed(`${i}.md`);
  opened.moved('0.md', 'Zero.md');
  // A page without a mark gives none to its new name.
  opened.moved('none.md', 'other.md');
  await opened.flush();
  // Every plain object inherits a `constructor`, so a page of that name must count as a key of its
  // own.
  opened.mark('constructor', at);
  await opened.flush();
  const file = join(root, '.corvelane/opened.json');
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ v: 1, opened: { 'Zero.md': at, constructor: at } });
  expect({ ...(await OpenedState.open(root)).all() }).toEqual({ 'Zero.md': at, constructor: at });
});

test('a file that cannot be read costs the marks alone, and one that cannot be written a line in the log', async () => {
  const root = newFolder();
  const file = join(root, '.corvelane/opened.json');
  mkdirSync(join(root, '.corvelane'));
  writeFileSync(file, '{"v":1,"opened":{},"mood":"calm"}');
  const opened = await OpenedState.open(root);
  expect(opened.all()).toEqual({});
  expect(existsSync(`${file}.bad`)).toBe(true);

  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // The refused file was moved to `.bad`, which frees its path for a folder that makes the next
  // write fail.
  mkdirSync(file);
  opened.mark('a.md', at);
  await opened.flush();
  expect(log.mock.calls[0]?.[0]).toBe('this machine could not store which pages you have opened');
  log.mockRestore();
  expect(opened.all()).toEqual({ 'a.md': at });
});
