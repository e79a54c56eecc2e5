import { computed } from '@angular/core';
import type { EditorWorkspaceSetting, TreeNode } from '@corvelane/protocol';
import type { PathLifecycleListener } from '../engine/workspace/open-page.ts';
import { moveTab, pinTab } from './arrange-tabs.ts';
import { closePaths, closeTab } from './close-tab.ts';
import { followMove } from './follow-move.ts';
import { type OpenDisposition, openTab, selectTab } from './open-tab.ts';
import { paneTransactions } from './pane-transactions.ts';
import { type EditorWorkspaceState, islandOf, NO_PANES } from './panes.ts';
import { resizePanes } from './resize-panes.ts';
import { restoreLayout, storedLayoutOf } from './stored-layout.ts';

/** Programs often replace a file by removing it first. */
const GRACE_MS = 350;

interface Workspace {
  tree: () => readonly TreeNode[];
  /** Such a page knows itself whether it is gone. */
  hasDocument: (path: string) => boolean;
  addPathLifecycleListener: (listener: PathLifecycleListener) => () => void;
}

interface Layouts {
  editorWorkspace: () => EditorWorkspaceSetting | null;
  lastOpenPage: () => string | null;
  setEditorWorkspace: (layout: EditorWorkspaceSetting) => void;
}

export function editorWorkspace(
  engine: Workspace,
  settings: Layouts,
  session: { setActiveIsland: (islandId: string | null) => void },
) {
  const panes = paneTransactions((state) => {
    session.setActiveIsland(state.activeIslandId);
    settings.setEditorWorkspace(storedLayoutOf(state));
  });
  const { state, apply, newIslandId } = panes;
  const known = computed(() => pathsOf(engine.tree()));
  const activeIslandId = computed(() => state().activeIslandId);
  const activeIsland = computed(() => islandOf(state(), state().activeIslandId) ?? null);
  const activePath = computed(() => activeIsland()?.activePath ?? null);

  /** The tree as it was when this window moved or removed something; until it is read again it says nothing new. */
  let outdatedTree: readonly TreeNode[] | undefined;
  const doubtful = new Set<string>();

  function openAdmitted(path: string, disposition: OpenDisposition): void {
    const before = state();
    let id: string | undefined;
    apply((panes) => {
      const next = openTab(panes, path, disposition, () => (id ??= newIslandId()));
      if (next === before) id ??= before.activeIslandId ?? undefined;
      return next;
    });
    if (state() === before) session.setActiveIsland(before.activeIslandId);
  }

  /** Not in the workspace, nor in an editor, where it may hold what no file has. */
  const isMissing = (path: string): boolean => !known().has(path) && !engine.hasDocument(path);
  function closeMissing(paths: readonly string[]): void {
    for (const path of paths) doubtful.delete(path);
    const missing = paths.filter(isMissing);
    if (missing.length) apply((panes) => closePaths(panes, missing));
  }

  function adopt(restored: EditorWorkspaceState, store = true): void {
    panes.adopt(restored);
    session.setActiveIsland(restored.activeIslandId);
    if (store) settings.setEditorWorkspace(storedLayoutOf(restored));
  }

  const lifecycle = {
    moved: (from: string, to: string): void => {
      outdatedTree = engine.tree();
      apply((panes) => followMove(panes, from, to));
    },
    removed: (path: string): void => {
      outdatedTree = engine.tree();
      apply((panes) => closePaths(panes, [path]));
    },
  };
  engine.addPathLifecycleListener(lifecycle);

  return {
    state,
    activeIslandId,
    activeIsland,
    activePath,
    lifecycle,

    /** Whether the path is a page, file or folder of the workspace. */
    holds: (path: string): boolean => known().has(path),
    isMissing,
    /** Opens what the workspace holds, and nothing else. */
    open: (path: string, disposition: OpenDisposition): void => {
      if (known().has(path)) openAdmitted(path, disposition);
    },
    openAdmitted,
    select: (islandId: string, path: string): void => apply((panes) => selectTab(panes, islandId, path)),
    close: (islandId: string, path: string): void => apply((panes) => closeTab(panes, islandId, path)),
    pin: (islandId: string, path: string, pinned: boolean): void =>
      apply((panes) => pinTab(panes, islandId, path, pinned)),
    moveTab: (islandId: string, path: string, index: number): void =>
      apply((panes) => moveTab(panes, islandId, path, index)),
    resize: (leftId: string, rightId: string, deltaWeight: number): void =>
      apply((panes) => resizePanes(panes, leftId, rightId, deltaWeight)),

    mutateForNavigation: (mutation: () => void): ((sessionIslandId: string | null) => void) => {
      const undo = panes.mutate(mutation);
      return (sessionIslandId) => {
        undo();
        session.setActiveIsland(sessionIslandId);
      };
    },
    commitNavigationTransaction: panes.commit,
    rollbackNavigationTransaction: (sessionIslandId: string | null): void => {
      if (panes.rollBack()) session.setActiveIsland(sessionIslandId);
    },

    /** Closes the tabs whose files are gone from the tree, and still are a moment later. */
    checkTabs: (tree: readonly TreeNode[]): void => {
      if (tree === outdatedTree) return;
      outdatedTree = undefined;
      const open = state().islands.flatMap(({ tabs }) => tabs.map(({ path }) => path));
      const missing = open.filter((path) => isMissing(path) && !doubtful.has(path));
      if (!missing.length) return;
      for (const path of missing) doubtful.add(path);
      setTimeout(closeMissing, GRACE_MS, missing);
    },

    /** "closed" is for a window that is opened again after a failure: a page that caused it stays shut. */
    restore: (mode: 'saved' | 'closed' = 'saved'): void => {
      if (mode === 'closed') return adopt(NO_PANES);
      const stored = settings.editorWorkspace();
      if (stored) {
        const restored = restoreLayout(stored, (path) => known().has(path));
        if (!stored.islands.length || restored.islands.length) return adopt(restored);
      }
      const last = settings.lastOpenPage();
      if (last !== null && known().has(last)) adopt(openTab(NO_PANES, last, 'tab', newIslandId));
      else adopt(NO_PANES, stored !== null);
    },
  };
}

function pathsOf(nodes: readonly TreeNode[], paths = new Set<string>()): ReadonlySet<string> {
  for (const { path, children } of nodes) {
    paths.add(path);
    if (children) pathsOf(children, paths);
  }
  return paths;
}
