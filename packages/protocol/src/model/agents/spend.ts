// What the agents of a workspace spent over a window of local days. Runs paid by a subscription count 0 dollars.
import { record, z } from '../../util/schema.ts';
import { Usage } from './costs.ts';
import { ExternalAgentId } from './external-agents.ts';

/** Local days up to today; "month" is the calendar month. */
export const SpendWindow = z.enum(['today', '7d', '30d', '90d', 'month']);
export type SpendWindow = z.infer<typeof SpendWindow>;

const count = z.int().min(0);

export const SpendAgentRow = record({
  agentId: z.string(),
  /** The agent's id once no such agent exists any more. */
  name: z.string(),
  color: z.string().optional(),
  costUsd: z.number(),
  tokens: count,
  /** Its share of all dollars, in percent. */
  pct: z.number(),
  runCount: count,
  avgUsd: z.number(),
  /** Cache reads as a percentage of its input; null without input. */
  cacheHitPct: z.number().min(0).max(100).nullable(),
});
export type SpendAgentRow = z.infer<typeof SpendAgentRow>;

export const SpendModelRow = record({
  /** "unknown" stands for runs without a model reference. */
  modelRef: z.string(),
  label: z.string(),
  costUsd: z.number(),
  tokens: count,
  /** Its share of all dollars, in percent. */
  pct: z.number(),
});
export type SpendModelRow = z.infer<typeof SpendModelRow>;

/** A model whose runs a vendor's subscription paid for. */
export const SpendPlanRow = record({
  modelRef: z.string(),
  agentId: ExternalAgentId,
  tokens: count,
  /** Its share of the tokens of all such models, in percent. */
  pct: z.number(),
  /** What the same use would cost at the vendor's API prices, when that is known. */
  apiPriceUsd: z.number().nullable(),
});
export type SpendPlanRow = z.infer<typeof SpendPlanRow>;

/** Every agent of the summary has an entry on every day. */
export const SpendDay = record({
  /** A local date, as YYYY-MM-DD. */
  date: z.string(),
  totalUsd: z.number(),
  totalTokens: count,
  byAgent: z.record(z.string(), z.number()),
  byAgentTokens: z.record(z.string(), z.number()),
});
export type SpendDay = z.infer<typeof SpendDay>;

export const SpendSummary = record({
  totalUsd: z.number(),
  runCount: count,
  avgUsd: z.number(),
  usage: Usage,
  /** Oldest first. */
  days: z.array(SpendDay),
  /** By dollars, then by name. */
  agents: z.array(SpendAgentRow),
  /** By dollars, then by label. */
  models: z.array(SpendModelRow),
  /** By tokens, then by model reference. */
  plans: z.array(SpendPlanRow),
});
export type SpendSummary = z.infer<typeof SpendSummary>;

export function emptySpendSummary(): SpendSummary {
  return { totalUsd: 0, runCount: 0, avgUsd: 0, usage: Usage.parse({}), days: [], agents: [], models: [], plans: [] };
}
