import { loadSettings } from '@corvelane/core/workspace/settings';
import { credentialHeaders } from '@corvelane/protocol/model/cloud-requests';
import { GATEWAY_PROVIDER_ID, type ModelInfo } from '@corvelane/protocol/model/models';
import { ownEntry } from '@corvelane/protocol/util/schema';
import type { DeviceSession } from '@corvelane/shared/engine-messages';
import type { Secrets } from './secrets.ts';

type ByProvider<T> = Readonly<Record<string, T>>;

export interface ProviderProfile {
  readonly id: string;
  /** Listed with the profile, or asked of the provider. */
  readonly models: readonly ModelInfo[] | 'discover';
}

export interface ExternalCatalog {
  readonly id: string;
  readonly label: string;
  readonly models: readonly { id: string; label: string }[];
}

export interface ModelRegistry {
  /** The providers that are ready to be used. */
  readonly enabled: readonly ProviderProfile[];
  external(): readonly ExternalCatalog[];
}

export interface RegistryInputs {
  profiles: readonly ProviderProfile[];
  keys: ByProvider<string>;
  baseUrls: ByProvider<string>;
  account: DeviceSession | null;
  discovered: ByProvider<readonly ModelInfo[]>;
  enabledModels: ByProvider<readonly string[]>;
  external: readonly ExternalCatalog[];
}

/** What knows the providers. */
export interface ModelSource {
  /** With an address for it, the account's own gateway comes first. */
  profilesFor(gatewayUrl?: string): readonly ProviderProfile[];
  createRegistry(inputs: RegistryInputs): ModelRegistry;
  /** Empty when the provider does not answer. */
  discoverModels(
    profile: ProviderProfile,
    access: { baseUrl?: string | undefined; apiKey?: string | undefined; headers?: Record<string, string> },
  ): Promise<readonly ModelInfo[]>;
  clearDiscoveryCache(): void;
}

interface Sources {
  source: ModelSource;
  secrets: Secrets;
  externalCatalogs: (disabledProviders: readonly string[]) => Promise<readonly ExternalCatalog[]>;
  onDiscovered: (providerId: string) => void;
}

/** Keeps the registry of usable models in step with keys, sign-ins, settings and installed agent programs. */
export class Models {
  /** Replaced with every change, so it is read anew for each use. */
  registry: ModelRegistry;
  readonly #sources: Sources;
  #disabledProviders: readonly string[] = [];
  #enabledModels: ByProvider<readonly string[]> = {};
  #external: readonly ExternalCatalog[] = [];
  #discovered: ByProvider<readonly ModelInfo[]> = {};

  constructor(sources: Sources) {
    this.#sources = sources;
    this.registry = this.#build();
  }

  /** Every provider may now have other models for this person. */
  async accessChanged(): Promise<void> {
    const { source, secrets, onDiscovered } = this.#sources;
    source.clearDiscoveryCache();
    const found: Record<string, readonly ModelInfo[]> = {};
    this.#discovered = found;
    this.registry = this.#build();

    const { providerKeys, providerBaseUrls, cloudSession } = secrets.current;
    const discovering = this.#profiles().filter(({ models }) => models === 'discover');
    await Promise.all(
      discovering.map(async (profile) => {
        const models = await source.discoverModels(profile, {
          baseUrl: ownEntry(providerBaseUrls, profile.id),
          apiKey: ownEntry(providerKeys, profile.id),
          ...(profile.id === GATEWAY_PROVIDER_ID && cloudSession && { headers: credentialHeaders(cloudSession) }),
        });
        // Answers to keys that are no longer the person's count for nothing.
        if (this.#discovered !== found || models.length === 0) return;
        found[profile.id] = models;
        this.registry = this.#build();
        onDiscovered(profile.id);
      }),
    );
  }

  async settingsChanged(root: string): Promise<void> {
    const { ai } = await loadSettings(root);
    this.#disabledProviders = ai.disabledProviders;
    this.#enabledModels = ai.enabledModels;
    await this.externalAgentsChanged();
  }

  async externalAgentsChanged(): Promise<void> {
    this.#external = await this.#sources.externalCatalogs(this.#disabledProviders);
    this.registry = this.#build();
  }

  #profiles(): readonly ProviderProfile[] {
    const { source, secrets } = this.#sources;
    const { cloudSession } = secrets.current;
    return source.profilesFor(cloudSession ? `${cloudSession.api}/v1` : undefined);
  }

  #build(): ModelRegistry {
    const { source, secrets } = this.#sources;
    const { providerKeys, providerBaseUrls, cloudSession } = secrets.current;
    return source.createRegistry({
      profiles: this.#profiles().filter(({ id }) => !this.#disabledProviders.includes(id)),
      keys: providerKeys,
      baseUrls: providerBaseUrls,
      account: cloudSession,
      discovered: this.#discovered,
      enabledModels: this.#enabledModels,
      external: this.#external,
    });
  }
}
