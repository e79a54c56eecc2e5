/*
 * Runs the store against real files in a temporary folder, from a missing file through updates,
 * upgrades and refusals. Each test opens its store on the path that the hook has just made, and
 * then compares what the store answers with what lies on disk.
 */
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { record, z } from '@corvelane/protocol';
import { versionedJsonStore } from './versioned-store.ts';

let filePath: string;
const schema = record({ v: z.literal(3), names: z.array(z.string()) });
const open = (upgrades?: Record<number, (old: Record<string, unknown>) => Record<string, unknown>>) =>
  versionedJsonStore({
    filePath,
    schema,
    format: { key: 'v', version: 3, ...(upgrades && { upgrades }) },
    fresh: () => ({ v: 3 as const, names: [] }),
  });

beforeEach(() => {
  // A new folder each time, so neither a state file nor a ".bad" one is left from an earlier test.
  filePath = join(mkdtempSync(join(tmpdir(), 'store-')), 'state.json');
});

test('a document is made by its first update, not by reading', async () => {
  const store = open();
  expect(await store.read()).toEqual({ v: 3, names: [] });
  expect(await store.update(() => ({ result: 1 }))).toBe(1);
  expect(existsSync(filePath)).toBe(false);
  // The updates start together, yet each must read what the one before it wrote; without the lock,
  // names would be lost.
  await Promise.all(
    ['a', 'b', 'c'].map((name) =>
      store.update(async (old) => ({ write: { ...old, names: [...old.names, name] }, result: null })),
    ),
  );
  expect(readFileSync(filePath, 'utf8')).toBe(`${JSON.stringify({ v: 3, names: ['a', 'b', 'c'] }, null, 2)}\n`);
});

test('a refused document leaves the file and the next update can run', async () => {
  const store = open();
  await store.update(() => ({ write: { v: 3, names: ['a'] }, result: null }));
  // The cast gets the number past the compiler, so that the schema check before the write has to
  // refuse it.
  const bad = store.update(() => ({ write: { v: 3, names: [1 as never] }, result: null }));
  await expect(bad).rejects.toMatchObject({ code: 'invalid_store_file' });
  expect(await store.update(({ names }) => ({ result: names }))).toEqual(['a']);
});

// The last column tells whether the file is set aside. In "every step" the document has no "v" and
// counts as version 0; the steps never set it, as the upgrade itself stamps 1, 2 and 3.
test.each([
  ['not JSON', '{', undefined, [], true],
  ['a missing step', '{"v":1,"names":["x"]}', { 2: (old) => old }, [], true],
  ['a step that fails', '{"v":2,"names":["x"]}', { 2: () => null as never }, [], true],
  ['every step', '{"old":"x"}', { 0: (o) => ({ names: [o['old']] }), 1: (o) => o, 2: (o) => o }, ['x'], false],
] satisfies [
  string,
  string,
  Record<number, (o: Record<string, unknown>) => Record<string, unknown>> | undefined,
  string[],
  boolean,
][])('an older or unusable file: %s', async (_case, text, upgrades, names, aside) => {
  writeFileSync(filePath, text);
  const store = open(upgrades);
  // Both reads may meet the bad file, but the second looks again under the lock and must not fail
  // once it is gone.
  const [first, second] = await Promise.all([store.read(), store.read()]);
  expect([first.names, second.names]).toEqual([names, names]);
  expect(existsSync(`${filePath}.bad`)).toBe(aside);
});

test("a newer version's file is refused and stays as it is", async () => {
  // These names would fail the schema too, so the version has to be judged first, or the file
  // would be set aside.
  writeFileSync(filePath, '{"v":4,"names":{}}');
  await expect(open().read()).rejects.toMatchObject({ code: 'written-by-newer-app', found: 4, known: 3 });
  await expect(open().update(() => ({ result: 0 }))).rejects.toThrow(
    `${filePath} is at version 4; this build reads up to version 3`,
  );
  expect(readFileSync(filePath, 'utf8')).toBe('{"v":4,"names":{}}');
});
