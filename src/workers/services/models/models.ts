/*
 * Holds what the model registry is computed from: secrets, settings, the catalogs of agent
 * programs and the model lists that providers answered with. The registry fetches these through a
 * callback, so it works from the state at the time of asking. Each change of access starts a new
 * round of discovery with an empty result object, and the identity of that object tells answers of
 * the current round from late ones. A provider test first waits for the round under way.
 */
import {
  clearDiscoveryCache,
  type discoverModels,
  type DiscoveryOptions,
  listModels,
  NoModelList,
} from '@corvelane/agents/models/lists/discovery';
import type { ExternalCatalog } from '@corvelane/agents/models/lists/external-models';
import type { RegistryInputs } from '@corvelane/agents/models/lists/offered-models';
import { profileById, profilesFor, type ProviderProfile } from '@corvelane/agents/models/profiles';
import { createRegistry, type ModelRegistry } from '@corvelane/agents/models/registry';
import { type ProviderTest, testProfile } from '@corvelane/agents/models/test-provider';
import { loadSettings } from '@corvelane/core/workspace/settings';
import { GATEWAY_PROVIDER_ID, type ModelInfo } from '@corvelane/protocol/model/agents/models';
import { credentialHeaders } from '@corvelane/protocol/model/cloud/cloud-requests';
import { ownEntry } from '@corvelane/protocol/util/schema';
import type { Secrets } from '../../shell/secrets.ts';

type ByProvider<T> = Readonly<Record<string, T>>;

interface Sources {
  secrets: Secrets;
  discover: typeof discoverModels;
  externalCatalogs: (disabledProviders: readonly string[]) => Promise<readonly ExternalCatalog[]>;
  onDiscovered: (providerId: string) => void;
}

/** Knows which models can be used with the keys, sign-ins, settings and agent programs of the moment. */
export class Models {
  /**
   * Field initialisers run before the constructor body, so #sources is still unset here. The arrow
   * function puts off reading it until the registry asks.
   */
  readonly registry: ModelRegistry = createRegistry(() => this.#inputs());
  readonly #sources: Sources;
  #disabledProviders: readonly string[] = [];
  #enabledModels: ByProvider<readonly string[]> = {};
  #external: readonly ExternalCatalog[] = [];
  #discovered: ByProvider<readonly ModelInfo[]> = {};
  /**
   * Already resolved, so a test that comes before the first discovery does not wait for anything.
   */
  #discovering: Promise<void> = Promise.resolve();

  constructor(sources: Sources) {
    this.#sources = sources;
  }

  /** Every provider may now have other models for this person. */
  accessChanged(): Promise<void> {
    // Stored before anyone awaits it, so a test called right afterwards waits for this round and
    // not for the one before.
    this.#discovering = this.#discover();
    return this.#discovering;
  }

  /** Whether a provider answers, and if not, why. */
  async test(profileId: string): Promise<ProviderTest> {
    await this.#discovering;
    const profile = profileById(this.registry.enabled, profileId);
    // A provider with a discovered list goes straight to the test. Where nothing was found the
    // list is requested once more, this time to learn the reason.
    if (profile?.models === 'discover' && !ownEntry(this.#discovered, profileId)) {
      try {
        await listModels(profile, this.#accessOf(profile));
      } catch (error) {
        // A missing list is an answer for the person; other errors are passed on to the caller.
        if (!(error instanceof NoModelList)) throw error;
        return { ok: false, modelRef: '', errorKind: error.kind, message: error.message };
      }
    }
    return testProfile(this.registry, profileId);
  }

  async #discover(): Promise<void> {
    const { discover, onDiscovered } = this.#sources;
    clearDiscoveryCache();
    const found: Record<string, readonly ModelInfo[]> = {};
    // Set before the first await: the former models are gone from the registry inputs at once, and
    // a round still running fails the identity check below.
    this.#discovered = found;

    // Disabled providers are asked too, as they are filtered out later in #inputs. Enabling one
    // again therefore needs no new discovery.
    const discovering = this.#profiles().filter(({ models }) => models === 'discover');
    await Promise.all(
      discovering.map(async (profile) => {
        const models = await discover(profile, this.#accessOf(profile));
        // Answers to keys that are no longer the person's count for nothing.
        if (this.#discovered !== found || models.length === 0) return;
        // Stored before the announcement, so a listener that reads the catalogs right away finds
        // the models.
        found[profile.id] = models;
        onDiscovered(profile.id);
      }),
    );
  }

  async settingsChanged(root: string): Promise<void> {
    const { ai } = await loadSettings(root);
    // Has to be set before externalAgentsChanged, which passes this list on.
    this.#disabledProviders = ai.disabledProviders;
    this.#enabledModels = ai.enabledModels;
    await this.externalAgentsChanged();
  }

  async externalAgentsChanged(): Promise<void> {
    this.#external = await this.#sources.externalCatalogs(this.#disabledProviders);
  }

  /**
   * The account headers go to the gateway provider alone, and only while there is a cloud session;
   * otherwise the spread adds nothing.
   */
  #accessOf({ id }: ProviderProfile): DiscoveryOptions {
    const { providerKeys, providerBaseUrls, cloudSession } = this.#sources.secrets.current;
    return {
      baseUrl: ownEntry(providerBaseUrls, id),
      apiKey: ownEntry(providerKeys, id),
      ...(id === GATEWAY_PROVIDER_ID && cloudSession && { headers: credentialHeaders(cloudSession) }),
    };
  }

  #profiles(): readonly ProviderProfile[] {
    const { cloudSession } = this.#sources.secrets.current;
    return profilesFor(cloudSession ? { gatewayUrl: `${cloudSession.api}/v1` } : {});
  }

  #inputs(): RegistryInputs {
    const { providerKeys, providerBaseUrls, cloudSession } = this.#sources.secrets.current;
    return {
      profiles: this.#profiles().filter(({ id }) => !this.#disabledProviders.includes(id)),
      keys: providerKeys,
      baseUrls: providerBaseUrls,
      account: cloudSession,
      discovered: this.#discovered,
      enabledModels: this.#enabledModels,
      external: this.#external,
    };
  }
}
