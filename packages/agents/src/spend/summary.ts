/*
 * Turns a list of runs into the figures of one window. Each run is first reduced to a Spent, which
 * settles its day, cost, tokens and plan once, so that the rows by day, agent, model and plan
 * agree with each other. Runs outside the window are dropped before anything is summed, and the
 * total that remains is the whole that agent and model percentages are taken of. Nothing is kept
 * between calls.
 */
import type {
  AgentRun,
  Persona,
  SpendAgentRow,
  SpendDay,
  SpendModelRow,
  SpendPlanRow,
  SpendSummary,
  SpendWindow,
  Usage,
} from '@corvelane/protocol';
import { externalAgentOf, type ExternalAgentId } from '@corvelane/protocol/model/agents/external-agents';
import { parseModelRef } from '@corvelane/protocol/model/agents/models';
import { emptyUsage } from '../runtime/run/usage.ts';
import { localDay, windowRange } from './window.ts';

/** What a run counts for. */
interface Spent {
  readonly run: AgentRun;
  /**
   * Written by localDay, as the window's days are, so the two can be compared as strings.
   */
  readonly day: string;
  /**
   * Zero for a run that a plan paid. Its price is still in run.costUsd, which planRows reads.
   */
  readonly usd: number;
  readonly usage: Usage;
  /**
   * Input plus output. Cache reads and writes are left out.
   */
  readonly tokens: number;
  readonly modelRef: string;
  /** The agent program whose subscription paid. */
  readonly plan: ExternalAgentId | null;
}

type Spender = Pick<Persona, 'id' | 'name' | 'color'>;

/** Sums up the runs that started in the window. Those that a subscription paid cost nothing. */
export function summariseSpend(
  runs: readonly AgentRun[],
  window: SpendWindow,
  personas: readonly Spender[],
  now: Date,
): SpendSummary {
  const { days } = windowRange(window, now);
  const inWindow = new Set(days);
  const spent = runs.map(spentBy).filter(({ day }) => inWindow.has(day));
  const totalUsd = usdOf(spent);
  // Grouped after the filter, so an agent without a run in the window gets neither a row nor a
  // column in the days.
  const byAgent = Map.groupBy(spent, ({ run }) => run.agentId);
  return {
    totalUsd,
    runCount: spent.length,
    avgUsd: ratio(totalUsd, spent.length),
    usage: usageOf(spent),
    days: dayRows(days, spent, [...byAgent.keys()]),
    agents: Array.from(byAgent, ([id, own]) => agentRow(id, own, totalUsd, personas)).toSorted(
      (a, b) => b.costUsd - a.costUsd || a.name.localeCompare(b.name),
    ),
    models: modelRows(spent, totalUsd),
    plans: planRows(spent),
  };
}

function spentBy(run: AgentRun): Spent {
  // These defaults stand in for undefined only, so a run without usage adds zero tokens.
  const { modelRef = 'unknown', usage = emptyUsage() } = run;
  const paidByPlan = run.costStatus === 'plan';
  return {
    run,
    day: localDay(new Date(run.startedAt)),
    usd: paidByPlan ? 0 : run.costUsd,
    usage,
    tokens: usage.input + usage.output,
    modelRef,
    plan: paidByPlan ? externalAgentOf(modelRef) : null,
  };
}

const sum = <T>(items: readonly T[], of: (item: T) => number): number =>
  items.reduce((total, item) => total + of(item), 0);
const usdOf = (spent: readonly Spent[]): number => sum(spent, ({ usd }) => usd);
const tokensOf = (spent: readonly Spent[]): number => sum(spent, ({ tokens }) => tokens);
/**
 * An empty whole gives 0 instead of NaN, which a window without runs would otherwise show as its
 * average.
 */
const ratio = (part: number, whole: number): number => (whole === 0 ? 0 : part / whole);
const percent = (part: number, whole: number): number => 100 * ratio(part, whole);

const usageOf = (spent: readonly Spent[]): Usage => ({
  input: sum(spent, ({ usage }) => usage.input),
  output: sum(spent, ({ usage }) => usage.output),
  cacheRead: sum(spent, ({ usage }) => usage.cacheRead),
  cacheWrite: sum(spent, ({ usage }) => usage.cacheWrite),
});

/**
 * Gives a row for each day of the window, in order, also for days without runs. Each row names the
 * same agents, with 0 for those that did nothing that day.
 */
function dayRows(days: readonly string[], spent: readonly Spent[], agentIds: readonly string[]): SpendDay[] {
  const byDay = Map.groupBy(spent, ({ day }) => day);
  return days.map((date) => {
    const onDay = byDay.get(date) ?? [];
    const ofEach = (figure: typeof usdOf): Record<string, number> =>
      Object.fromEntries(agentIds.map((id) => [id, figure(onDay.filter(({ run }) => run.agentId === id))]));
    return {
      date,
      totalUsd: usdOf(onDay),
      totalTokens: tokensOf(onDay),
      byAgent: ofEach(usdOf),
      byAgentTokens: ofEach(tokensOf),
    };
  });
}

function agentRow(
  agentId: string,
  own: readonly Spent[],
  totalUsd: number,
  personas: readonly Spender[],
): SpendAgentRow {
  // An agent that has no persona goes by its id and gets no colour.
  const { name = agentId, color } = personas.find(({ id }) => id === agentId) ?? {};
  const costUsd = usdOf(own);
  const { input, cacheRead } = usageOf(own);
  return {
    agentId,
    name,
    ...(color && { color }),
    costUsd,
    tokens: tokensOf(own),
    pct: percent(costUsd, totalUsd),
    runCount: own.length,
    avgUsd: ratio(costUsd, own.length),
    cacheHitPct: input === 0 ? null : Math.min(100, Math.round(percent(cacheRead, input))),
  };
}

/**
 * Leaves out runs that have a plan, since planRows lists those. A run marked as paid by a plan
 * whose model belongs to no external agent has a null plan, so it is counted here, at zero
 * dollars.
 */
function modelRows(spent: readonly Spent[], totalUsd: number): SpendModelRow[] {
  const byModel = Map.groupBy(
    spent.filter(({ plan }) => plan === null),
    ({ modelRef }) => modelRef,
  );
  return Array.from(byModel, ([modelRef, own]) => ({
    modelRef,
    label: parseModelRef(modelRef)?.modelId ?? modelRef,
    costUsd: usdOf(own),
    tokens: tokensOf(own),
    pct: percent(usdOf(own), totalUsd),
  })).toSorted((a, b) => b.costUsd - a.costUsd || a.label.localeCompare(b.label));
}

function planRows(spent: readonly Spent[]): SpendPlanRow[] {
  const byPlan = spent.filter((one): one is Spent & { plan: ExternalAgentId } => one.plan !== null);
  // Plan runs cost nothing here, so their shares are taken of tokens: 42 of 42 is 100 percent.
  const total = tokensOf(byPlan);
  // The plan follows from the modelRef alone, so the first run of a group speaks for the rest, and
  // a group is never empty. A price that sums to 0 is given as null.
  return Array.from(
    Map.groupBy(byPlan, ({ modelRef }) => modelRef),
    ([modelRef, own]) => ({
      modelRef,
      agentId: own[0]!.plan,
      tokens: tokensOf(own),
      pct: percent(tokensOf(own), total),
      apiPriceUsd: sum(own, ({ run }) => run.costUsd) || null,
    }),
  ).toSorted((a, b) => b.tokens - a.tokens || a.modelRef.localeCompare(b.modelRef));
}
