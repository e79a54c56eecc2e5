/*
 * Answers the template calls of a workspace and reacts when a catalog connector gets connected.
 * The install code is loaded on the first call that needs it; listing what is installed reads the
 * settings alone and does not load it.
 */
import { loadSettings } from '@corvelane/core/workspace/settings';
import type { Service, Workspace } from '../../workspace/workspace.ts';
import { connectWaitingAgents } from './waiting-agents.ts';

// Reading bundles needs a good deal that the start does not wait for.
const installsOf = async (workspace: Workspace) => (await import('./installs.ts')).installsOf(workspace);

/** Ready-made sets of pages, agents and tasks. */
export const templates: Service = {
  start(workspace) {
    workspace.connectors.connectedFromCatalog.on((connected) => {
      connectWaitingAgents(workspace, connected).catch((error: unknown) => {
        console.error('agents that waited for a connector were not switched on for it', error);
      });
    });
  },
  handlers: (workspace) => {
    // Holds the promise, not the result, so calls that arrive during loading share one instance. A
    // preview id is known only to the instance that made it, so install has to reach the same one.
    let opened: ReturnType<typeof installsOf> | undefined;
    const installs = () => (opened ??= installsOf(workspace));
    return {
      'template.installed': async () => ({
        records: Object.values((await loadSettings(workspace.engine.root)).templates),
      }),
      'template.index': async ({ refresh }) => (await installs()).catalog.read({ refresh }),
      'template.previewInstall': async ({ source, settings }) => (await installs()).preview(source, settings),
      'template.install': async ({ previewId, switches }) => (await installs()).install(previewId, switches),
      'template.startFirstRun': async ({ id }) => (await installs()).startFirstRun(id),
    };
  },
};
