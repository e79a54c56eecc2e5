import { expect, test } from 'vitest';
import { authorOf, canvasRows, changeSummary } from './change-summary.ts';
import { diffRows } from '../../parts/chat/review/diff-rows.ts';

const shown = (before: string, after: string) =>
  diffRows(before, after).map(({ kind, text }) => ({ add: '+', remove: '-', context: ' ' })[kind] + text);

test.each([
  ['a\nb\n', 'a\nb\n', [' a', ' b']],
  ['a\nb\nc', 'a\n\nc', [' a', '-b', '+', ' c']],
  ['a\nb', 'a\nb\n', [' a', '-b', '+b']],
  ['a\nb', 'a\nb\nc', [' a', ' b', '+c']],
  ['', 'a', ['+a']],
])('from %j to %j', (before, after, expected) => {
  expect(shown(before, after)).toEqual(expected);
});

test('texts that share nothing are compared in time', () => {
  const lines = Array.from({ length: 20_000 }, (_, line) => `line ${line}`);
  // The thread's own time, which does not grow while others have the processor.
  const began = process.threadCpuUsage();
  const rows = diffRows(lines.join('\n'), lines.toReversed().join('\n'));
  expect(rows.filter(({ kind }) => kind !== 'remove')).toHaveLength(20_000);
  expect(process.threadCpuUsage(began).user / 1000).toBeLessThan(10_000);
});

const canvas = JSON.stringify({
  v: 2,
  kind: 'canvas.elementsDelta',
  delta: {
    added: { a: { deleted: {}, inserted: {} }, b: { deleted: {}, inserted: {} } },
    removed: {},
    updated: { c: { deleted: {}, inserted: {} } },
  },
  removedElements: {},
});

test.each([
  [{ intent: 'move', before: 'a.md', after: 'Notes/a.md' }, 'moved to Notes/a.md'],
  [{ after: canvas }, 'changed 3 elements'],
  [{ intent: 'create_folder' }, 'created the folder'],
  [{ intent: 'delete', before: 'text' }, 'deleted the page'],
  [{ before: 'text' }, 'deleted the page'],
  [{ after: 'text' }, 'created the page'],
  [{ before: 't', after: 't' }, 'edited'],
  [{ before: 't', after: 't', linesGained: 1 }, '+1 lines'],
  [{ before: 't', after: 't', linesGained: -3 }, '-3 lines'],
] as const)('%j reads %s', (change, summary) => {
  expect(changeSummary({ intent: 'write', before: '', after: '', linesGained: 0, ...change })).toBe(summary);
});

test('a change of a canvas lists its elements', () => {
  expect(canvasRows({ after: canvas })!.map(({ kind, text }) => `${kind}: ${text}`)).toEqual([
    'add: added a',
    'add: added b',
    'context: updated c',
  ]);
  expect(canvasRows({ after: '# Text' })).toBeNull();
  expect(authorOf({ actor: { kind: 'external', id: 'disk', displayName: 'Disk' } })).toBe('Edited outside the app');
  expect(authorOf({ actor: { kind: 'user', id: 'ada' } })).toBe('Unknown author');
  expect(authorOf({ actor: { kind: 'plugin', id: 'reading-list' } })).toBe('reading-list');
});
