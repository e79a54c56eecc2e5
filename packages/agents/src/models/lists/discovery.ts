// Asks an endpoint that lists its own models for them.
import { isObject, textField, type ModelInfo, type ModelPricing, type RunErrorKind } from '@corvelane/protocol';
import { MAX_JSON_BODY_BYTES } from '@corvelane/protocol/model/cloud/cloud-requests';
import { systemReason } from '@corvelane/protocol/util/system-reason';
import { readCappedBody } from '@corvelane/storage';
import type { ProviderProfile } from '../profiles.ts';
import { modelInfo } from './catalog.ts';

const CACHE_TTL_MS = 60_000;
const REQUEST_LIMIT_MS = 10_000;
/**
 * Endpoints state prices per token, while ModelInfo holds them per million.
 */
const MILLION = 1_000_000;

/**
 * Keyed by the address without its trailing slashes, so two spellings of it share one entry. The
 * time is that of the last good answer.
 */
const cache = new Map<string, { at: number; models: ModelInfo[] }>();

export const clearDiscoveryCache = (): void => cache.clear();

export interface DiscoveryOptions {
  baseUrl?: string | undefined;
  apiKey?: string | undefined;
  headers?: Readonly<Record<string, string>>;
  now?: number;
}

/** Never fails: without a good answer the last good list stands, however old, or an empty one. */
export async function discoverModels(profile: ProviderProfile, options: DiscoveryOptions = {}): Promise<ModelInfo[]> {
  const { now = Date.now() } = options;
  const base = baseOf(profile, options);
  if (!base) return [];
  const kept = cache.get(base);
  // Callers receive the cached array itself, so they must copy it before changing it.
  if (kept && now - kept.at < CACHE_TTL_MS) return kept.models;
  try {
    const models = await listModels(profile, options);
    // Reached only after a good answer. A failure leaves the old entry with its old time, so once
    // the minute is over every further call asks again.
    cache.set(base, { at: now, models });
    return models;
  } catch {
    return kept?.models ?? [];
  }
}

/** An endpoint that has not listed its models; the message says why. */
export class NoModelList extends Error {
  override readonly name = 'NoModelList';
  /**
   * Lets callers tell a missing key from a refused one or a dead connection without reading the
   * message.
   */
  readonly kind: RunErrorKind;
  constructor(base: string, reason: string, kind: RunErrorKind) {
    super(`${base} cannot be used: ${reason}.`);
    this.kind = kind;
  }
}

/**
 * Unlike discoverModels it neither reads nor fills the cache, and it throws NoModelList where that
 * one falls back to an older list.
 */
export async function listModels(profile: ProviderProfile, options: DiscoveryOptions = {}): Promise<ModelInfo[]> {
  const { apiKey } = options;
  const base = baseOf(profile, options);
  // Later spreads win: a header of the profile, and then one of the options, replaces an equally
  // named one before it.
  const headers = { ...(apiKey && { authorization: `Bearer ${apiKey}` }), ...profile.headers, ...options.headers };
  // The time limit also covers reading the body. The catch hangs on fetch alone, so the refusals
  // thrown further down keep their own reasons.
  const response = await fetch(`${base}/models`, { headers, signal: AbortSignal.timeout(REQUEST_LIMIT_MS) }).catch(
    (error: unknown) => {
      throw new NoModelList(base, systemReason(error) ?? 'it cannot be reached', 'transport');
    },
  );
  if (!response.ok) {
    // The body is not going to be read; cancelling it releases the connection.
    await response.body?.cancel();
    if (response.status === 401 || response.status === 403) {
      throw apiKey
        ? new NoModelList(base, 'it refuses this key', 'auth_expired')
        : new NoModelList(base, 'it wants a key', 'auth_missing');
    }
    throw new NoModelList(base, `something answers there, but lists no models (${response.status})`, 'unknown');
  }
  // Covers a body over the size limit as well as one that is not JSON. JSON without a data array
  // is no failure and gives an empty list.
  const rows = await rowsIn(response).catch(() => {
    throw new NoModelList(base, 'something answers there, but not as a model server does', 'unknown');
  });
  return rows
    .map(listedModel)
    .filter((model) => model !== null)
    .toSorted((a, b) => a.label.localeCompare(b.label));
}

/**
 * The profile's address steps in only when none is passed; an empty text counts as passed and
 * stays empty.
 */
const baseOf = (profile: ProviderProfile, { baseUrl = profile.baseUrl }: DiscoveryOptions): string =>
  (baseUrl ?? '').replace(/\/+$/, '');

async function rowsIn(response: Response): Promise<unknown[]> {
  const bytes = await readCappedBody(response, MAX_JSON_BODY_BYTES, () => new Error('the list of models is too long'));
  const body: unknown = JSON.parse(new TextDecoder().decode(bytes));
  return isObject(body) && Array.isArray(body.data) ? body.data : [];
}

/**
 * The order decides when several providers know the same id: the first match fills the gaps.
 */
const KNOWN_PROVIDERS = ['openai', 'anthropic', 'google', 'mistral'];

/** What the row leaves out is taken from the same model of a provider we know. */
function listedModel(row: unknown): ModelInfo | null {
  const id = textField(row, 'id');
  if (!id || !isObject(row)) return null;
  const known = KNOWN_PROVIDERS.map((provider) => modelInfo(provider, id)).find((model) => model !== null);
  return {
    id,
    label: textField(row, 'name') || known?.label || id,
    contextWindow: tokensIn(row.context_length) ?? known?.contextWindow,
    maxOutput: tokensIn(row.max_output_tokens) ?? known?.maxOutput,
    pricing: pricingIn(row.pricing) ?? known?.pricing,
    reasoning: known?.reasoning,
    inputs: known?.inputs,
    vendor: textField(row, 'owned_by') || undefined,
  };
}

/**
 * "8000" gives 8000, while 0, negative numbers and fractions below 1 give undefined, so that the
 * catalog's limit can step in.
 */
function tokensIn(value: unknown): number | undefined {
  const tokens = Math.floor(numberIn(value) ?? 0);
  return tokens > 0 ? tokens : undefined;
}

/**
 * Takes both prices or neither, so a row's price is never mixed with the catalog's. A price of 0
 * is valid and means free.
 */
function pricingIn(pricing: unknown): ModelPricing | undefined {
  if (!isObject(pricing)) return undefined;
  const [prompt, completion] = [numberIn(pricing.prompt), numberIn(pricing.completion)];
  // Routers list -1 for "depends"; counted, it would lower what a run cost.
  if (prompt === undefined || completion === undefined || prompt < 0 || completion < 0) return undefined;
  return { inMTok: prompt * MILLION, outMTok: completion * MILLION };
}

/**
 * Blank text must not reach Number, which would make it 0 and so a free model. It stays text and
 * ends as undefined, as do NaN and infinite values.
 */
function numberIn(value: unknown): number | undefined {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined;
}
