import { counted } from '../../ui/format/counted.ts';
import type { Bridge } from '../bridge.ts';
import type { Engine } from '../engine/engine.ts';
import type { Toasts } from '../engine/toasts.ts';
import { switchWorkspace } from './switch-workspace.ts';

type Workspaces = Pick<Bridge, 'pickWorkspaceFolder' | 'switchWorkspace' | 'backupWorkspace'>;

export function workspaceActions(engine: Pick<Engine, 'searchReindex'>, bridge: Workspaces, toast: Toasts) {
  return {
    reindex: async (): Promise<void> => {
      toast.info('Rebuilding the search index…');
      try {
        toast.success(`Search index rebuilt: ${counted(await engine.searchReindex(), 'page')}.`);
      } catch {
        toast.error('The search index could not be rebuilt.');
      }
    },
    /** The application starts again on the chosen folder. */
    switchWorkspace: async (): Promise<void> => {
      const path = await bridge.pickWorkspaceFolder();
      if (path !== null) await switchWorkspace(bridge, toast, path);
    },
    backup: async (): Promise<void> => {
      const outcome = await bridge.backupWorkspace();
      if (!outcome) return;
      if ('error' in outcome) toast.error(outcome.error);
      else toast.success(`Backed up to ${outcome.path}.`);
    },
  };
}
