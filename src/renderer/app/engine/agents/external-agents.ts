import type { EngineClient } from '@corvelane/protocol';
import type { Params } from '../contract.ts';

/** Agent programs of other makers on this computer. */
export const externalAgents = (client: EngineClient) => ({
  externalState: async (params: Params<'external.state'> = {}) => (await client['external.state'](params)).agents,
});
