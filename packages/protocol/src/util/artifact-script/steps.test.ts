/*
 * Checks what the helper does through the bridge: steps in their order, changing, creating and
 * reading pages, watching, the stored state and typed drafts. Each test builds a workspace in
 * memory whose bridge logs its calls and refuses those the test names, and loads a helper of its
 * own onto it, so queues and drafts are not shared between tests. The clock is faked, and the
 * tests move it by hand to pass the minutes that paced reading waits for.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ArtifactHelper, loadHelper, type StepTools } from './load-helper.ts';

/** A workspace behind the bridge, which refuses what the test names and lists its calls. */
function workspace(pages: Record<string, string> = {}, state = '') {
  const calls: string[] = [];
  // Holds calls in the same wording as the log, such as "write locked.md".
  const refused = new Set<string>();
  const watchers = new Set<(path: string) => void>();
  const answer = <T>(call: string, result: () => T): Promise<T> => {
    calls.push(call);
    // Running the result inside then turns an error it throws into a rejection, and no answer
    // arrives at once.
    return refused.has(call) ? Promise.reject(new Error(`${call} was refused.`)) : Promise.resolve().then(result);
  };
  const readPage = (path: string) => {
    // Asks for the key and not the text, because an empty page is still a page.
    if (!Object.hasOwn(pages, path)) throw new Error('There is no such page.');
    return { path, markdown: pages[path], frontmatter: {} };
  };
  // A path counts as below itself, so listing a page's own path finds it. Creating relies on this
  // for pages that the folder's listing leaves out.
  const isBelow = (path: string, folder: string) =>
    !folder || path === folder || path.startsWith(`${folder.replace(/\/+$/, '')}/`);
  const cvl = {
    readPage: (path: string) => answer(`read ${path}`, () => readPage(path)),
    // The listing stops at 500 paths, in the order in which the pages were added.
    listPages: (folder: string) =>
      answer(`list ${folder}`, () =>
        Object.keys(pages)
          .filter((path) => isBelow(path, folder))
          .slice(0, 500),
      ),
    write: (path: string, text: string) => answer(`write ${path}`, () => void (pages[path] = text)),
    watch: (_: string[], listener: (path: string) => void) => {
      watchers.add(listener);
      return () => watchers.delete(listener);
    },
    state: {
      get: () => answer('get state', () => state),
      set: (text: string) => answer('set state', () => void (state = text)),
    },
  };
  const notify = (path: string): void => watchers.forEach((listener) => listener(path));
  // The state is replaced on each write, so a function has to fetch it, while pages stays one
  // object that can be read directly.
  return { pages, calls, refused, notify, stored: () => state, helper: loadHelper({ cvl }) };
}
/**
 * Without a key the step cannot be taken for one that is already waiting.
 */
const inStep = <T>(helper: ArtifactHelper, step: (tools: StepTools) => T | Promise<T>): Promise<T> =>
  helper.act(null, step);
const notes = (count: number): Record<string, string> =>
  Object.fromEntries(Array.from({ length: count }, (_, at) => [`Notes/${at}.md`, `${at}`]));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('steps run one after another, and one of a key at a time', async () => {
  const { helper } = workspace();
  const log: string[] = [];
  const step = (name: string) => async () => {
    log.push(`${name} begins`);
    // Gives up control in the middle, so that steps running side by side would mix their entries
    // in the log.
    await Promise.resolve();
    log.push(`${name} ends`);
    return name;
  };
  const first = helper.act('save', step('first'));
  // The waiting step's own promise comes back, and the second function never runs.
  expect(helper.act('save', step('dropped'))).toBe(first);
  // A step that fails must not hold up the one queued behind it.
  const failing = helper.act(1, () => Promise.reject(new Error('no')));
  const last = helper.act(null, step('last'));
  await expect(failing).rejects.toThrow('no');
  // By now the first step has ended and freed its key, so "again" runs as a new step.
  expect([await first, await last, await helper.act('save', step('again'))]).toEqual(['first', 'last', 'again']);
  expect(log).toEqual(['first', 'last', 'again'].flatMap((name) => [`${name} begins`, `${name} ends`]));
});

test('a step ends when the calls that it started have ended', async () => {
  const { helper, pages } = workspace({ 'a.md': 'a' });
  let kept!: StepTools;
  await inStep(helper, (tools) => {
    // None of these calls is awaited, and the third begins only once the second is done. The step
    // still waits for them all, which gives "abcd", and only then do its tools stop working.
    kept = tools;
    void tools.change('a.md', (text) => `${text}b`);
    void tools.change('a.md', (text) => `${text}c`).then(() => tools.change('a.md', (text) => `${text}d`));
  });
  expect(pages['a.md']).toBe('abcd');
  await expect(kept.read('a.md')).rejects.toThrow('This step has ended.');
});

