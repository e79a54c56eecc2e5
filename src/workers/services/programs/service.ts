import type { ExternalCatalog } from '@corvelane/agents/models/external-models';
import type { ExternalTurns } from '@corvelane/agents/runtime/turn/turn-params';
import type { Service } from '../../workspace/workspace.ts';

/** The vendors' own agent programs. */
export interface Programs {
  /** Of those that are installed, signed in and not switched off. */
  catalogs(disabledProviders: readonly string[]): Promise<ExternalCatalog[]>;
  readonly turns: ExternalTurns | null;
}

/** This build runs no agent programs. */
export const programs: Service<Programs> = {
  start: () => ({ catalogs: () => Promise.resolve([]), turns: null }),
  handlers: () => ({
    'external.state': () => ({ agents: [] }),
    'external.checkUpdates': () => ({ agents: [] }),
    'external.limits': () => ({ limits: { unavailable: 'not_installed' } }),
  }),
};
