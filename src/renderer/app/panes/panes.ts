import type { EditorWorkspaceIslandSetting, EditorWorkspaceTabSetting } from '@corvelane/protocol';

/** One open path. */
export type EditorTab = Readonly<EditorWorkspaceTabSetting>;

/** One pane: its tabs, pinned ones first, never none. Its weight is its share of the row's width. */
export type EditorIsland = Readonly<Omit<EditorWorkspaceIslandSetting, 'tabs'>> & {
  readonly tabs: readonly EditorTab[];
};

/** The panes from left to right. Every rule gives back the same state object when it changes nothing. */
export interface EditorWorkspaceState {
  readonly islands: readonly EditorIsland[];
  readonly activeIslandId: string | null;
}

export const NO_PANES: EditorWorkspaceState = { islands: [], activeIslandId: null };

export const islandOf = (state: EditorWorkspaceState, id: string | null): EditorIsland | undefined =>
  state.islands.find((island) => island.id === id);

/** The island of that id, if it has a tab for the path. */
export const islandHolding = (state: EditorWorkspaceState, id: string, path: string): EditorIsland | undefined =>
  state.islands.find((island) => island.id === id && island.tabs.some((tab) => tab.path === path));

export const pinnedCount = (tabs: readonly EditorTab[]): number => tabs.filter((tab) => tab.pinned).length;

export const pinnedFirst = (tabs: readonly EditorTab[]): readonly EditorTab[] => [
  ...tabs.filter((tab) => tab.pinned),
  ...tabs.filter((tab) => !tab.pinned),
];

export const replaceIsland = (state: EditorWorkspaceState, island: EditorIsland): EditorWorkspaceState => ({
  ...state,
  islands: state.islands.map((other) => (other.id === island.id ? island : other)),
});

/** Makes the weights add up to 1. */
export function shareWidth(islands: readonly EditorIsland[]): readonly EditorIsland[] {
  const total = islands.reduce((sum, island) => sum + island.weight, 0);
  const usable = Number.isFinite(total) && total > 0;
  return islands.map((island) => ({ ...island, weight: usable ? island.weight / total : 1 / islands.length }));
}

/** So that new panes never take the id of one that is already there. */
export const highestIslandNumber = ({ islands }: EditorWorkspaceState): number =>
  Math.max(0, ...islands.map(({ id }) => Number(/^island-(\d+)$/.exec(id)?.[1] ?? 0)));
