import type { WorkerSecrets } from './engine-messages.ts';

/** What the engine holds until the shell has sent something, and what the shell sends for a part that it lacks. */
export const NO_SECRETS: WorkerSecrets = {
  providerKeys: {},
  providerBaseUrls: {},
  connectorSecrets: {},
  connectorTokens: {},
  connectorOrigins: {},
  consentedCommands: [],
  signedInConnectors: [],
  pluginSettings: {},
  cloudSession: null,
  deviceName: '',
};
