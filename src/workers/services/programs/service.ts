import type { ExternalCatalog } from '@corvelane/agents/models/external-models';
import { externalCatalogsFrom } from '@corvelane/agents/programs/catalogs';
import { createExternalAgentsHost, type ExternalAgentsHost } from '@corvelane/agents/programs/host';
import type { Service } from '../../workspace/workspace.ts';
import { checkHandlers } from './checks.ts';

/** The agent programs of other makers. */
export interface Programs {
  readonly host: ExternalAgentsHost;
  /** Of those that are installed, signed in and not switched off. */
  catalogs(disabledProviders: readonly string[]): Promise<ExternalCatalog[]>;
}

/** `resolveAdapter` finds the scripts of the adapters elsewhere than among the packages. */
export const programsBy = (resolveAdapter?: (packageName: string) => string | null): Service<Programs> => ({
  start({ start: { externalAgentsDir, workspacePath, nodeExecPath, appVersion } }) {
    const host = createExternalAgentsHost({
      externalAgentsDir,
      workspaceRoot: workspacePath,
      nodeExecPath,
      appVersion,
      ...(resolveAdapter && { resolveAdapter }),
    });
    return { host, catalogs: async (disabled) => externalCatalogsFrom(await host.state.read(), disabled) };
  },
  handlers: (workspace) => ({
    'external.state': () => ({ agents: [] }),
    'external.checkUpdates': () => ({ agents: [] }),
    'external.limits': () => ({ limits: { unavailable: 'not_installed' } }),
    ...checkHandlers(workspace),
  }),
});

export const programs = programsBy();
