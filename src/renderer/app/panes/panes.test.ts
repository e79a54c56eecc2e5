import { expect, test } from 'vitest';
import { moveTab, pinTab } from './arrange-tabs.ts';
import { closePaths, closeTab } from './close-tab.ts';
import { followMove } from './follow-move.ts';
import { openTab, selectTab } from './open-tab.ts';
import type { PaneRule } from './pane-transactions.ts';
import { type EditorWorkspaceState, NO_PANES } from './panes.ts';
import { resizePanes } from './resize-panes.ts';
import { restoreLayout, storedLayoutOf } from './stored-layout.ts';

// Panes are written as words of their tabs: "!" pins one, "*" marks the active one, "|" parts panes, ">" is the active pane.
function panes(text: string): EditorWorkspaceState {
  if (!text) return NO_PANES;
  const parts = text.split('|').map((part) => part.trim());
  const islands = parts.map((part, index) => {
    const words = part.replace('>', '').trim().split(' ');
    const pathOf = (word: string) => word.replace(/[!*]/g, '');
    const tabs = words.map((word) => ({ path: pathOf(word), pinned: word.includes('!') }));
    const activePath = pathOf(words.find((word) => word.includes('*')) ?? words[0]!);
    return { id: `island-${index + 1}`, tabs, activePath, weight: 1 / parts.length };
  });
  const active = parts.findIndex((part) => part.startsWith('>'));
  return { islands, activeIslandId: `island-${Math.max(0, active) + 1}` };
}
const written = ({ islands, activeIslandId }: EditorWorkspaceState): string =>
  islands
    .map(({ id, tabs, activePath }) => {
      const words = tabs.map(({ path, pinned }) => `${pinned ? '!' : ''}${path}${path === activePath ? '*' : ''}`);
      return (id === activeIslandId && islands.length > 1 ? '> ' : '') + words.join(' ');
    })
    .join(' | ');

const newId = () => 'island-9';
const first = 'island-1';
const second = 'island-2';

test.each<[name: string, before: string, rule: PaneRule, after: string]>([
  ['the first page', '', (state) => openTab(state, 'a', 'replace', newId), 'a*'],
  ['in place of the active tab', 'x a* b', (state) => openTab(state, 'c', 'replace', newId), 'x c* b'],
  ['a pinned tab stays', '!x* !y b', (state) => openTab(state, 'c', 'replace', newId), '!x !y c* b'],
  ['beside the active tab', 'a* b', (state) => openTab(state, 'c', 'tab', newId), 'a c* b'],
  ['never among the pinned', '!x* !y b', (state) => openTab(state, 'c', 'tab', newId), '!x !y c* b'],
  ['what is open is selected', 'a* b', (state) => openTab(state, 'b', 'tab', newId), 'a b*'],
  [
    'to the right, even if open',
    'a* | > b* | c*',
    (state) => openTab(state, 'b', 'right', newId),
    'a* | b* | > b* | c*',
  ],
  ['select', '> a* | b* c', (state) => selectTab(state, second, 'c'), 'a* | > b c*'],

  ['closing gives way to the right', 'a b* c', (state) => closeTab(state, first, 'b'), 'a c*'],
  ['closing the last tab', 'a b*', (state) => closeTab(state, first, 'b'), 'a*'],
  ['closing another tab', 'a b*', (state) => closeTab(state, first, 'a'), 'b*'],
  ['closing a pane in the middle', 'a* | > b* | c*', (state) => closeTab(state, second, 'b'), 'a* | > c*'],
  ['closing the rightmost pane', 'a* | > b*', (state) => closeTab(state, second, 'b'), 'a*'],
  ['closing everything', 'a*', (state) => closeTab(state, first, 'a'), ''],
  ['a folder is removed', 'F/a F* b | F/c*', (state) => closePaths(state, ['F']), 'b*'],

  ['pin', '!x a b*', (state) => pinTab(state, first, 'b', true), '!x !b* a'],
  ['unpin', '!x* !y b', (state) => pinTab(state, first, 'x', false), '!y x* b'],
  ['reorder', 'a* b c', (state) => moveTab(state, first, 'a', 2), 'b c a*'],
  ['a pinned tab stays in front', '!x* !y b', (state) => moveTab(state, first, 'x', 9), '!y !x* b'],
  ['others stay behind', '!x a b*', (state) => moveTab(state, first, 'b', 0), '!x b* a'],

  ['a folder takes a name in use', 'A/x* !B/x C | A/y*', (state) => followMove(state, 'A', 'B'), '> !B/x* C | B/y*'],
  ['a name that only begins alike', 'AB/x*', (state) => followMove(state, 'A', 'B'), 'AB/x*'],
])('%s: %s', (_, before, rule, after) => {
  const state = rule(panes(before));
  expect(written(state)).toBe(after);
  const total = state.islands.reduce((sum, { weight }) => sum + weight, 0);
  expect(total).toBeCloseTo(state.islands.length ? 1 : 0);
});

test('what changes nothing gives back the same state', () => {
  const state = panes('> !a* b | c*');
  const rules: PaneRule[] = [
    (panes) => selectTab(panes, first, 'a'),
    (panes) => selectTab(panes, 'island-7', 'a'),
    (panes) => openTab(panes, 'a', 'tab', newId),
    (panes) => closeTab(panes, second, 'a'),
    (panes) => pinTab(panes, first, 'a', true),
    (panes) => moveTab(panes, first, 'a', 5),
    (panes) => followMove(panes, 'x', 'y'),
    (panes) => resizePanes(panes, second, first, 0.1),
    (panes) => resizePanes(panes, first, second, Number.NaN),
  ];
  for (const rule of rules) expect(rule(state)).toBe(state);
});

test('no pane loses all of its width', () => {
  const widths = (delta: number) =>
    resizePanes(panes('a* | b*'), first, second, delta).islands.map(({ weight }) => weight);
  expect(widths(0.25)).toEqual([0.75, 0.25]);
  expect(Math.min(...widths(5), ...widths(-5))).toBeGreaterThan(0);
});

test.each<[name: string, stored: string, existing: string[], after: string]>([
  ['pages that are gone', 'a b* | > c*', ['a'], 'a*'],
  ['pinned tabs come first', 'a !b*', ['a', 'b'], '!b* a'],
  ['nothing is left', 'a*', [], ''],
])('a stored layout: %s', (_, stored, existing, after) => {
  const restored = restoreLayout(storedLayoutOf(panes(stored)), (path) => existing.includes(path));
  expect(written(restored)).toBe(after);
});

test('a stored layout with a width of nothing shares the room equally', () => {
  const stored = storedLayoutOf(panes('a* | b*'));
  stored.islands[0]!.weight = 0;
  expect(restoreLayout(stored, () => true).islands.map(({ weight }) => weight)).toEqual([0.5, 0.5]);
});
