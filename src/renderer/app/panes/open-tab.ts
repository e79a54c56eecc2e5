import {
  type EditorIsland,
  type EditorTab,
  type EditorWorkspaceState,
  islandHolding,
  islandOf,
  pinnedCount,
  replaceIsland,
  shareWidth,
} from './panes.ts';

/** Where a path opens: in place of the active tab, in a tab beside it, or in a new pane to the right. */
export type OpenDisposition = 'replace' | 'tab' | 'right';

export function openTab(
  state: EditorWorkspaceState,
  path: string,
  disposition: OpenDisposition,
  newId: () => string,
): EditorWorkspaceState {
  const active = islandOf(state, state.activeIslandId);
  if (!active) {
    if (state.islands.length > 0) return state;
    const island = paneWith(path, newId(), 1);
    return { islands: [island], activeIslandId: island.id };
  }
  if (disposition === 'right') return openToRight(state, active, paneWith(path, newId(), active.weight / 2));
  if (islandHolding(state, active.id, path)) return selectTab(state, active.id, path);
  const tabs = disposition === 'replace' ? inPlaceOfActive(active, path) : besideActive(active, path);
  return replaceIsland(state, { ...active, tabs, activePath: path });
}

export function selectTab(state: EditorWorkspaceState, islandId: string, path: string): EditorWorkspaceState {
  const island = islandHolding(state, islandId, path);
  if (!island) return state;
  if (island.activePath === path && state.activeIslandId === islandId) return state;
  return { ...replaceIsland(state, { ...island, activePath: path }), activeIslandId: islandId };
}

const unpinned = (path: string): EditorTab => ({ path, pinned: false });

const paneWith = (path: string, id: string, weight: number): EditorIsland => ({
  id,
  tabs: [unpinned(path)],
  activePath: path,
  weight,
});

function openToRight(state: EditorWorkspaceState, active: EditorIsland, opened: EditorIsland): EditorWorkspaceState {
  const islands = state.islands.flatMap((island) =>
    island === active ? [{ ...active, weight: opened.weight }, opened] : [island],
  );
  return { islands: shareWidth(islands), activeIslandId: opened.id };
}

function inPlaceOfActive({ tabs, activePath }: EditorIsland, path: string): readonly EditorTab[] {
  const index = tabs.findIndex((tab) => tab.path === activePath && !tab.pinned);
  return index < 0 ? tabs.toSpliced(pinnedCount(tabs), 0, unpinned(path)) : tabs.with(index, unpinned(path));
}

function besideActive({ tabs, activePath }: EditorIsland, path: string): readonly EditorTab[] {
  const index = tabs.findIndex((tab) => tab.path === activePath);
  return tabs.toSpliced(Math.max(pinnedCount(tabs), index + 1), 0, unpinned(path));
}
