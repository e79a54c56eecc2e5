// What agents used in the cloud, as the cloud reports it.
import { Instant, strictRecord, z } from '../../util/schema.ts';

const count = z.int().min(0);

export const UsageTokens = strictRecord({ input: count, output: count, cacheRead: count, cacheWrite: count });
export type UsageTokens = z.infer<typeof UsageTokens>;

export const UsageTotals = strictRecord({
  costUsd: z.number(),
  /** The part that was paid with the person's own keys. */
  ownKeyCostUsd: z.number(),
  tokens: UsageTokens,
  runs: count,
});
export type UsageTotals = z.infer<typeof UsageTotals>;

export const AgentUsage = UsageTotals.extend({ agentId: z.string() });
export type AgentUsage = z.infer<typeof AgentUsage>;

export const RunUsage = UsageTotals.extend({
  runId: z.string(),
  agentId: z.string(),
  requests: count,
  firstAt: Instant,
  lastAt: Instant,
});
export type RunUsage = z.infer<typeof RunUsage>;

export const WorkspaceUsage = strictRecord({
  from: Instant,
  to: Instant,
  total: UsageTotals,
  agents: z.array(AgentUsage),
  runs: z.array(RunUsage),
});
export type WorkspaceUsage = z.infer<typeof WorkspaceUsage>;