test('the outcomes of a change', async () => {
  const { helper, refused, pages } = workspace({ 'a.md': 'a\r\nb', 'locked.md': 'a' });
  refused.add('write locked.md');
  const change = (path: string, edit: (markdown: string) => unknown) =>
    inStep(helper, (tools) => tools.change(path, edit));
  expect(await change('none.md', () => 'x')).toEqual({ status: 'unread' });
  expect(await change('a.md', () => null)).toEqual({ status: 'refused', markdown: 'a\r\nb' });
  // Without its carriage return the text differs only in the ending, which is put back before
  // comparing.
  expect(await change('a.md', (text) => text.replace('\r', ''))).toEqual({ status: 'unchanged', markdown: 'a\r\nb' });
  expect(await change('a.md', (text) => `${text}\nc`)).toEqual({ status: 'written', markdown: 'a\r\nb\r\nc' });
  expect(pages['a.md']).toBe('a\r\nb\r\nc');
  const sentence = 'write locked.md was refused.';
  expect(await change('locked.md', () => 'x')).toEqual({ status: 'failed', sentence, markdown: 'a' });
  await expect(change('a.md', () => Promise.reject(new Error('no edit')))).rejects.toThrow('no edit');
});

test('a new page takes the first free name', async () => {
  // "plan" in small letters blocks "Plan", as names are compared without regard to case. The first
  // two pages and 498 notes fill the listing, so "Late" falls outside it.
  const { helper, refused, pages } = workspace({
    'Notes/plan.md': '',
    'Notes/Plan 2.md': '',
    ...notes(500),
    'Notes/Late.md': '',
  });
  const create = (name: string, options?: { whenTaken: 'refuse' }) =>
    inStep(helper, (tools) => tools.create('Notes//', name, 'text', options));
  // The doubled slash after the folder shrinks to one in the new path.
  expect(await create('Plan')).toEqual({ status: 'written', path: 'Notes/Plan 3.md' });
  expect(pages['Notes/Plan 3.md']).toBe('text');
  // This page is past the end of the folder's listing.
  expect(await create('Late', { whenTaken: 'refuse' })).toEqual({ status: 'taken' });
  // Outside the listing only the exact path is asked for, and this workspace tells letter case
  // apart, so "late" is free beside "Late".
  expect(await create('late')).toEqual({ status: 'written', path: 'Notes/late.md' });
  // Nothing usable remains of this name, so no page is made.
  expect(await create('/../')).toEqual({ status: 'refused' });
  const long = await create('x'.repeat(300));
  expect(long).toEqual({ status: 'written', path: `Notes/${'x'.repeat(252)}.md` });
  // Two characters make way for " 2", which keeps the length at 252.
  expect(await create('x'.repeat(300))).toEqual({ status: 'written', path: `Notes/${'x'.repeat(250)} 2.md` });
  // The folder is listed just as it was given, so the refusal has to name both slashes.
  refused.add('list Notes//');
  expect(await create('Other')).toEqual({ status: 'unread' });
});

