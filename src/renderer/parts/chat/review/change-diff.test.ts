import { expect, test } from 'vitest';
import { canvasStat } from './canvas-change.ts';
import { changeStat, lineDiffRows, previewRowsOf } from './change-diff.ts';

const numbered = (count: number): string[] => Array.from({ length: count }, (_, line) => `${line + 1}`);
const text = (lines: readonly string[]): string => lines.join('\n');
const shown = (rows: ReturnType<typeof lineDiffRows>): string[] =>
  rows.map(({ kind, left, right }) => (kind === 'context' ? ` ${left}` : `-${left ?? ''} +${right ?? ''}`));

test.each([
  ['a line in the middle', numbered(20).with(9, 'ten'), [' ⋯', ' 8', ' 9', '-10 +ten', ' 11', ' 12', ' ⋯'], [1, 1]],
  [
    'two lines by three',
    ['1', 'a', 'b', 'c', ...numbered(20).slice(3)],
    [' 1', '-2 +a', '-3 +b', '- +c', ' 4', ' 5', ' ⋯'],
    [3, 2],
  ],
  ['nothing', numbered(20), [' ⋯'], [0, 0]],
  ['the first line', numbered(20).with(0, 'one'), ['-1 +one', ' 2', ' 3', ' ⋯'], [1, 1]],
  ['everything', [], numbered(20).map((line) => `-${line} +`), [0, 20]],
])('a page in which %s changes', (_, after, rows, [added, removed]) => {
  const made = lineDiffRows(text(numbered(20)), text(after));
  expect(shown(made)).toEqual(rows);
  expect(changeStat(made)).toEqual({ added, removed });
});

test('a folded card shows at most six lines, from shortly before the change', () => {
  const before = `${text(numbered(20))}\n`;
  const longer = previewRowsOf(lineDiffRows(before, before + text(['a', 'b', 'c', 'd', 'e', 'f'])));
  expect(shown(longer)).toEqual([' 19', ' 20', '- +a', '- +b', '- +c', '- +d']);
  const replaced = previewRowsOf(lineDiffRows(text(['1', '2', '3', '4', 'end']), text(['a', 'b', 'c', 'd', 'end'])));
  expect(shown(replaced)).toEqual(['-1 +a', '-2 +b', '-3 +c']);
  expect(previewRowsOf(lineDiffRows('', ''))).toEqual([]);
});

test('of a canvas the elements count that come, go, or look different', () => {
  const element = { type: 'rectangle', x: 1, y: 1, width: 9, height: 9, version: 1, versionNonce: 1 };
  const canvas = (...elements: object[]): string => {
    const whole = elements.map((fields) => ({ ...element, isDeleted: false, ...fields }));
    return JSON.stringify({ type: 'excalidraw', version: 2, elements: whole, appState: {}, files: {} });
  };
  const before = canvas({ id: 'a' }, { id: 'b' }, { id: 'c' }, { id: 'd', isDeleted: true });
  const after = canvas({ id: 'a', version: 2 }, { id: 'b', x: 5 }, { id: 'c', isDeleted: true }, { id: 'e' });
  expect(canvasStat(before, after)).toEqual({ added: 1, removed: 1, changed: 1 });
  expect(canvasStat('', after)).toEqual({ added: 3, removed: 0, changed: 0 });
  const ordered = (a: string, b: string): string => canvas({ id: 'a', index: a }, { id: 'b', index: b });
  expect(canvasStat(ordered('a1', 'a2'), ordered('a1', 'a3')).changed).toBe(0);
  expect(canvasStat(ordered('a1', 'a2'), ordered('a3', 'a2')).changed).toBe(1);
});
