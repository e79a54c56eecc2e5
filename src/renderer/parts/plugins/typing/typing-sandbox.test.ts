import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { OnTypeRequest } from '../../editor/options.ts';
import { checkedEdit } from './checked-edit.ts';
import { TypingSandbox } from './typing-sandbox.ts';

const stopped: string[] = [];
const sandbox = new TypingSandbox({
  contextOf: (_, key) => ({ arrows: 'false', list: '[1]' })[key],
  onDisable: (pluginId) => stopped.push(pluginId),
});

// Only what a script computes takes time here, however busy the machine is.
let now = 0;
let step = 0;
beforeEach(() => {
  step = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => (now += step));
});
afterEach(() => {
  vi.restoreAllMocks();
  sandbox.end();
});

const typed = (text: string, cursor: number): OnTypeRequest => ({
  window: { text, start: 100 },
  cursor,
  change: { from: cursor - 1, to: cursor, inserted: text.slice(cursor - 1, cursor) },
});
async function answerOf(handler: string, request = typed('abc', 1)) {
  await sandbox.boot('p', `cvl.editor.onType(${handler});`, () => true);
  return checkedEdit(sandbox.onType('p', request), request);
}

test('the first handler that wants to changes what is typed, knowing the text and what its other half said', async () => {
  const handlers = `() => null); cvl.editor.onType(({ window, cursor, change }) => ({
    from: 0,
    to: cursor,
    insert: JSON.stringify([window, change, cvl.editor.text(), cvl.editor.context('list'), cvl.editor.context('x')]),
  })); cvl.editor.onType(() => ({ from: 0, to: 0, insert: 'late' })`;
  const insert = JSON.stringify([{ text: 'abc', start: 100 }, { from: 0, to: 1, inserted: 'a' }, 'abc', [1], null]);
  expect(await answerOf(handlers)).toEqual({ edit: { from: 0, to: 1, insert } });
});

test.each([
  ['async () => null', 'edit-shape'],
  [`() => ({ from: 1.5, to: 2, insert: '' })`, 'edit-shape'],
  [`() => ({ from: 2, to: 1, insert: '' })`, 'edit-shape'],
  [`() => ({ from: 0, to: 1001, insert: '' })`, 'edit-outside-window'],
  [`() => ({ from: 10, to: 10, insert: '' })`, 'edit-outside-caret-window'],
  [`() => ({ from: 300, to: 300, insert: 'x'.repeat(2049) })`, 'edit-over-insert-limit'],
])('%s is refused as %s', async (handler, refused) => {
  expect(await answerOf(handler, typed('x'.repeat(1000), 300))).toEqual({ refused });
});

test('an edit may reach 256 characters from the cursor', async () => {
  const edit = { from: 10, to: 10, insert: 'x'.repeat(2048) };
  const handler = `() => ({ from: 10, to: 10, insert: 'x'.repeat(2048) })`;
  expect(await answerOf(handler, typed('x'.repeat(1000), 200))).toEqual({ edit });
});

test('the text is there for nobody while nothing is typed', async () => {
  await expect(sandbox.boot('p', 'cvl.editor.text()', () => true)).rejects.toThrow(
    'no page is open for this plugin to read',
  );
});

test('a plugin that takes too long is cut off each time, and stopped the third time', async () => {
  const endless = `() => { for (;;); }`;
  await sandbox.boot('slow', `cvl.editor.onType(${endless});`, () => true);
  step = 10;
  for (let time = 1; time <= 3; time++) {
    expect([sandbox.isRunning('slow'), stopped]).toEqual([true, []]);
    expect(() => sandbox.onType('slow', typed('a', 1))).toThrow();
  }
  expect([sandbox.isRunning('slow'), stopped]).toEqual([false, ['slow']]);
});

test('a plugin that changes while it starts is not started', async () => {
  await expect(
    sandbox.boot(
      'old',
      '',
      vi.fn(() => false),
    ),
  ).rejects.toThrow('changed while it was starting');
  expect(sandbox.isRunning('old')).toBe(false);
});
