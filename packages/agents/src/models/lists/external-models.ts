import type { ExternalAgentId } from '@corvelane/protocol';

/** The models of an agent program that the person is signed in to. */
export interface ExternalCatalog {
  readonly id: ExternalAgentId;
  readonly label: string;
  readonly models: readonly { id: string; label: string }[];
}

/** The provider's model whose price stands for a program's. What follows "[" only sets the effort. */
export const externalPricedAs = (agentId: ExternalAgentId, modelId: string) =>
  agentId === 'codex' ? { providerId: 'openai', modelId: modelId.split('[')[0]! } : null;
