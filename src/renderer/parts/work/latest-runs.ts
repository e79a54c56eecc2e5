import type { AgentRun } from '@corvelane/protocol';

/** The newest run of each conversation, by its thread. */
export function latestRunPerThread<Run extends Pick<AgentRun, 'threadId' | 'startedAt'>>(
  runs: readonly Run[],
): Map<string, Run> {
  const latest = new Map<string, Run>();
  for (const run of runs) {
    const kept = latest.get(run.threadId);
    if (!kept || run.startedAt > kept.startedAt) latest.set(run.threadId, run);
  }
  return latest;
}

export const newestFirst = <Item>(items: readonly Item[], timeOf: (item: Item) => number): Item[] =>
  items.toSorted((a, b) => timeOf(b) - timeOf(a));
