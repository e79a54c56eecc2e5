import type { SpendAgentRow, SpendDay, SpendSummary } from '@corvelane/protocol';
import { inputOutputTokens } from '@corvelane/protocol/model/agents/costs';
import { formatDollars, formatTokenCount, formatUsdOrZero } from '@corvelane/protocol/util/amounts';
import { counted } from '../../ui/format/counted.ts';
import type { Series } from './day-chart.ts';
import { usageColour } from './usage-colour.ts';

/** What the big figure, the chart and the shares measure. */
export type Metric = 'cost' | 'tokens';

const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

/** "2026-12-05" as "Dec 5". */
export function dayLabel(date: string): string {
  const [, month, day] = /^\d{4}-(\d\d)-(\d\d)$/.exec(date) ?? [];
  const name = MONTHS[Number(month) - 1];
  return name ? `${name} ${Number(day)}` : date;
}

export function rangeLabel(days: readonly Pick<SpendDay, 'date'>[]): string {
  const ends = [days[0], days.at(-1)].flatMap((day) => (day ? [dayLabel(day.date)] : []));
  return [...new Set(ends)].join(' to ');
}

export function heroFigure({ usage, totalUsd }: SpendSummary, metric: Metric): string {
  return metric === 'tokens' ? formatTokenCount(inputOutputTokens(usage)) : formatDollars(totalUsd);
}

export function runsLine({ usage, runCount, avgUsd }: SpendSummary, metric: Metric): string {
  const runs = counted(runCount, 'run');
  if (runCount === 0) return runs;
  if (metric === 'cost') return `${runs} · ${formatDollars(avgUsd)} per run on average`;
  return `${runs} · ${formatTokenCount(inputOutputTokens(usage) / runCount)} tokens per run on average`;
}

export const colourOf = ({ color, agentId }: Pick<SpendAgentRow, 'agentId' | 'color'>): string =>
  color ?? usageColour(agentId);

/** One line for each agent, with its part of the whole. */
export function agentSeries({ agents, days, usage }: SpendSummary, metric: Metric): Series[] {
  const processed = inputOutputTokens(usage);
  const ofTokens = (tokens: number): number => (processed === 0 ? 0 : (100 * tokens) / processed);
  return agents.map((row) => ({
    name: row.name,
    colour: colourOf(row),
    total: metric === 'tokens' ? row.tokens : row.costUsd,
    share: metric === 'tokens' ? ofTokens(row.tokens) : row.pct,
    values: days.map((day) => (metric === 'tokens' ? day.byAgentTokens : day.byAgent)[row.agentId] ?? 0),
  }));
}

/** Where a whole day costs less than a few cents, these would all read as nothing. */
export function amountFormat(metric: Metric, series: readonly Series[]): (amount: number) => string {
  if (metric === 'tokens') return formatTokenCount;
  const highest = Math.max(0, ...series.flatMap(({ values }) => values));
  return highest > 0 && highest < 0.1 ? formatUsdOrZero : formatDollars;
}
