import { signal } from '@angular/core';
import { isPagePath, isUnderFolder, movedPath } from '@corvelane/protocol';
import { inBackground } from '../connection/reads.ts';
import type { Concern } from '../concerns.ts';
import type { WorkspaceTree } from './tree.ts';

export type OpenPage = ReturnType<typeof openPage>['offers'];
export type PathKind = 'page' | 'folder' | 'file';

/** For whoever shows a path and must follow it, or let go of it. */
export interface PathLifecycleListener {
  moved?: (from: string, to: string, kind: PathKind) => void;
  removed?: (path: string, kind: PathKind) => void;
}

/** How the window shows another page. The navigation brings it. */
interface PageNavigation {
  /** The open page has another path now. */
  navigate: (path: string, options: { replaceUrl: boolean }) => void;
  /** The person asked for the page, wherever they are. */
  open: (path: string) => void;
  /** Leaves a page that is gone. */
  leave: () => void;
}

/** The page or file in the active editor pane, and what happens to it when paths change. */
export function openPage({ fileList, refreshTree }: Pick<WorkspaceTree, 'fileList' | 'refreshTree'>) {
  const openPath = signal<string | null>(null);
  const lifecycle = new Set<PathLifecycleListener>();
  let navigation: PageNavigation | null = null;

  const tell = (notice: (listener: PathLifecycleListener) => void): void => {
    for (const listener of Array.from(lifecycle)) {
      try {
        notice(listener);
      } catch (error) {
        console.error('Path lifecycle listener failed', error);
      }
    }
  };
  const navigate = (path: string): void => navigation?.navigate(path, { replaceUrl: true });
  const notifyPathMoved = (from: string, to: string, kind: PathKind): void =>
    tell((listener) => listener.moved?.(from, to, kind));
  const notifyPathRemoved = (path: string, kind: PathKind): void => tell((listener) => listener.removed?.(path, kind));
  const closeOpenPage = (): void => {
    if (openPath() === null) return;
    openPath.set(null);
    navigation?.leave();
  };
  const kindOf = (path: string): PathKind => {
    if (isPagePath(path)) return 'page';
    return fileList().some((file) => file.path === path) ? 'file' : 'folder';
  };
  /** Whoever moved it: all that shows the path, or something below it, shows it at the new one. */
  const followMove = (from: string, to: string): void => {
    const kind = kindOf(from);
    notifyPathMoved(from, to, kind);
    const shown = openPath();
    if (shown === null || !isUnderFolder(from, shown)) return;
    const now = movedPath(shown, from, to);
    openPath.set(now);
    // What a folder holds is known only when the workspace has been read again.
    if (kind === 'folder' && shown === from)
      inBackground(
        'Following a folder',
        refreshTree().then(() => navigate(now)),
      );
    else navigate(now);
  };

  return {
    offers: {
      openPath: openPath.asReadonly(),
      useNavigation: (installed: PageNavigation): void => void (navigation = installed),
      showPage: (path: string): void => navigation?.open(path),
      openPage: (path: string | null): void => openPath.set(path),
      closeOpenPage,

      followMove,
      /** The page is gone, and nothing of it need stay on screen. */
      leavePage: (path: string): void => {
        notifyPathRemoved(path, 'page');
        if (openPath() === path) closeOpenPage();
      },

      addPathLifecycleListener(listener: PathLifecycleListener): () => void {
        lifecycle.add(listener);
        return () => void lifecycle.delete(listener);
      },
      notifyPathMoved,
      notifyPathRemoved,
    },
    hears: { 'path.moved': ({ from, to }) => followMove(from, to) },
  } satisfies Concern<object>;
}
