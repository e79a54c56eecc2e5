/*
 * Turns model references, texts that join a provider's id and a model's id, into entries of the
 * catalog, and builds the reference of a provider's default. An unknown provider or model gives
 * undefined, never an exception of its own.
 */
import {
  formatModelRef,
  type ModelInfo,
  parseModelRef,
  type ProviderCatalog,
} from '@corvelane/protocol/model/agents/models';

/** The model that a message will use: the chat's own, else the agent's, else the default. */
export function effectiveModel(
  chatRef: string | undefined,
  agentRef: string | undefined,
  defaultRef: string | undefined,
  catalog: readonly ProviderCatalog[],
): ModelInfo | undefined {
  // With || an empty reference counts as not set, so '' falls through to the next one, as null
  // would.
  return catalogModel(chatRef || agentRef || defaultRef || '', catalog);
}

export function catalogModel(ref: string, catalog: readonly ProviderCatalog[]): ModelInfo | undefined {
  const parsed = parseModelRef(ref);
  const provider = parsed && catalog.find(({ providerId }) => providerId === parsed.providerId);
  return provider?.models.find(({ id }) => id === parsed?.modelId);
}

export function providerDefaultModelRef(providerId: string, catalog: readonly ProviderCatalog[]): string | undefined {
  const provider = catalog.find((entry) => entry.providerId === providerId);
  // A default that is no longer listed gives the first model; an empty list gives undefined.
  const model = provider?.models.find(({ id }) => id === provider.defaultModel) ?? provider?.models[0];
  return model && formatModelRef(providerId, model.id);
}
