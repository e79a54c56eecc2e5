import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openPage } from './open-page.ts';
import { treeRefresh } from './tree-refresh.ts';
import type { WorkspaceTree } from './tree.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a burst of changes is read once, and an open page that stays away is left', async () => {
  const files = new Set<string>();
  const toast = { show: vi.fn(), error: vi.fn(), success: vi.fn(), info: vi.fn() };
  const refreshTree = vi.fn(async () => {});
  const tree = { refreshTree, pathInWorkspace: (path: string) => files.has(path) } as unknown as WorkspaceTree;
  const open = openPage({ fileList: () => [], refreshTree } as unknown as WorkspaceTree).offers;
  open.openPage('Notes/Plan.md');
  const { 'tree.changed': changed } = treeRefresh(
    tree,
    open,
    { hasDocument: () => false, missingFolder: () => null },
    toast,
  ).hears;

  for (let change = 0; change < 10; change++) {
    changed();
    await vi.advanceTimersByTimeAsync(50);
  }
  expect(refreshTree).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(70);
  expect(refreshTree).toHaveBeenCalledOnce();
  files.add('Notes/Plan.md');
  await vi.advanceTimersByTimeAsync(1000);
  expect(open.openPath()).toBe('Notes/Plan.md');

  files.clear();
  changed();
  await vi.advanceTimersByTimeAsync(1000);
  expect([open.openPath(), toast.info.mock.calls]).toEqual([null, [['“Plan” was deleted or moved outside the app.']]]);
});
