import type { AgentRun, CostStatus, Occurrence, Step, ThreadMessage } from '@corvelane/protocol';
import { worstCostStatus } from '@corvelane/protocol/model/agents/costs';
import { textField } from '@corvelane/protocol/util/objects';
import { newestFirst } from '../parts/work/latest-runs.ts';
import { costValue, runsCostUsd } from '../ui/format/costs.ts';

export interface ActivityEntry {
  occurrence: Occurrence;
  steps: readonly { step: Step; runs: readonly AgentRun[] }[];
  /** Empty where there is nothing to pay. */
  cost: string;
}

/** Newest first. Runs that are not known are passed over. */
export function activityEntries(occurrences: readonly Occurrence[], runs: readonly AgentRun[]): ActivityEntry[] {
  const byId = new Map(runs.map((run) => [run.id, run]));
  return newestFirst(occurrences, ({ startedAt }) => Date.parse(startedAt)).map((occurrence) => {
    const steps = occurrence.steps.map((step) => ({ step, runs: step.runIds.flatMap((id) => byId.get(id) ?? []) }));
    return { occurrence, steps, cost: costOfRuns(steps.flatMap((step) => step.runs)) };
  });
}

/** By the calendar of this device. */
export function groupByDay(entries: readonly ActivityEntry[]): { day: string; entries: ActivityEntry[] }[] {
  const days = Map.groupBy(entries, ({ occurrence }) => dayLabel(occurrence.startedAt));
  return Array.from(days, ([day, members]) => ({ day, entries: members }));
}

function dayLabel(iso: string): string {
  const date = new Date(iso);
  if (Number.isNaN(date.getTime())) return '';
  return date.toLocaleDateString(undefined, { month: 'short', day: 'numeric', year: 'numeric' });
}

export function costOfRuns(runs: readonly AgentRun[]): string {
  const priced = runs.filter(({ costStatus }) => costStatus !== 'plan');
  const status: CostStatus =
    runs.length && !priced.length ? 'plan' : worstCostStatus(priced.map(({ costStatus }) => costStatus));
  return costValue(runsCostUsd(runs), status);
}

/** All runs of some occurrences that are known. */
export function runsOfOccurrences(occurrences: readonly Occurrence[], runs: readonly AgentRun[]): AgentRun[] {
  const ids = new Set(occurrences.flatMap(({ steps }) => steps.flatMap(({ runIds }) => runIds)));
  return runs.filter(({ id }) => ids.has(id));
}

/** The last words of a run, or null when it said none. */
export function lastAssistantText(messages: readonly ThreadMessage[], runId: string): string | null {
  const texts = messages
    .filter(({ role, metadata }) => role === 'assistant' && metadata?.runId === runId)
    .map(({ parts }) =>
      parts
        .map((part) => (textField(part, 'type') === 'text' ? (textField(part, 'text') ?? '').trim() : ''))
        .filter(Boolean)
        .join('\n\n'),
    );
  return texts.findLast(Boolean) ?? null;
}
