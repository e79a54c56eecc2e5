import { testManifest } from '@corvelane/core/plugins/test/manifest';
import type { PluginRow } from '@corvelane/protocol';
import type { PluginContributes } from '@corvelane/protocol/model/plugins/plugin-contributions';
import { expect, test } from 'vitest';
import { contested } from './contested.ts';
import { contributionsOf, enabledPlugins } from './contributions.ts';
import { filePatterns } from './file-patterns.ts';

function row(name: string, contributes: PluginContributes, code: 'enabled' | 'disabled' = 'enabled'): PluginRow {
  return { name, manifest: testManifest(name, { contributes }), status: { code, sentence: '' } };
}
const view = (id: string, more: Partial<NonNullable<PluginContributes['views']>[number]> = {}) => ({
  id,
  source: 'v.html',
  place: 'panel' as const,
  title: `View ${id}`,
  ...more,
});

test('enabled plugins add what the window can show, named by their commands', () => {
  const adds = contributionsOf(
    enabledPlugins([
      row('off', { commands: [{ id: 'x', title: 'X' }] }, 'disabled'),
      row('sun', {
        commands: [{ id: 'set', title: 'Sunset today' }],
        slash: [{ token: 'sun', command: 'set' }],
        header: [
          { command: 'set', icon: 'sun' },
          { command: 'set', icon: 'no-such-icon' },
        ],
        toolbar: [{ command: 'gone', icon: 'book-open-text' }],
        status: [{ id: 'now' }],
        views: [view('a', { icon: 'lucideSunset' }), view('b', { icon: 'no-such-icon' })],
      }),
    ]),
  );
  expect(adds).toMatchObject({
    commands: [{ pluginId: 'sun', command: 'set', title: 'Sunset today' }],
    slash: [{ token: 'sun', command: 'set', title: 'Sunset today' }],
    header: [{ icon: 'lucideSun' }],
    toolbar: [{ title: 'gone', icon: 'lucideBookOpenText' }],
    status: [{ pluginId: 'sun', itemId: 'now', pluginName: 'SUN' }],
    views: [{ icon: 'lucideSunset' }, { icon: 'lucidePuzzle' }],
  });
});

test.each([
  [{ color: '--accent' }, { color: 'var(--accent)' }],
  [
    { color: 'accent', icon: 'book' },
    { color: 'var(--accent)', icon: 'lucideBook' },
  ],
  [{ color: '4th' }, null],
  [{ color: 'red;', icon: 'book' }, { icon: 'lucideBook' }],
  [{ color: 'accent', icon: 'no-such-icon' }, null],
])('a mark in the tree with %j is %j', (rule, decoration) => {
  const adds = contributionsOf(enabledPlugins([row('p', { tree: [{ match: 'Reading/**', ...rule }] })]));
  const { decorationFor } = filePatterns(adds);
  const found = decorationFor('Reading/Novels/Dune.md');
  if (decoration) expect(found).toMatchObject(decoration);
  else expect(found).toBeNull();
  expect(decorationFor('Notes/Reading/Dune.md')).toBeNull();
});

test('a file opens in the first of the views for it, whatever its folder and its case', () => {
  const csv = { pattern: '*.csv' };
  const rows = [
    row('b', { views: [view('table', csv)] }),
    row('a', { views: [view('z', csv), view('y', csv)] }),
    row('broken', { views: [view('x', { pattern: 'a'.repeat(70_000) })] }),
  ];
  const { viewFor } = filePatterns(contributionsOf(enabledPlugins(rows)));
  expect(viewFor('Money/2026/Report.CSV')).toMatchObject({ pluginId: 'a', viewId: 'y' });
  expect(viewFor('Money/Report.csv.md')).toBeNull();
});

test('only what several plugins want is contested, and the first by name gets it', () => {
  const want = (pluginId: string, what: string) => ({ pluginId, what });
  expect(contested([want('b', '*.csv'), want('a', '*.csv'), want('a', '*.csv'), want('a', '*.tsv')])).toEqual([
    { what: '*.csv', pluginIds: ['a', 'b'] },
  ]);
});
