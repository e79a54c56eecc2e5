import type { TreeNode } from '@corvelane/protocol';
import { describe, expect, test } from 'vitest';
import { contentKind, nodeAt } from '../parts/files/content-kind.ts';
import { separatorValues, weightForShift } from './pair-of-panes.ts';
import { tabOf } from './tab-of.ts';

const tree: TreeNode[] = [
  {
    path: 'Launch',
    name: 'Launch',
    kind: 'directory',
    children: [{ path: 'Launch/v1.2', name: 'v1.2', kind: 'directory', children: [] }],
  },
  { path: 'Plan.md', name: 'Plan', kind: 'page', icon: '🌙' },
  { path: 'Board.excalidraw', name: 'Board.excalidraw', kind: 'file', fileType: 'canvas' },
];

test.each([
  ['Launch/v1.2', {}, 'directory'],
  ['Launch/new.md', {}, 'page'],
  ['Launch/new.csv', {}, 'file'],
  ['Launch/new', {}, 'directory'],
  ['Board.excalidraw', {}, 'canvas'],
  ['Board.excalidraw', { hasPluginView: true }, 'plugin'],
  ['Board.excalidraw', { hasPluginView: true, asText: true }, 'file'],
  ['Plan.md', { hasPluginView: true, asText: true }, 'page'],
])('%s with %j is shown as a %s', (path, known, kind) => {
  expect(contentKind(path, { node: nodeAt(tree, path), hasPluginView: false, asText: false, ...known })).toBe(kind);
});

test.each([
  ['Launch/v1.2', 'directory', undefined, { label: 'v1.2', icon: 'lucideFolder' }],
  ['Plan.md', 'page', undefined, { label: 'Plan', iconText: '🌙' }],
  ['Launch/new.md', 'page', undefined, { label: 'new', icon: 'lucideFileText' }],
  [
    'Board.excalidraw',
    'canvas',
    undefined,
    { label: 'Board', icon: 'lucidePalette', iconTint: 'var(--cvl-file-canvas)' },
  ],
  ['costs.csv', 'plugin', 'lucideChartBar', { label: 'costs.csv', icon: 'lucideChartBar' }],
  ['costs.csv', 'plugin', '', { label: 'costs.csv', icon: 'lucideTable' }],
] as const)('the tab of %s as a %s', (path, kind, pluginIcon, look) => {
  expect(tabOf({ path, pinned: true }, kind, nodeAt(tree, path), pluginIcon)).toEqual({
    value: path,
    pinned: true,
    ...look,
  });
});

describe('the edge between two panes', () => {
  const pair = (leftWidth: number, rightWidth: number) => ({
    leftWidth,
    rightWidth,
    leftWeight: 0.25,
    rightWeight: 0.25,
  });

  test.each([
    ['moves both', pair(400, 400), 200, 0.125],
    ['leaves the left one 120 pixels', pair(400, 400), -1000, -0.175],
    ['leaves the right one 120 pixels', pair(400, 400), 1000, 0.175],
    ['stays where there is no room', pair(100, 100), 24, 0],
  ])('%s', (_, panes, shift, weight) => expect(weightForShift(panes, shift)).toBeCloseTo(weight));

  test.each([
    [pair(300.4, 100), { now: 75, min: 30, max: 70, text: 'Notes 300 pixels; data.csv 100 pixels' }],
    [pair(0, 0), { now: 50, min: 0, max: 100, text: 'Notes 50 percent; data.csv 50 percent' }],
  ])('says where it is', (panes, said) => {
    const { now, min, max, text } = separatorValues(panes, 'Notes', 'data.csv');
    expect([now, min, max].map(Math.round)).toEqual([said.now, said.min, said.max]);
    expect(text).toBe(said.text);
  });
});
