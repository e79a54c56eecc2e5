import type { TreeNode } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { parentRow, rowAfter, rowNamed } from './tree-keys.ts';
import { visibleRows } from '../../parts/files/tree-rows.ts';

const page = (name: string): TreeNode => ({ name, path: `${name}.md`, kind: 'page' });
const folder = (name: string, ...children: TreeNode[]): TreeNode => ({ name, path: name, kind: 'directory', children });
const rows = visibleRows(
  [folder('Alps', page('Ida'), folder('Ill', page('ink'))), page('Éire'), page('eel'), page('Zoo')],
  new Set(),
);
const named = (typed: string, from: number) => rowNamed(typed, rows, from);

test.each([
  ['ArrowDown', 0, 1],
  ['ArrowDown', 6, 6],
  ['ArrowUp', 0, 0],
  ['PageDown', 1, 4],
  ['PageUp', 1, 0],
  ['Home', 5, 0],
  ['End', 0, 6],
  ['a', 0, null],
] as const)('%s from row %i leads to %s', (key, from, to) => expect(rowAfter(key, rows, from, 3)).toBe(to));

test('a row leads back to its folder', () => {
  expect(rows.map((_, index) => parentRow(rows, index))).toEqual([-1, 0, 0, 2, -1, -1, -1]);
});

test.each([
  ['i', 0, 1],
  ['i', 1, 2],
  ['i', 3, 1],
  ['ii', 1, 2],
  ['il', 1, 2],
  ['ill', 2, 2],
  ['e', 3, 4],
  ['e', 4, 5],
  ['x', 0, null],
] as const)('typing "%s" at row %i finds row %s', (typed, from, found) => expect(named(typed, from)).toBe(found));
