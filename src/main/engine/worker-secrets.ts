import type { WorkerSecrets } from '@corvelane/shared/engine-messages';

/** A part of the shell that keeps something the engine works with. */
export type SecretSource = () => Partial<WorkerSecrets> | Promise<Partial<WorkerSecrets>>;

const NOTHING: WorkerSecrets = {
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

export async function workerSecrets(sources: readonly SecretSource[]): Promise<WorkerSecrets> {
  const parts = await Promise.all(sources.map(async (source) => source()));
  return Object.assign({}, NOTHING, ...parts) as WorkerSecrets;
}
