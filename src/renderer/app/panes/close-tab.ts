import { isUnderFolder } from '@corvelane/protocol';
import { type EditorWorkspaceState, islandHolding, replaceIsland, shareWidth } from './panes.ts';

/** The right neighbour takes the place of what closes, be it a tab or the pane that lost its last one. */
export function closeTab(state: EditorWorkspaceState, islandId: string, path: string): EditorWorkspaceState {
  const island = islandHolding(state, islandId, path);
  if (!island) return state;
  const index = island.tabs.findIndex((tab) => tab.path === path);
  const tabs = island.tabs.toSpliced(index, 1);
  const next = tabs[index] ?? tabs.at(-1);
  if (!next) return closeIsland(state, islandId);
  return replaceIsland(state, {
    ...island,
    tabs,
    activePath: island.activePath === path ? next.path : island.activePath,
  });
}

function closeIsland({ islands, activeIslandId }: EditorWorkspaceState, id: string): EditorWorkspaceState {
  const index = islands.findIndex((island) => island.id === id);
  const left = islands.toSpliced(index, 1);
  const next = left[index] ?? left.at(-1);
  return { islands: shareWidth(left), activeIslandId: activeIslandId === id ? (next?.id ?? null) : activeIslandId };
}

/** Closes every tab of these paths and of what lies below them, as the person would, one by one. */
export function closePaths(state: EditorWorkspaceState, paths: readonly string[]): EditorWorkspaceState {
  const gone = state.islands.flatMap(({ id, tabs }) =>
    tabs.filter((tab) => paths.some((path) => isUnderFolder(path, tab.path))).map(({ path }) => ({ id, path })),
  );
  return gone.reduce((next, { id, path }) => closeTab(next, id, path), state);
}
