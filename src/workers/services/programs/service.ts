import type { ExternalCatalog } from '@corvelane/agents/models/lists/external-models';
import { externalCatalogsFrom } from '@corvelane/agents/programs/installed/catalogs';
import { createExternalAgentsHost, type ExternalAgentsHost } from '@corvelane/agents/programs/installed/host';
import { externalAgentMethods } from '@corvelane/protocol/ipc/contract/external-agents';
import { answeredLater } from '../../workspace/answered-later.ts';
import type { Service } from '../../workspace/workspace.ts';
import { cardsOf } from './cards.ts';
import { UnderWay } from './under-way.ts';

/** The agent programs of other makers. */
interface Programs {
  readonly host: ExternalAgentsHost;
  readonly underWay: UnderWay;
  /** Of those that are installed, signed in and not switched off. */
  catalogs(disabledProviders: readonly string[]): Promise<ExternalCatalog[]>;
}

/** A program that does not end when it is told to has two seconds. */
const ENDING_MS = 5_000;

/** `resolveAdapter` finds the scripts of the adapters elsewhere than among the packages. */
export const programsBy = (resolveAdapter?: (packageName: string) => string | null): Service<Programs> => ({
  start({ start: { externalAgentsDir, workspacePath, nodeExecPath, appVersion } }, ending) {
    const host = createExternalAgentsHost({
      externalAgentsDir,
      workspaceRoot: workspacePath,
      nodeExecPath,
      appVersion,
      ...(resolveAdapter && { resolveAdapter }),
    });
    const underWay = new UnderWay();
    ending.add('installing and signing in to agent programs', () => underWay.end(), ENDING_MS);
    return { host, underWay, catalogs: async (disabled) => externalCatalogsFrom(await host.state.read(), disabled) };
  },
  handlers(workspace) {
    const { 'external.state': _, ...others } = externalAgentMethods;
    return {
      ...answeredLater(others, async () => (await import('./handlers.ts')).programHandlers(workspace)),
      // Windows ask for it when they open.
      'external.state': ({ detect = false }) => cardsOf(workspace, detect),
    };
  },
});

export const programs = programsBy();
