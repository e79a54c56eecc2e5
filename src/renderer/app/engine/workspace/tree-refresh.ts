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
  toast: Toasts,
) {
  function checkOpenPathAlive(): void {
    const path = openPath();
    if (path === null || pathInWorkspace(path)) return;
    setTimeout(() => {
      if (openPath() !== path || pathInWorkspace(path)) return;
      closeOpenPage();
      toast.info(`“${pageBasename(path)}” was deleted or moved outside the app.`);
    }, GRACE_MS);
  }

  const refresh = afterQuiet('Reading the changed workspace', () => refreshTree().then(checkOpenPathAlive));
  return { offers: {}, hears: { 'tree.changed': refresh } } satisfies Concern<object>;
}
