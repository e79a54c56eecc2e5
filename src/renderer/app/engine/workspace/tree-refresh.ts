import { pageBasename } from '@corvelane/protocol';
import { afterQuiet } from '../connection/reads.ts';
import type { Concern } from '../concerns.ts';
import type { Toasts } from '../toasts.ts';
import type { OpenPage } from './open-page.ts';
import type { WorkspaceTree } from './tree.ts';

/** Some programs replace a file by removing it first. */
const GRACE_MS = 350;

/** Reads the workspace again once a burst of changes is over, and leaves an open page that is gone. */
export function treeRefresh(
  { refreshTree, pathInWorkspace }: WorkspaceTree,
  { openPath, closeOpenPage }: OpenPage,
  { hasDocument, missingFolder }: { hasDocument: (path: string) => boolean; missingFolder: () => unknown },
  toast: Toasts,
) {
  /** A page with an editor knows itself whether it is gone. */
  const isGone = (path: string): boolean => !pathInWorkspace(path) && !hasDocument(path) && !missingFolder();

  function checkOpenPathAlive(): void {
    const path = openPath();
    if (path === null || !isGone(path)) return;
    setTimeout(() => {
      if (openPath() !== path || !isGone(path)) return;
      closeOpenPage();
      toast.info(`“${pageBasename(path)}” was deleted or moved outside the app.`);
    }, GRACE_MS);
  }

  const refresh = afterQuiet('Reading the changed workspace', async () => {
    if (missingFolder()) return;
    await refreshTree();
    checkOpenPathAlive();
  });
  // A move is told before the links of all pages follow it, which can take seconds.
  return { offers: {}, hears: { 'tree.changed': refresh, 'path.moved': refresh } } satisfies Concern<object>;
}
