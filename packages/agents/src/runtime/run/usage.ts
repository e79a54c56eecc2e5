// Token accounting of a run, and the budgets that end one.
import type { AgentRun } from '@corvelane/protocol';
import { isOverMonthBudget, type Usage } from '@corvelane/protocol/model/agents/costs';
import type { LanguageModelUsage } from 'ai';

/**
 * A new object at each call, so no two runs share their counts.
 */
export const emptyUsage = (): Usage => ({ input: 0, output: 0, cacheRead: 0, cacheWrite: 0 });

/**
 * Changes neither argument, which lets `RunMeter.projectedCost` add steps to a usage it holds
 * without touching the real count.
 */
export function addUsage(a: Usage, b: Usage): Usage {
  // The key appears if either side has it, even with 0, and is absent otherwise.
  const reasoned = a.reasoning !== undefined || b.reasoning !== undefined;
  return {
    input: a.input + b.input,
    output: a.output + b.output,
    cacheRead: a.cacheRead + b.cacheRead,
    cacheWrite: a.cacheWrite + b.cacheWrite,
    ...(reasoned && { reasoning: (a.reasoning ?? 0) + (b.reasoning ?? 0) }),
  };
}

/** The usage of a whole model call. */
export function usageFromSdk(usage: LanguageModelUsage & OlderCounts): Usage {
  // The older fields serve as fallbacks here, while `addStepUsage` leaves them out and counts just
  // the details.
  return usageOf(usage, usage.cachedInputTokens, usage.reasoningTokens);
}

/** Fields in which some providers still count what the details now hold. */
interface OlderCounts {
  cachedInputTokens?: number | undefined;
  reasoningTokens?: number | undefined;
}

export const addStepUsage = (total: Usage, step: { readonly usage: LanguageModelUsage }): Usage =>
  addUsage(total, usageOf(step.usage));

/**
 * Counts that the provider left out become 0, so sums never turn into NaN.
 */
function usageOf(usage: LanguageModelUsage, olderCacheRead = 0, olderReasoning = 0): Usage {
  const { inputTokens, outputTokens, inputTokenDetails, outputTokenDetails } = usage;
  // `??` lets a detail of 0 win over an older count; the older one is used just where the detail
  // is missing.
  const reasoning = outputTokenDetails?.reasoningTokens ?? olderReasoning;
  return {
    input: inputTokens ?? 0,
    output: outputTokens ?? 0,
    cacheRead: inputTokenDetails?.cacheReadTokens ?? olderCacheRead,
    cacheWrite: inputTokenDetails?.cacheWriteTokens ?? 0,
    ...(reasoning > 0 && { reasoning }),
  };
}

/**
 * Leaves `run.status` to the caller, unlike the refusal by the month's budget, which sets it to
 * failed.
 */
export function markRunBudgetStop(run: AgentRun, limitUsd: number): void {
  run.errorKind = 'budget_exceeded';
  run.errorMessage = `The run reached its $${limitUsd} budget and stopped.`;
  run.budgetStop = { scope: 'run', limitUsd };
}

interface MonthBudget {
  readonly monthBudgetUsd?: number | undefined;
  readonly persona: { readonly id: string };
  readonly store: { monthSpendUsd(agentId: string): Promise<number> };
}

/** Whether the agent has spent its month's budget; the run then says so. */
export async function refusedByMonthBudget(
  { monthBudgetUsd: limitUsd, persona, store }: MonthBudget,
  run: AgentRun,
): Promise<boolean> {
  // Without a limit the store is not asked at all. A limit of 0 is still a limit and goes on to
  // the check.
  if (limitUsd === undefined) return false;
  const spent = await store.monthSpendUsd(persona.id);
  if (!isOverMonthBudget(spent, limitUsd)) return false;
  run.status = 'failed';
  run.errorKind = 'budget_exceeded';
  // The limit is printed as it was set and the spending in cents, so 2.5 and 3 read as $2.5 and
  // $3.00.
  run.errorMessage = `Monthly budget of $${limitUsd} is spent ($${spent.toFixed(2)} used).`;
  run.budgetStop = { scope: 'month', limitUsd };
  return true;
}
