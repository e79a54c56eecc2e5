/*
 * Exercises the journal of moves on a real temporary folder, new for each test, and at the end the
 * record of opened pages, which is kept in memory. A stop of the program is imitated by a second
 * journal object on the same folder, which can know only what the files hold. Console errors are
 * caught, so that the tests can compare the messages.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { uuidV7 } from '@corvelane/protocol/util/uuid';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { memoryOpenedPages } from '../workspace/opened-pages.ts';
import { alreadyRewritten, MovePlans, type MovePlanRecord } from './journal.ts';

let root: string;
let folder: string;
let plans: MovePlans;
const log = vi.spyOn(console, 'error');

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'moves-'));
  folder = join(root, '.corvelane/moves');
  plans = new MovePlans(root);
  // Forgets earlier calls, as one test compares the whole list, and keeps expected errors out of
  // the output.
  log.mockReset().mockReturnValue();
});
afterEach(() => void log.mockReset());

const plan: MovePlanRecord = {
  version: 1,
  moves: [['a.md', 'b.md']],
  fileMoves: [['a.md', 'b.md']],
  prePaths: ['a.md', 'c.md'],
  actor: { kind: 'user', id: 'me' },
};

test('a move can be finished after a stop', async () => {
  expect(await plans.list()).toEqual([]);
  const id = await plans.write(plan);
  await plans.begin(id, 'b.md', 'new text', true);
  await plans.done(id, 'b.md');
  await plans.begin(id, 'c.md', 'new text', false);
  // A line cut off in the middle, as a stop during writing leaves it, must not spoil the entries
  // before it.
  writeFileSync(join(folder, `${id}.log`), '{"begin":"d.md","ha', { flag: 'a' });
  expect(readFileSync(join(folder, `${id}.json`), 'utf8')).toBe(JSON.stringify(plan));

  const [pending, ...others] = await new MovePlans(root).list();
  expect(others).toEqual([]);
  expect(pending).toMatchObject({ id, plan });
  // A page that is done counts as rewritten even if edited since. One merely begun counts only
  // while its text equals the announced one, and "d.md", known from the torn line alone, does not
  // count.
  const rewritten = (path: string, text: string): boolean => alreadyRewritten(pending!.progress.get(path), text);
  expect([
    rewritten('b.md', 'edited since'),
    rewritten('c.md', 'new text'),
    rewritten('c.md', 'old text'),
    rewritten('d.md', ''),
  ]).toEqual([true, true, false, false]);
  await plans.done(id, 'c.md');
  expect((await plans.progress(id)).get('c.md')).toBe('done');
  await plans.finish(id);
  expect(readdirSync(folder)).toEqual([]);
});

test('moves come back oldest first, without what cannot be used', async () => {
  // The ids carry their time, so their order is the order of age; the files are written newer
  // first to show that.
  const [older, newer, broken, later, alone] = [1, 2, 3, 4, 5].map((time) => uuidV7(time));
  // Leaves an empty folder behind, which the direct writes below need.
  await plans.remove(await plans.write(plan));
  for (const id of [newer, older]) writeFileSync(join(folder, `${id}.json`), JSON.stringify(plan));
  writeFileSync(join(folder, `${broken}.json`), '{');
  writeFileSync(join(folder, `${later}.json`), JSON.stringify({ ...plan, version: 2 }));
  for (const id of [broken, alone]) writeFileSync(join(folder, `${id}.log`), '');
  expect((await plans.list()).map(({ id }) => id)).toEqual([older, newer]);
  expect(readdirSync(folder)).toEqual([`${older}.json`, `${newer}.json`]);
  // The log beside the broken move goes without a message of its own.
  expect(log.mock.calls).toEqual([
    [`.corvelane/moves/${broken}.json could not be read; removed`],
    [`.corvelane/moves/${later}.json could not be read; removed`],
    [`.corvelane/moves/${alone}.log has no move beside it; removed`],
  ]);
});

test('a move that cannot be noted is refused in plain words', async () => {
  // A file stands where the folder would have to be, so nothing can be created below it.
  writeFileSync(join(root, '.corvelane'), '');
  await expect(plans.write(plan)).rejects.toMatchObject({
    message: 'Corvelane could not complete this request.',
    code: 'internal',
  });
  expect(log).toHaveBeenCalledWith('a move could not be noted in .corvelane/moves', expect.any(Error));
  // Finishing an unknown move is no error, even without a folder.
  await plans.finish(uuidV7());
  expect(existsSync(folder)).toBe(false);
});

test('opened pages follow their moves', () => {
  const opened = memoryOpenedPages();
  opened.markAll({ 'a.md': '1', 'b.md': '2' });
  // Taken before the changes, to show that an answer already given does not change with them.
  const before = opened.all();
  opened.moved('none.md', 'b.md');
  opened.moved('a.md', 'b.md');
  // Ordinary objects inherit this name, so a lookup after the removal would find something if the
  // record had their prototype.
  opened.mark('constructor', '3');
  opened.removed('constructor');
  expect({ ...before }).toEqual({ 'a.md': '1', 'b.md': '2' });
  expect({ ...opened.all() }).toEqual({ 'b.md': '1' });
  expect(opened.all()['constructor']).toBeUndefined();
});
