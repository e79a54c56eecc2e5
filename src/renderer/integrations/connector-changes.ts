/*
 * Binds the engine client's connector calls to one EngineService and returns them as plain
 * functions. Updating and refreshing tools unwrap the reply, so callers get the connector or the
 * tool cache itself; the others pass the client's promise on.
 */
import type { Params } from '../app/engine/contract.ts';
import type { EngineService } from '../app/engine/engine-service.ts';

/**
 * The client is taken from the service once, when this is called, and the returned functions keep
 * using it.
 */
export const connectorChanges = ({ client }: EngineService) => ({
  createConnector: (input: Params<'connector.create'>) => client['connector.create'](input),
  updateConnector: async (id: string, patch: Params<'connector.update'>['patch']) =>
    (await client['connector.update']({ id, patch })).connector,
  removeConnector: (id: string, deletePage: boolean) => client['connector.remove']({ id, deletePage }),
  refreshConnectorTools: async (id: string) => (await client['connector.refreshTools']({ id })).cache,
  testConnector: (id: string) => client['connector.test']({ id }),
  connectorSignIn: (id: string, step: 'start' | 'check') => client['connector.signIn']({ id, step }),
});
