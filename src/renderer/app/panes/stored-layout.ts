import type { EditorWorkspaceSetting } from '@corvelane/protocol';
import { type EditorIsland, type EditorTab, type EditorWorkspaceState, pinnedFirst, shareWidth } from './panes.ts';

export const storedLayoutOf = ({ islands, activeIslandId }: EditorWorkspaceState): EditorWorkspaceSetting => ({
  version: 1,
  islands: islands.map((island) => ({ ...island, tabs: island.tabs.map((tab) => ({ ...tab })) })),
  activeIslandId,
});

/** What is left of a stored layout in a workspace that may have changed since. */
export function restoreLayout(stored: EditorWorkspaceSetting, exists: (path: string) => boolean): EditorWorkspaceState {
  const weighted = stored.islands.every(({ weight }) => Number.isFinite(weight) && weight > 0);
  const islands = shareWidth(
    stored.islands.flatMap((island) => restoreIsland(weighted ? island : { ...island, weight: 1 }, exists)),
  );
  const active = islands.find(({ id }) => id === stored.activeIslandId) ?? islands[0];
  return { islands, activeIslandId: active?.id ?? null };
}

function restoreIsland(island: EditorIsland, exists: (path: string) => boolean): EditorIsland[] {
  const kept = new Map<string, EditorTab>();
  for (const { path, pinned } of island.tabs) {
    if (exists(path) && !kept.has(path)) kept.set(path, { path, pinned });
  }
  const tabs = pinnedFirst([...kept.values()]);
  const [first] = tabs;
  if (!first) return [];
  return [
    {
      id: island.id,
      tabs,
      activePath: kept.has(island.activePath) ? island.activePath : first.path,
      weight: island.weight,
    },
  ];
}
