import type { TreeNode } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { describe } from './described.ts';
import { coerce, propertyRows } from './properties.ts';
import { renamedPath } from './renamed-path.ts';

const page = (path: string): TreeNode => ({ path, name: path, kind: 'page' });
const tree: TreeNode[] = [
  {
    path: 'Plans',
    name: 'Plans',
    kind: 'directory',
    children: [page('Plans/Plans.md'), page('Plans/a.md'), { path: 'Plans/b.png', name: 'b.png', kind: 'file' }],
  },
  { path: 'Bare', name: 'Bare', kind: 'directory', children: [] },
  { path: 'Map.excalidraw', name: 'Map', kind: 'file', mtimeMs: 5 },
];

test.each([
  ['Plans/a.md', { kind: 'page', name: 'a', infoPath: 'Plans/a.md', notesFolder: null }],
  ['Plans/Plans.md', { kind: 'page', infoPath: 'Plans/Plans.md', notesFolder: 'Plans' }],
  ['Plans', { kind: 'folder', name: 'Plans', infoPath: 'Plans/Plans.md', notesFolder: 'Plans', itemCount: 2 }],
  ['Bare', { kind: 'folder', infoPath: null, notesFolder: 'Bare', itemCount: 0 }],
  ['Plans/b.png', { kind: 'file', infoPath: null, notesFolder: null }],
  ['Map.excalidraw', { kind: 'canvas', name: 'Map', infoPath: 'Map.excalidraw', mtimeMs: 5 }],
  ['team:Agents', { kind: 'folder', name: 'Agents', notesFolder: null }],
])('%s is described as what it is', (path, expected) => {
  expect(describe(path, tree)).toMatchObject(expected);
});

test.each([
  ['Notes/a.md', 'page', ' Plan.md ', 'Notes/Plan.md'],
  ['Notes/a.md', 'page', 'v1.2', 'Notes/v1.2.md'],
  ['Notes/a.md', 'page', 'this/that', 'Notes/this that.md'],
  ['team:a.md', 'page', 'b', 'team:b.md'],
  ['Notes/Old', 'folder', 'New.md', 'Notes/New.md'],
  ['a.md', 'page', ' // ', null],
] as const)('%s, a %s, becomes %j: %s', (path, kind, typed, expected) => {
  expect(renamedPath(path, kind, typed)).toBe(expected);
});

test('frontmatter is shown by what it holds', () => {
  const frontmatter = {
    tags: ['a'],
    icon: '🪔',
    agentNotes: 'Be kind.',
    due: 3,
    links: ['[[Press kit| the kit ]]', ' [[Plan]] ', 'see [[Plan]]', { a: 1 }],
    empty: null,
  };
  expect(propertyRows(frontmatter, true)).toEqual([
    { key: 'due', kind: 'text', display: '3' },
    {
      key: 'links',
      kind: 'list',
      items: [
        { text: 'the kit', page: 'Press kit' },
        { text: 'Plan', page: 'Plan' },
        { text: 'see [[Plan]]', page: null },
        { text: '{"a":1}', page: null },
      ],
    },
    { key: 'empty', kind: 'other', display: 'null' },
  ]);
  expect(propertyRows(frontmatter, false).map(({ key }) => key)).toContain('agentNotes');
});

test.each([
  [3, '4', 4],
  [3, 'four', 'four'],
  [3, '', ''],
  [true, 'false', false],
  [true, 'no', 'no'],
  ['3', '4', '4'],
])('over %j, %j is stored as %j', (stored, typed, expected) => {
  expect(coerce(stored, typed)).toBe(expected);
});
