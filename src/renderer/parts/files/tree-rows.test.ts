import type { TreeNode } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { attachmentFolderName, favoriteRows, lastIndexWithin, listedTree, visibleRows } from './tree-rows.ts';

const page = (path: string, mtimeMs?: number): TreeNode => ({
  name: path.split('/').at(-1)!.replace(/\.md$/, ''),
  path,
  kind: path.endsWith('.md') ? 'page' : 'file',
  ...(mtimeMs !== undefined && { mtimeMs }),
});
const folder = (path: string, ...children: TreeNode[]): TreeNode => ({
  name: path.split('/').at(-1)!,
  path,
  kind: 'directory',
  children,
});
const none: ReadonlySet<string> = new Set();
const paths = (nodes: readonly TreeNode[], order: Parameters<typeof listedTree>[1], hidden: string | null = null) =>
  visibleRows(listedTree(nodes, order, hidden), none).map(({ path }) => path);

const tree = [
  folder('a', folder('a/files', page('a/files/x.png')), page('a/a.md'), page('a/b.md')),
  folder('files'),
  page('Été.md', 5),
  page('eau.csv'),
  page('Zoo.md', 5),
  page('zebra.md', 9),
];

test.each([
  ['name-asc', ['a', 'a/files', 'a/files/x.png', 'a/b.md', 'files', 'eau.csv', 'Été.md', 'zebra.md', 'Zoo.md']],
  ['name-desc', ['files', 'a', 'a/files', 'a/files/x.png', 'a/b.md', 'Zoo.md', 'zebra.md', 'Été.md', 'eau.csv']],
  ['newest', ['a', 'a/files', 'a/files/x.png', 'a/b.md', 'files', 'zebra.md', 'Été.md', 'Zoo.md', 'eau.csv']],
  ['oldest', ['a', 'a/files', 'a/files/x.png', 'a/b.md', 'files', 'eau.csv', 'Été.md', 'Zoo.md', 'zebra.md']],
] as const)('folders come first, then pages and files by %s', (order, expected) => {
  expect(paths(tree, order)).toEqual(expected);
});

test.each([
  ['subfolder', 'attachments', 'attachments'],
  ['folder', 'Media/files/', 'files'],
  ['subfolder', '/', null],
  ['same', 'attachments', null],
  ['root', 'attachments', null],
] as const)('attachments in "%s" %s hide %s', (attachmentLocation, attachmentPath, hidden) => {
  expect(attachmentFolderName({ attachmentLocation, attachmentPath })).toBe(hidden);
});

test('attachment folders are hidden wherever they lie', () => {
  expect(paths(tree, 'name-asc', 'files')).toEqual(['a', 'a/b.md', 'eau.csv', 'Été.md', 'zebra.md', 'Zoo.md']);
});

test('a collapsed folder keeps its row, and rows know their place', () => {
  const listed = listedTree(tree, 'name-asc', null);
  const [first, second, ...rest] = visibleRows(listed, new Set(['a']));
  expect([first, second?.path, rest.at(-1)]).toEqual([
    { name: 'a', path: 'a', kind: 'directory', depth: 0, collapsed: true, place: 1, of: 6 },
    'files',
    { name: 'Zoo', path: 'Zoo.md', kind: 'page', depth: 0, collapsed: false, place: 6, of: 6 },
  ]);
});

test('favorites stand in their own order, folder pages among them, without those that are gone', () => {
  const rows = favoriteRows(tree, ['Zoo.md', 'gone.md', 'a/a.md', 'eau.csv']);
  expect(rows.map(({ path, name, place, of }) => [path, name, place, of])).toEqual([
    ['Zoo.md', 'Zoo', 1, 2],
    ['a/a.md', 'a', 2, 2],
  ]);
});

test('a new item is named after all that its folder shows', () => {
  const rows = visibleRows(listedTree(tree, 'name-asc', null), none);
  expect(['', 'a', 'a/files', 'gone'].map((path) => lastIndexWithin(rows, path))).toEqual([-1, 3, 2, -1]);
});
