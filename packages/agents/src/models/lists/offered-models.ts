// Which models the usable providers have, and which of them are offered.
import { ownEntry } from '@corvelane/protocol';
import { isExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import {
  GATEWAY_PROVIDER_ID,
  parseModelRef,
  type ModelInfo,
  type ProviderCatalog,
  type ProviderModels,
} from '@corvelane/protocol/model/agents/models';
import { profileById, profileIsReady, type ProviderAccess, type ProviderProfile } from '../profiles.ts';
import { catalogFor, modelInfo as snapshotModel } from './catalog.ts';
import { externalPricedAs, type ExternalCatalog } from './external-models.ts';
import { runsOnGateway } from './gateway-models.ts';

type ByProvider<T> = Readonly<Record<string, readonly T[]>>;

export interface RegistryInputs extends ProviderAccess {
  /** Without the providers that the person switched off. */
  readonly profiles: readonly ProviderProfile[];
  /** What the endpoints answered that list their own models. */
  readonly discovered?: ByProvider<ModelInfo>;
  /** The ids that the person picked. */
  readonly enabledModels?: ByProvider<string>;
  readonly external?: readonly ExternalCatalog[];
}

/**
 * Passes the inputs on as the access too, since they carry the keys, addresses and account that
 * readiness depends on.
 */
export const enabledProfiles = (inputs: RegistryInputs): ProviderProfile[] =>
  inputs.profiles.filter((profile) => profileIsReady(profile, inputs));

/**
 * Undefined means that no answer is recorded, and callers then fall back to other lists; an empty
 * answer is kept as it is. Gateway models that no client here can speak to, such as those of
 * Mistral, are removed.
 */
function discoveredModels({ discovered = {} }: RegistryInputs, { id }: ProviderProfile) {
  const models = ownEntry(discovered, id);
  return id === GATEWAY_PROVIDER_ID ? models?.filter(runsOnGateway) : models;
}

const ownList = ({ models }: ProviderProfile): readonly ModelInfo[] => (models === 'discover' ? [] : models);

/**
 * Takes the first source that has something to say: the endpoint's answer, then the built-in
 * catalog, then the profile's own list. An endpoint that should be asked but has not answered
 * yields an empty list.
 */
export function fullCatalog(inputs: RegistryInputs, profile: ProviderProfile): readonly ModelInfo[] {
  const discovered = discoveredModels(inputs, profile);
  if (discovered) return discovered;
  const known = profile.models === 'discover' ? [] : catalogFor(profile.id);
  return known.length > 0 ? known : ownList(profile);
}

/**
 * Without a pick, the endpoint's answer or the profile's short list is offered, not the whole
 * catalog. A pick keeps the catalog's order and drops ids the catalog does not have; an empty pick
 * offers nothing.
 */
function offeredModels(inputs: RegistryInputs, profile: ProviderProfile): readonly ModelInfo[] {
  const picked = ownEntry(inputs.enabledModels ?? {}, profile.id);
  if (!picked) return discoveredModels(inputs, profile) ?? ownList(profile);
  return fullCatalog(inputs, profile).filter(({ id }) => picked.includes(id));
}

/**
 * What can be chosen now. The lists are copied because the inputs are read-only, and the models of
 * agent programs follow the providers, untouched by the person's picks.
 */
export const catalogs = (inputs: RegistryInputs): ProviderCatalog[] => [
  ...enabledProfiles(inputs).map((profile) => ({
    providerId: profile.id,
    label: profile.label,
    models: [...offeredModels(inputs, profile)],
    ...(profile.defaultModel !== undefined && { defaultModel: profile.defaultModel }),
  })),
  ...(inputs.external ?? []).map(({ id, label, models }) => ({ providerId: id, label, models: [...models] })),
];

/**
 * What there is to pick from: the full catalogs, whatever was picked before, with the recommended
 * ids marked.
 */
export const allCatalogs = (inputs: RegistryInputs): ProviderModels[] => [
  ...enabledProfiles(inputs).map((profile) => {
    const models = [...fullCatalog(inputs, profile)];
    // The account's list is curated as a whole.
    const recommended = profile.credential.kind === 'account' ? models : ownList(profile);
    return { providerId: profile.id, label: profile.label, models, recommended: recommended.map(({ id }) => id) };
  }),
  ...(inputs.external ?? []).map(({ id, label, models }) => ({
    providerId: id,
    label,
    models: [...models],
    recommended: models.map((model) => model.id),
  })),
];

/**
 * Describes a model even when it is not offered: picks are ignored, and the endpoint's answer and
 * the catalog are consulted even if the provider is not ready. Null means the reference does not
 * parse or none of the sources has the model.
 */
export function modelInfoOf(inputs: RegistryInputs, ref: string): ModelInfo | null {
  const parsed = parseModelRef(ref);
  if (!parsed) return null;
  const { providerId, modelId } = parsed;
  const isIt = ({ id }: { id: string }): boolean => id === modelId;
  if (isExternalAgentId(providerId)) {
    // A model missing from the program's list goes by its bare id, so a reference to an agent
    // never ends in null.
    const own = inputs.external?.find(({ id }) => id === providerId)?.models.find(isIt) ?? {
      id: modelId,
      label: modelId,
    };
    const pricedAs = externalPricedAs(providerId, modelId);
    // The program's id and label are spread last and win; limits and prices come from the catalog.
    // For codex, "gpt-6.1-sol[high]" keeps that id but is priced as gpt-6.1-sol of openai.
    return { ...(pricedAs && snapshotModel(pricedAs.providerId, pricedAs.modelId)), ...own };
  }
  const profile = profileById(enabledProfiles(inputs), providerId);
  // The endpoint's own row goes first, as it may state other limits or prices than the catalog.
  return (
    ownEntry(inputs.discovered ?? {}, providerId)?.find(isIt) ??
    (profile && ownList(profile).find(isIt)) ??
    snapshotModel(providerId, modelId)
  );
}
