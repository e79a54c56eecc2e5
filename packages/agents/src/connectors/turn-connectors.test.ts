import { pluginConnectorId } from '@corvelane/protocol/model/plugins/plugin-connector-ids';
import { expect, test } from 'vitest';
import { prefixedToolName } from './tools/tool-names.ts';
import { slugsOf } from './turn-connectors.ts';

test('no two connectors have the same tool names, and none too long a one', () => {
  const names = ['Team notes', 'Team-notes', 'Mail', 'Mail!', '日历', 'cnx 1', 'Notes (work)', 'Corvelane!'];
  const connectors = names.map((name, index) => ({ id: `cnx_${index}`, name }));
  const fromPlugin = ['a', 'b'].map((id) => ({ id: pluginConnectorId('tools', id), name: '!' }));
  const slugs = [...slugsOf([...connectors, ...fromPlugin]).values()];
  expect(slugs.slice(0, 8)).toEqual([
    'team_notes',
    'cnx_1',
    'mail',
    'cnx_3',
    'cnx_4',
    'cnx_5',
    'notes_work',
    'corvelane_connector',
  ]);
  expect(new Set(slugs).size).toBe(slugs.length);
  const long = slugs.map((slug) => prefixedToolName(slug, 'x'.repeat(60)).length);
  expect(Math.max(...long)).toBe(64);
});

test.each([
  [24, 38, /^s{24}__x{38}$/],
  [24, 40, /^s{24}__x{33}_[0-9a-f]{4}$/],
])('a slug of %i and a tool name of %i characters', (slug, tool, name) => {
  expect(prefixedToolName('s'.repeat(slug), 'x'.repeat(tool))).toMatch(name);
});
