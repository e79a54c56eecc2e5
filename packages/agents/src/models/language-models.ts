// Makes a language model of the multi-provider client. The clients are heavy, so each is loaded when it is first used.
import { NoSuchModelError, type LanguageModelV4, type ProviderV4 } from '@ai-sdk/provider';
import { ownEntry } from '@corvelane/protocol';
import { isExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import { formatModelRef, parseModelRef } from '@corvelane/protocol/model/agents/models';
import { credentialHeaders } from '@corvelane/protocol/model/cloud/cloud-requests';
import { ExternalModelRefError, ProviderKeyMissingError } from './failures/model-errors.ts';
import { servingVendor, type GatewayVendor } from './lists/gateway-models.ts';
import { enabledProfiles, fullCatalog, type RegistryInputs } from './lists/offered-models.ts';
import { baseUrlOf, profileById, type ProviderAccess, type ProviderProfile } from './profiles.ts';

/** Stands where a client insists on a key; the account's credential travels in the headers. */
const ACCOUNT_CREDENTIAL = 'account';

interface ClientSettings {
  apiKey?: string;
  baseURL?: string;
  headers?: Record<string, string>;
}

/**
 * The key type joins the gateway's vendors with Mistral, so a vendor found by vendorOf and an sdk
 * name taken straight from a profile both index this table without a cast. A vendor added to the
 * gateway's list fails the type check until it has an entry here.
 */
const clients: Record<GatewayVendor | 'mistral', (settings: ClientSettings) => Promise<ProviderV4>> = {
  anthropic: async (settings) => (await import('@ai-sdk/anthropic')).createAnthropic(settings),
  openai: async (settings) => (await import('@ai-sdk/openai')).createOpenAI(settings),
  google: async (settings) => (await import('@ai-sdk/google')).createGoogle(settings),
  mistral: async (settings) => (await import('@ai-sdk/mistral')).createMistral(settings),
};

export async function languageModel(inputs: RegistryInputs, ref: string): Promise<LanguageModelV4> {
  const parsed = parseModelRef(ref);
  if (!parsed) {
    throw new Error(`"${ref}" is not a provider:model reference; bare model ids are never resolved.`);
  }
  const { providerId, modelId } = parsed;
  // Stands before the profile lookup: an agent's id would otherwise be reported as a provider
  // without a key.
  if (isExternalAgentId(providerId)) throw new ExternalModelRefError(ref);
  const profile = profileById(enabledProfiles(inputs), providerId);
  // enabledProfiles has already dropped what is not ready, so null covers an id absent from the
  // profiles as well as one that lacks its credential.
  if (!profile) throw new ProviderKeyMissingError(providerId);
  return (await clientFor(inputs, profile, modelId)).languageModel(modelId);
}

/**
 * The model's id matters for the gateway alone, where it decides which vendor's client is made;
 * for other profiles the sdk settles it.
 */
async function clientFor(inputs: RegistryInputs, profile: ProviderProfile, modelId: string): Promise<ProviderV4> {
  const settings = clientSettings(profile, inputs);
  if (profile.sdk === 'openai-compatible') {
    const { createOpenAICompatible } = await import('@ai-sdk/openai-compatible');
    // Without the usage a run's cost would be unknown, and no budget would hold.
    const named = { name: profile.id, baseURL: settings.baseURL ?? '', includeUsage: true };
    // The named fields come last, so their baseURL replaces the one in settings.
    return createOpenAICompatible({ ...settings, ...named });
  }
  // A gateway model "auto" listed with the gateway itself as vendor resolves to openai, so the
  // OpenAI client is made, with the gateway's address and the account's headers from settings.
  const vendor = profile.sdk === 'corvelane' ? vendorOf(inputs, profile, modelId) : profile.sdk;
  if (!vendor) throw new NoSuchModelError({ modelId: formatModelRef(profile.id, modelId), modelType: 'languageModel' });
  return clients[vendor](settings);
}

/**
 * Reads the gateway's discovered list, so until that list has arrived no model is found and
 * clientFor throws NoSuchModelError.
 */
function vendorOf(inputs: RegistryInputs, profile: ProviderProfile, modelId: string): GatewayVendor | undefined {
  const model = fullCatalog(inputs, profile).find(({ id }) => id === modelId);
  return model && servingVendor(model);
}

/**
 * A field without a value is left out instead of being set to undefined or empty, which leaves the
 * client to its own default. Account headers are spread after the profile's and win where names
 * are equal.
 */
function clientSettings(profile: ProviderProfile, access: ProviderAccess): ClientSettings {
  const { credential } = profile;
  const byAccount = credential.kind === 'account';
  const apiKey = byAccount
    ? ACCOUNT_CREDENTIAL
    : credential.kind === 'byok' && ownEntry(access.keys, credential.profileId);
  const baseURL = baseUrlOf(profile, access);
  return {
    ...(apiKey && { apiKey }),
    ...(baseURL && { baseURL }),
    headers: { ...profile.headers, ...(byAccount && access.account && credentialHeaders(access.account)) },
  };
}

/** Models of the Anthropic family take marks for prompt caching. */
export type WireFamily = 'anthropic' | 'other';

/**
 * Throws nothing, unlike languageModel: a reference that does not parse, or a provider that is not
 * ready, counts as "other". A Claude model reached through the gateway is still "anthropic",
 * because the serving vendor decides.
 */
export function wireFamily(inputs: RegistryInputs, ref: string): WireFamily {
  const { providerId = '', modelId = '' } = parseModelRef(ref) ?? {};
  const profile = profileById(enabledProfiles(inputs), providerId);
  const client = profile?.sdk === 'corvelane' ? vendorOf(inputs, profile, modelId) : profile?.sdk;
  return client === 'anthropic' ? 'anthropic' : 'other';
}