test('a large folder is read minute by minute, until a newer reading begins', async () => {
  const { helper, calls } = workspace(notes(130));
  const paths = Object.keys(notes(130));
  const progress: number[] = [];
  const stored: string[] = [];
  const readAll = (all: string[], onRead = (read: number) => void progress.push(read)) =>
    inStep(helper, (tools) =>
      tools.readAll(
        all,
        (path) => void stored.push(path),
        ({ read }) => onRead(read),
      ),
    );
  // The 131 paths come in groups of 100, 20 and 11. The missing page is stored and counted like
  // the others.
  await readAll([...paths, 'none.md']);
  expect(progress).toEqual([100]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(progress).toEqual([100, 120]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(progress).toEqual([100, 120, 131]);
  expect(stored).toEqual([...paths, 'none.md']);

  // Another minute has to pass before there is room for a full first group again.
  await vi.advanceTimersByTimeAsync(60_000);
  await readAll(paths);
  // Even an empty reading is a newer run: it reports 0 and ends the one before, which still had 30
  // pages to read.
  await readAll([]);
  expect(progress.slice(3)).toEqual([100, 0]);
  calls.length = 0;
  await vi.advanceTimersByTimeAsync(180_000);
  // The older run's timer still fires, but its step finds a newer run and calls nothing.
  expect(calls).toEqual([]);
});

test('reading waits for the pace, changing does not', async () => {
  const { helper } = workspace(notes(100));
  // These 100 reads use up the room of the present minute.
  await inStep(helper, (tools) => tools.readAll(Object.keys(notes(100)), () => {}));
  // Succeeds without the clock moving, although a change also reads the page first.
  expect(await inStep(helper, (tools) => tools.change('Notes/1.md', () => 'new'))).toMatchObject({ status: 'written' });
  const read = vi.fn();
  const reading = inStep(helper, async (tools) => read(await tools.read('Notes/1.md'), await tools.list('Notes')));
  // One millisecond short of the minute, so the read must still be waiting.
  await vi.advanceTimersByTimeAsync(59_999);
  expect(read).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  await reading;
  expect(read).toHaveBeenCalledWith(
    { status: 'read', markdown: 'new', page: { path: 'Notes/1.md', markdown: 'new', frontmatter: {} } },
    { status: 'listed', paths: Object.keys(notes(100)), full: false },
  );
});

test('changes that arrive before a reload join it', async () => {
  const { helper, notify } = workspace({ 'a.md': 'a' });
  const reloads: string[][] = [];
  const unwatch = helper.watch(
    [''],
    async (tools, paths) => void reloads.push(paths, [String((await tools.read('a.md')).markdown)]),
  );
  // All three arrive before the reload has its turn. The first queues it, "b.md" joins, and the
  // second "a.md" is already in the batch.
  for (const path of ['a.md', 'b.md', 'a.md']) notify(path);
  // An empty step queued behind the reload; once it is done, the reload is done too.
  await inStep(helper, () => {});
  notify('c.md');
  await inStep(helper, () => {});
  unwatch();
  notify('d.md');
  await inStep(helper, () => {});
  // Each reload adds two entries, its paths and then the text it read. "d.md" is absent because
  // watching had ended.
  expect(reloads).toEqual([['a.md', 'b.md'], ['a'], ['c.md'], ['a']]);
});

test('state is kept under its version, and never written over unread', async () => {
  const { helper, refused, calls, stored } = workspace({}, '{"version":1,"open":true}');
  const read = (version: number) => helper.saved(version, (value, status) => [status, value]);
  // Nothing has been read yet, so saving is declined.
  expect(await helper.save(1, {})).toBe(false);
  expect(await read(1)).toEqual(['saved', { version: 1, open: true }]);
  // State stored under another version counts as none, but it has been read, so version 2 may now
  // be saved.
  expect(await read(2)).toEqual(['none', undefined]);
  // The version argument wins over the 9 inside the value.
  expect(await helper.save(2, { version: 9, open: false })).toBe(true);
  expect(stored()).toBe('{"version":2,"open":false}');
  refused.add('get state');
  expect(await read(2)).toEqual(['unreadable', undefined]);
  calls.length = 0;
  // After a failed reading saving is declined again, before any call to the bridge.
  expect(await helper.save(2, {})).toBe(false);
  expect(calls).toEqual([]);
});

// JSON that parses is not enough: a list, null or a number is no state either.
test.each(['', 'no JSON', '[]', 'null', '7'])('the stored state %j is none', async (state) => {
  expect(await workspace({}, state).helper.saved(1, (_, status) => status)).toBe('none');
});

test('typing outlives what was sent before it', () => {
  const { typed } = workspace().helper;
  typed.set('a', 'first');
  typed.set('b', '');
  // What was typed wins over the restored "old", and the 7 is skipped because it is not text.
  typed.restore({ a: 'old', c: 'restored', d: 7 });
  const sent = typed.sent('a');
  typed.set('a', 'second');
  // The text has changed since it was sent, so "second" stays. The draft "c" still equals its sent
  // text and goes.
  typed.done('a', sent);
  typed.done('c', 'restored');
  expect([typed.get('a'), typed.has('b'), typed.has('c'), typed.has('d'), typed.get('d')]).toEqual([
    'second',
    true,
    false,
    false,
    '',
  ]);
  // The emptied "b" still counts as a draft for has, but all leaves it out.
  expect(typed.all()).toEqual({ a: 'second' });
});

test('outside the application nothing is read and nothing kept', async () => {
  const helper = loadHelper();
  const outcomes = await inStep(helper, async (tools) => [
    await tools.read('a.md'),
    await tools.list(''),
    await tools.change('a.md', () => 'x'),
    await tools.create('', 'a', 'x'),
    await tools.readAll(['a.md'], () => {}),
  ]);
  // The last entry is undefined because reading many pages gives no outcome, only calls to store.
  expect(outcomes).toEqual([...Array.from({ length: 4 }, () => ({ status: 'unread' })), undefined]);
  expect(await helper.saved(1, (_, status) => status)).toBe('none');
  expect(await helper.save(1, {})).toBe(false);
  // Even without a bridge watching gives back a function, so a board can end it without asking
  // first.
  helper.watch([''], () => {})();
});
