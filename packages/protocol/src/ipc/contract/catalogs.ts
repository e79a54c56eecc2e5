/*
 * Describes the parameters and results of the calls that list library agents and model catalogs,
 * add a library agent and test a provider profile. The table holds schemas and no behaviour;
 * `engine.ts` spreads it into the one contract, where its method names must differ from those of
 * the other tables.
 */
import { LibraryAgent } from '../../model/agents/library-agents.ts';
import { ProviderCatalog, ProviderModels } from '../../model/agents/models.ts';
import { record, z } from '../../util/schema.ts';
import { method } from '../rpc.ts';
import { Nothing } from './fields.ts';

export const catalogMethods = {
  'agent.library': method(Nothing, record({ agents: z.array(LibraryAgent) })),
  'agent.library.add': method(
    record({ slug: z.string(), schedule: z.string().optional(), routineOn: z.boolean() }),
    record({ path: z.string() }),
  ),
  /** The models that can run now. */
  'model.catalog': method(Nothing, record({ catalogs: z.array(ProviderCatalog) })),
  'model.catalog.all': method(Nothing, record({ catalogs: z.array(ProviderModels) })),
  'provider.test': method(
    record({ profileId: z.string() }),
    record({ ok: z.boolean(), modelRef: z.string(), errorKind: z.string().optional(), message: z.string() }),
  ),
};
