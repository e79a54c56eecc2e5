import { record, z } from '../../util/schema.ts';
import type { CostStatus } from '../vocabulary.ts';

const tokens = z.int().min(0);

/** The tokens that one or more model calls used. */
export const Usage = record({
  /** Every input token, those read from or written to the prompt cache included. */
  input: tokens.default(0),
  output: tokens.default(0),
  cacheRead: tokens.default(0),
  cacheWrite: tokens.default(0),
  /** Informative only; never priced on its own. */
  reasoning: tokens.optional(),
});
export type Usage = z.infer<typeof Usage>;

const price = z.number().min(0);

/** List prices of a model in US dollars per million tokens; without a cache price the input price applies. */
export const ModelPricing = record({
  inMTok: price,
  outMTok: price,
  cacheReadMTok: price.optional(),
  cacheWriteMTok: price.optional(),
});
export type ModelPricing = z.infer<typeof ModelPricing>;

const MILLION = 1_000_000;

/** The price of a usage, unrounded; a run is priced once, on all its tokens together. */
export function costOf(usage: Usage, pricing?: ModelPricing): { costUsd: number; costStatus: CostStatus } {
  if (!pricing) return { costUsd: 0, costStatus: 'unknown' };
  const uncached = Math.max(0, usage.input - usage.cacheRead - usage.cacheWrite);
  const costUsd =
    (uncached / MILLION) * pricing.inMTok +
    (usage.output / MILLION) * pricing.outMTok +
    (usage.cacheRead / MILLION) * (pricing.cacheReadMTok ?? pricing.inMTok) +
    (usage.cacheWrite / MILLION) * (pricing.cacheWriteMTok ?? pricing.inMTok);
  return { costUsd, costStatus: 'estimated' };
}

/** How far a total can be trusted. Runs paid by a subscription add no dollars, so they do not count. */
export function worstCostStatus(statuses: readonly CostStatus[]): CostStatus {
  if (statuses.includes('unknown')) return 'unknown';
  return statuses.includes('estimated') ? 'estimated' : 'actual';
}

/** The budget month of an instant, as YYYY-MM. Months turn at midnight UTC. */
export function monthKey(instant: Date): string {
  return instant.toISOString().slice(0, 7);
}

export function isOverMonthBudget(spentUsd: number, budgetUsd: number): boolean {
  return spentUsd >= budgetUsd;
}

/** The tokens processed; cache reads and writes are part of the input already. */
export function inputOutputTokens(usage: Usage): number {
  return usage.input + usage.output;
}
