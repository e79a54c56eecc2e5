import { movedPath } from '@corvelane/protocol';
import { type EditorIsland, type EditorTab, type EditorWorkspaceState, pinnedFirst } from './panes.ts';

/** Lets the tabs follow a move. Two tabs that come to show the same path become one. */
export function followMove(state: EditorWorkspaceState, from: string, to: string): EditorWorkspaceState {
  const islands = state.islands.map((island) => followInIsland(island, from, to));
  return islands.every((island, index) => island === state.islands[index]) ? state : { ...state, islands };
}

function followInIsland(island: EditorIsland, from: string, to: string): EditorIsland {
  if (!island.tabs.some((tab) => movedPath(tab.path, from, to) !== tab.path)) return island;
  const tabs = new Map<string, EditorTab>();
  for (const tab of island.tabs) {
    const path = movedPath(tab.path, from, to);
    tabs.set(path, { path, pinned: tab.pinned || (tabs.get(path)?.pinned ?? false) });
  }
  return { ...island, tabs: pinnedFirst([...tabs.values()]), activePath: movedPath(island.activePath, from, to) };
}
