import { type EditorTab, type EditorWorkspaceState, islandHolding, pinnedCount, replaceIsland } from './panes.ts';

/** A tab joins the pinned ones as their last, and leaves them as the first of the others. */
export function pinTab(
  state: EditorWorkspaceState,
  islandId: string,
  path: string,
  pinned: boolean,
): EditorWorkspaceState {
  return placeTab(state, islandId, path, (tab, others) =>
    tab.pinned === pinned ? undefined : { tab: { path, pinned }, index: pinnedCount(others) },
  );
}

/** The index counts the island's other tabs; pinned tabs stay in front of the others. */
export function moveTab(
  state: EditorWorkspaceState,
  islandId: string,
  path: string,
  index: number,
): EditorWorkspaceState {
  return placeTab(state, islandId, path, (tab, others, current) => {
    const border = pinnedCount(others);
    const [first, last] = tab.pinned ? [0, border] : [border, others.length];
    const place = Math.min(last, Math.max(first, index));
    return place === current ? undefined : { tab, index: place };
  });
}

function placeTab(
  state: EditorWorkspaceState,
  islandId: string,
  path: string,
  decide: (
    tab: EditorTab,
    others: readonly EditorTab[],
    current: number,
  ) => { tab: EditorTab; index: number } | undefined,
): EditorWorkspaceState {
  const island = islandHolding(state, islandId, path);
  if (!island) return state;
  const current = island.tabs.findIndex((tab) => tab.path === path);
  const others = island.tabs.toSpliced(current, 1);
  const placed = decide(island.tabs[current]!, others, current);
  return placed ? replaceIsland(state, { ...island, tabs: others.toSpliced(placed.index, 0, placed.tab) }) : state;
}
