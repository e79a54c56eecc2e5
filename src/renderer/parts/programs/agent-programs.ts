import type { ExternalAgentId, SignInMethod } from '@corvelane/protocol';
import type { Params } from '../../app/engine/contract.ts';
import type { EngineService } from '../../app/engine/engine-service.ts';

/** Installs, signs in and tries the agent programs of other makers. */
export const agentPrograms = ({ client }: EngineService) => ({
  checkExternalUpdates: async (force = false) => (await client['external.checkUpdates']({ force })).agents,
  planLimits: async (agentId: ExternalAgentId) => (await client['external.limits']({ agentId })).limits,
  externalInstall: async (agentId: ExternalAgentId, source: Params<'external.install'>['source']) =>
    (await client['external.install']({ agentId, source })).installed,
  externalRemove: async (agentId: ExternalAgentId): Promise<void> => {
    await client['external.remove']({ agentId });
  },
  externalInstallCancel: async (agentId: ExternalAgentId): Promise<void> => {
    await client['external.installCancel']({ agentId });
  },
  externalSignIn: async (agentId: ExternalAgentId, method: SignInMethod = 'browser') =>
    (await client['external.signIn']({ agentId, method })).sessionId,
  externalSignInInput: async (sessionId: string, text: string): Promise<void> => {
    await client['external.signInInput']({ sessionId, text });
  },
  externalSignInCancel: async (sessionId: string): Promise<void> => {
    await client['external.signInCancel']({ sessionId });
  },
  externalSignOut: async (agentId: ExternalAgentId): Promise<void> => {
    await client['external.signOut']({ agentId });
  },
  externalTest: (agentId: ExternalAgentId) => client['external.test']({ agentId }),
  externalProbe: (agentId: ExternalAgentId) => client['external.probe']({ agentId }),
});
