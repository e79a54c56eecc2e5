// What is known of the providers' models when the application is built: limits, prices and kinds of input.
import { ownEntry } from '@corvelane/protocol';
import { ModelInput, type ModelInfo } from '@corvelane/protocol/model/agents/models';
import snapshot from './catalog-snapshot.json' with { type: 'json' };

/** A model as the snapshot holds it. Costs are US dollars per million tokens. */
export interface CatalogEntry {
  id: string;
  name: string;
  /** The most tokens it takes, and gives. */
  ctx?: number;
  out?: number;
  /** Input, output, and cache reads and writes. */
  cost?: { i: number; o: number; cr?: number; cw?: number };
  /** It reasons. */
  r?: number;
  /** It can use tools, so it is listed. */
  a?: number;
  in?: string[];
  /** Its date, which orders the list. */
  d?: string;
  f?: string;
}

type Snapshot = Readonly<Record<string, { name: string; models: Readonly<Record<string, CatalogEntry>> }>>;

const providers: Snapshot = snapshot.providers;

/** Offered for each provider until the person picks others. */
export const RECOMMENDED_MODELS: Readonly<Record<string, readonly string[]>> = {
  anthropic: ['claude-fable-5-1', 'claude-opus-5-5', 'claude-sonnet-5-5', 'claude-haiku-5-5'],
  openai: ['gpt-6-astra', 'gpt-6.1-sol', 'gpt-6-luna'],
  google: ['gemini-4-carbon', 'gemini-4-neon', 'gemini-4-hydrogen', 'gemini-flash-lite-latest'],
  mistral: ['mistral-large-4', 'mistral-medium-latest', 'mistral-small-latest'],
};

function widen(entry: CatalogEntry): ModelInfo {
  const { id, name, ctx, out, cost, r, in: kinds = [] } = entry;
  const inputs = kinds.map((kind) => ModelInput.safeParse(kind).data).filter((kind) => kind !== undefined);
  return {
    id,
    label: name,
    ...(ctx !== undefined && { contextWindow: ctx }),
    ...(out !== undefined && { maxOutput: out }),
    ...(cost && {
      pricing: {
        inMTok: cost.i,
        outMTok: cost.o,
        ...(cost.cr !== undefined && { cacheReadMTok: cost.cr }),
        ...(cost.cw !== undefined && { cacheWriteMTok: cost.cw }),
      },
    }),
    ...(r === 1 && { reasoning: true }),
    ...(inputs.length > 0 && { inputs }),
  };
}

/** A provider's models, the newest first. */
export function catalogFor(providerId: string): ModelInfo[] {
  return Object.values(ownEntry(providers, providerId)?.models ?? {})
    .filter((entry) => entry.a === 1)
    .toSorted((a, b) => (b.d ?? '').localeCompare(a.d ?? '') || a.name.localeCompare(b.name))
    .map(widen);
}

export const recommendedFor = (providerId: string): ModelInfo[] =>
  (ownEntry(RECOMMENDED_MODELS, providerId) ?? [])
    .map((modelId) => modelInfo(providerId, modelId))
    .filter((model) => model !== null);

export function modelInfo(providerId: string, modelId: string): ModelInfo | null {
  const entry = ownEntry(ownEntry(providers, providerId)?.models ?? {}, modelId);
  return entry ? widen(entry) : null;
}

/** The first model of the least price for input and output together. */
export function cheapestOf(models: readonly ModelInfo[]): string | undefined {
  const priced = models.flatMap(({ id, pricing }) =>
    pricing ? [{ id, price: pricing.inMTok + pricing.outMTok }] : [],
  );
  return priced.reduce((best, next) => (best && best.price <= next.price ? best : next), priced[0])?.id;
}
