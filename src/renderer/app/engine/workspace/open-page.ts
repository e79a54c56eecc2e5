import { signal } from '@angular/core';

export type OpenPage = ReturnType<typeof openPage>;
export type PathKind = 'page' | 'folder' | 'file';

/** For whoever shows a path and must follow it, or let go of it. */
export interface PathLifecycleListener {
  moved?: (from: string, to: string, kind: PathKind) => void;
  removed?: (path: string, kind: PathKind) => void;
}

/** How the window shows another page. The navigation brings it. */
export interface PageNavigation {
  navigate: (path: string, options: { replaceUrl: boolean }) => void;
  /** Leaves a page that is gone. */
  leave: () => void;
}

/** The page or file in the active editor pane, and what happens to it when paths change. */
export function openPage() {
  const openPath = signal<string | null>(null);
  const moves = new Map<string, string>();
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

  return {
    openPath: openPath.asReadonly(),
    useNavigation: (installed: PageNavigation): void => void (navigation = installed),
    navigate,
    openPage: (path: string | null): void => openPath.set(path),

    closeOpenPage: (): void => {
      if (openPath() === null) return;
      openPath.set(null);
      navigation?.leave();
    },

    followOpenPage: (from: string, to: string): void => {
      if (openPath() !== from) return;
      moves.set(from, to);
      openPath.set(to);
      navigate(to);
    },

    recordMove: (from: string, to: string): void => void moves.set(from, to),
    /** Where an open page went, told once: its editor carries the live text there instead of opening it again. */
    takeMove: (from: string): string | null => {
      const to = moves.get(from) ?? null;
      moves.delete(from);
      return to;
    },
    forgetMove: (from: string): void => void moves.delete(from),

    addPathLifecycleListener(listener: PathLifecycleListener): () => void {
      lifecycle.add(listener);
      return () => void lifecycle.delete(listener);
    },
    notifyPathMoved: (from: string, to: string, kind: PathKind): void =>
      tell((listener) => listener.moved?.(from, to, kind)),
    notifyPathRemoved: (path: string, kind: PathKind): void => tell((listener) => listener.removed?.(path, kind)),
  };
}
