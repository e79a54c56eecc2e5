import { signal } from '@angular/core';
import type { EditorWorkspaceSetting, TreeNode } from '@corvelane/protocol';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { editorWorkspace } from './editor-workspace.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const page = (path: string): TreeNode => ({ path, name: path, kind: 'page' });

function workspaceWith(
  paths: string[],
  stored: EditorWorkspaceSetting | null = null,
  lastOpenPage: string | null = null,
) {
  const tree = signal(paths.map(page));
  let layout = stored;
  let active: string | null = null;
  const panes = editorWorkspace(
    { tree, hasDocument: () => false, addPathLifecycleListener: () => () => {} },
    {
      editorWorkspace: () => layout,
      lastOpenPage: () => lastOpenPage,
      setEditorWorkspace: (changed) => (layout = changed),
    },
    { setActiveIsland: (id) => (active = id) },
  );
  return {
    panes,
    setTree: (now: string[]) => {
      tree.set(now.map(page));
      panes.checkTabs(tree());
    },
    shown: () => ({
      tabs: panes.state().islands.map(({ tabs }) => tabs.map(({ path }) => path).join(' ')),
      stored: layout?.islands.map(({ tabs }) => tabs.map(({ path }) => path).join(' ')),
      active,
    }),
  };
}

test('a change of address that fails takes back its own changes, and no others', () => {
  const { panes, shown } = workspaceWith(['a', 'b', 'c']);
  panes.open('a', 'tab');
  panes.mutateForNavigation(() => panes.openAdmitted('b', 'right'));
  panes.lifecycle.moved('a', 'A');
  panes.mutateForNavigation(() => panes.openAdmitted('c', 'right'));
  expect(shown().tabs).toEqual(['A', 'b', 'c']);

  panes.rollbackNavigationTransaction('island-1');
  expect(shown()).toEqual({ tabs: ['A'], stored: ['A'], active: 'island-1' });
  panes.rollbackNavigationTransaction('island-7');
  panes.open('b', 'right');
  expect(shown()).toMatchObject({ tabs: ['A', 'b'], active: 'island-2' });
});

test('a mutation that throws leaves nothing behind', () => {
  const { panes, shown } = workspaceWith(['a', 'b']);
  panes.open('a', 'tab');
  const failing = () => {
    panes.openAdmitted('b', 'tab');
    throw new Error('no');
  };
  expect(() => panes.mutateForNavigation(failing)).toThrow('no');
  panes.open('b', 'right');
  panes.rollbackNavigationTransaction(null);
  expect(shown().tabs).toEqual(['a', 'b']);
});

test('a page that goes missing keeps its tab for a moment', () => {
  const { panes, setTree, shown } = workspaceWith(['a', 'b', 'c']);
  for (const path of ['a', 'b', 'c']) panes.open(path, 'tab');
  setTree(['c']);
  vi.advanceTimersByTime(200);
  setTree(['b', 'c']);
  expect(shown().tabs).toEqual(['a b c']);
  vi.advanceTimersByTime(150);
  expect(shown().tabs).toEqual(['b c']);
});

test('panes come back as they were, as far as their pages exist', () => {
  const { panes, shown } = workspaceWith(['a', 'b']);
  panes.open('a', 'tab');
  panes.open('b', 'right');
  const layout = { version: 1, ...panes.state() } as unknown as EditorWorkspaceSetting;

  const again = workspaceWith(['b', 'c'], layout, 'c');
  again.panes.restore();
  expect(again.shown()).toEqual({ tabs: ['b'], stored: ['b'], active: 'island-2' });
  again.panes.open('c', 'right');
  expect(again.shown().active).toBe('island-3');

  const elsewhere = workspaceWith(['c'], layout, 'c');
  elsewhere.panes.restore();
  expect(elsewhere.shown().tabs).toEqual(['c']);
  elsewhere.panes.restore('closed');
  expect(elsewhere.shown()).toEqual({ tabs: [], stored: [], active: null });
  expect(shown().tabs).toEqual(['a', 'b']);
});
