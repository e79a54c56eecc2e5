import type { LanguageModelV4 } from '@ai-sdk/provider';
import { ownEntry } from '@corvelane/protocol';
import {
  GATEWAY_PROVIDER_ID,
  parseModelRef,
  type ModelInfo,
  type ProviderCatalog,
  type ProviderModels,
} from '@corvelane/protocol/model/agents/models';
import { relayToken } from '@corvelane/protocol/model/cloud/cloud-requests';
import { languageModel, wireFamily, type WireFamily } from './language-models.ts';
import type { ExternalCatalog } from './lists/external-models.ts';
import { allCatalogs, catalogs, enabledProfiles, modelInfoOf, type RegistryInputs } from './lists/offered-models.ts';
import type { ProviderProfile } from './profiles.ts';

/** Answers from keys, settings and lists as they are at the moment of the question. */
export interface ModelRegistry {
  /** The providers that can be used. */
  readonly enabled: readonly ProviderProfile[];
  languageModel(ref: string): Promise<LanguageModelV4>;
  wireFamily(ref: string): WireFamily;
  modelInfo(ref: string): ModelInfo | null;
  /** Whether the person gave the provider's address. */
  ownEndpoint(ref: string): boolean;
  /** The models offered for runs. */
  catalogs(): ProviderCatalog[];
  /** All models, to pick from. */
  allCatalogs(): ProviderModels[];
  external(): readonly ExternalCatalog[];
  /** The text without any key or sign-in that is held now. */
  withoutKeys(text: string): string;
}

/** Shorter texts are placeholders for servers that want no key, and may be in any word. */
const SHORTEST_KEY = 8;

function withoutKeys({ keys, account }: RegistryInputs, text: string): string {
  // The longest first: one key may begin with another.
  const held = [...Object.values(keys), account ? relayToken(account) : ''].filter(
    ({ length }) => length >= SHORTEST_KEY,
  );
  return held.toSorted((a, b) => b.length - a.length).reduce((shown, key) => shown.replaceAll(key, '…'), text);
}

/** Keys are asked for with each use, so that none is kept here. */
export const createRegistry = (read: () => RegistryInputs): ModelRegistry => ({
  get enabled() {
    return enabledProfiles(read());
  },
  languageModel: async (ref) => languageModel(read(), ref),
  wireFamily: (ref) => wireFamily(read(), ref),
  modelInfo: (ref) => modelInfoOf(read(), ref),
  ownEndpoint(ref) {
    const providerId = parseModelRef(ref)?.providerId ?? '';
    return providerId !== GATEWAY_PROVIDER_ID && Boolean(ownEntry(read().baseUrls ?? {}, providerId));
  },
  catalogs: () => catalogs(read()),
  allCatalogs: () => allCatalogs(read()),
  external: () => read().external ?? [],
  withoutKeys: (text) => withoutKeys(read(), text),
});
