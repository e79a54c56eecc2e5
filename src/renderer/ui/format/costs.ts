/*
 * Turns run costs and token usage into the short texts that people read. The status of a cost
 * decides its path: plan work is left out of sums and worded as a comparison, unknown prices give
 * words in place of a figure, and estimates carry a tilde. Token counts are shortened to k and M,
 * and the usage texts are built from those.
 */
import type { AgentRun, CostStatus, Usage } from '@corvelane/protocol';
import { formatUsd } from '@corvelane/protocol/util/amounts';

type RunCost = Pick<AgentRun, 'costUsd' | 'costStatus'>;

/** What the runs cost the person; work on a plan is paid already. */
export function runsCostUsd(runs: readonly RunCost[]): number {
  // Runs of unknown price still add the `costUsd` they hold; no runs give 0.
  return runs.reduce((sum, run) => (run.costStatus === 'plan' ? sum : sum + run.costUsd), 0);
}

/** "$5" or "$2.50": amounts that a person chose. */
export function formatUsdAmount(amount: number): string {
  return `$${Number.isInteger(amount) ? amount : amount.toFixed(2)}`;
}

/**
 * The status is tested before the amount, so an unknown price reads "not priced" even at 0, where
 * an actual cost would give an empty text.
 */
export function costValue(amount: number, status: CostStatus): string {
  if (status === 'unknown') return 'not priced';
  if (status === 'plan') return planCostText(amount, '');
  if (amount <= 0) return '';
  return (status === 'estimated' ? '~' : '') + formatUsd(amount);
}

/**
 * The amount is only a comparison and is dropped when it is not above 0.
 */
export function planCostText(amount: number, planName: string): string {
  const plan = planName ? `on your ${planName} plan` : 'on your plan';
  return amount > 0 ? `${plan} · about ${formatUsd(amount)} at API prices` : plan;
}

function costStatusExplanation(status: CostStatus): string {
  switch (status) {
    case 'actual':
      return 'Billed amount, reported by the provider.';
    case 'unknown':
      return 'This model publishes no prices, so the cost cannot be shown. Tokens are shown instead.';
    case 'plan':
      return 'Metered by your plan; the figure is what this would cost at API prices.';
    case 'estimated':
      return 'Estimated from token counts and the bundled model price list.';
  }
}

/** The cost of a run in a table: the figure, and the line under it. */
export function costCell(run: RunCost, planName: string): { value: string; under: string } {
  if (run.costStatus !== 'plan') {
    return { value: costValue(run.costUsd, run.costStatus), under: costStatusExplanation(run.costStatus) };
  }
  // On a plan the main figure gives way to the plan's name, and the amount moves to the line
  // below.
  return {
    value: planName ? `${planName} plan` : 'your plan',
    under: (run.costUsd > 0 ? `about ${formatUsd(run.costUsd)} at API prices · ` : '') + 'nothing billed here',
  };
}

const MILLION = 1_000_000;

/** "1.5k", "2.0M" */
export function formatTokens(count: number): string {
  // The unit is chosen before rounding, so 999,999 reads "1000.0k" and not "1.0M".
  if (count >= MILLION) return `${decimals(count / MILLION, 1)}M`;
  return count >= 1000 ? `${decimals(count / 1000, 1)}k` : String(count);
}

/** "12k", "1.23M": for small places. */
export function formatTokensCompact(count: number): string {
  // `Number` drops trailing zeros: "1.00" becomes "1M", while "1.23" stays.
  if (count >= MILLION) return `${Number(decimals(count / MILLION, 2))}M`;
  if (count >= 10_000) return `${Math.round(count / 1000)}k`;
  return count >= 1000 ? `${decimals(count / 1000, 1)}k` : String(count);
}

/** Rounds halves up, which `toFixed` does only for fractions that binary numbers hold exactly. */
function decimals(value: number, digits: number): string {
  // Twelve digits remove the binary noise before rounding: 1.005 * 100 is 100.49999999999999,
  // which becomes 100.5, then 101, then "1.01".
  const unit = 10 ** digits;
  return (Math.round(Number((value * unit).toPrecision(12))) / unit).toFixed(digits);
}

export function usageLine(usage?: Usage): string {
  if (!usage) return '';
  const line = `${formatTokens(usage.input)} in · ${formatTokens(usage.output)} out`;
  return usage.cacheRead > 0 ? `${line} · ${formatTokens(usage.cacheRead)} cached` : line;
}

export function totalTokensText(usage?: Usage): string {
  // Cache reads are not added, since `input` already contains them.
  const total = usage ? usage.input + usage.output : 0;
  return total ? `${formatTokens(total)} tokens` : '';
}

function cacheReadPercent(usage: Usage): number {
  // At least 1 below the line, so that no input gives 0% and not NaN.
  return Math.round((usage.cacheRead / Math.max(usage.input, 1)) * 100);
}

export function cacheReadLine(usage: Usage): string {
  return usage.cacheRead ? `${formatTokens(usage.cacheRead)} read from cache (${cacheReadPercent(usage)}%)` : '';
}

export function summedTokensExplanation(usage?: Usage): string {
  if (!usage) return '';
  const sum = 'Summed over every model call this run made, because each tool call sends the conversation again.';
  return usage.cacheRead > 0
    ? `${sum} ${cacheReadPercent(usage)}% of the input was a cache read of the same prefix.`
    : sum;
}
