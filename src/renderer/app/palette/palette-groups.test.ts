import { expect, test } from 'vitest';
import { BUILT_IN_COMMANDS } from '../commands/built-in-commands.ts';
import { paletteGroups } from './palette-groups.ts';

const list = (recent: string[], query = '') =>
  paletteGroups(BUILT_IN_COMMANDS, recent, query).map(({ label, commands }) => [
    label,
    ...commands.map(({ id }) => id),
  ]);

test('the five newest commands stand before the groups, and in no other one', () => {
  const recent = ['page.new', 'gone', 'go.home', 'go.team', 'go.tasks', 'go.inbox', 'go.graph', 'go.tags'];
  const [first, navigate] = list(recent);
  expect(first).toEqual(['Recent', 'page.new', 'go.home', 'go.team', 'go.tasks', 'go.inbox']);
  expect(navigate!.slice(0, 3)).toEqual(['Navigate', 'go.integrations', 'go.graph']);
  expect(list([], '  ')[0]![0]).toBe('Navigate');
});

test('a few letters find any command', () => {
  const initials = (title: string) => title.toLowerCase().replace(/[^a-z ]/g, '');
  for (const { id, title } of BUILT_IN_COMMANDS) {
    const found = list([], initials(title).slice(0, 12))[0] ?? [];
    expect(found.slice(1, 4), title).toContain(id);
  }
  expect(list([], 'new pge')[0]![1]).toBe('page.new');
  expect(list([], 'qqqq')).toEqual([]);
});
