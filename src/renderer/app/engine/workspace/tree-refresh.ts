import { pageBasename } from '@corvelane/protocol';
import { inBackground } from '../connection/reads.ts';
import type { Toasts } from '../toasts.ts';
import type { OpenPage } from './open-page.ts';
import type { WorkspaceTree } from './tree.ts';

const QUIET_MS = 120;
/** Some programs replace a file by removing it first. */
const GRACE_MS = 350;

/** Reads the workspace again once a burst of changes is over, and leaves an open page that is gone. */
export function treeRefresh(
  { refreshTree, pathInWorkspace }: WorkspaceTree,
  { openPath, closeOpenPage }: OpenPage,
  others: readonly (() => Promise<void>)[],
  toast: Toasts,
) {
  let scheduled: ReturnType<typeof setTimeout> | undefined;

  function checkOpenPathAlive(): void {
    const path = openPath();
    if (path === null || pathInWorkspace(path)) return;
    setTimeout(() => {
      if (openPath() !== path || pathInWorkspace(path)) return;
      closeOpenPage();
      toast.info(`“${pageBasename(path)}” was deleted or moved outside the app.`);
    }, GRACE_MS);
  }

  function refresh(): void {
    inBackground('Reading the changed workspace', refreshTree().then(checkOpenPathAlive));
    for (const read of others) inBackground('Reading the changed workspace', read());
  }

  return {
    scheduleTreeRefresh: (): void => {
      clearTimeout(scheduled);
      scheduled = setTimeout(refresh, QUIET_MS);
    },
  };
}
