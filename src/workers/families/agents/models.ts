import { classifyLoopError } from '@corvelane/agents/models/classify-error';
import { testProfile } from '@corvelane/agents/models/test-provider';
import type { EngineHandlers } from '@corvelane/protocol';
import type { AgentServices } from './agent-services.ts';

/** Which models there are, and whether a provider answers. */
export const modelHandlers = ({ registry }: AgentServices) =>
  ({
    'model.catalog': () => ({ catalogs: registry.catalogs() }),
    'model.catalog.all': () => ({ catalogs: registry.allCatalogs() }),
    'provider.test': ({ profileId }) => testProfile(registry, profileId, classifyLoopError),
  }) satisfies Partial<EngineHandlers>;
