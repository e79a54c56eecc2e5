import type { AgentRun } from '@corvelane/protocol';
import type { TranscriptEntry } from './transcript-model.ts';

const BROKE_OFF: ReadonlySet<AgentRun['status']> = new Set(['failed', 'stopped', 'cancelled']);

/** The runs that are over, each by the last entry that it wrote. */
export function closingRuns(
  entries: readonly Pick<TranscriptEntry, 'id' | 'runId'>[],
  runs: readonly AgentRun[],
): ReadonlyMap<string, AgentRun> {
  const last = new Map(entries.map(({ id, runId }) => [runId, id]));
  const closing = new Map<string, AgentRun>();
  let before: string | undefined;
  for (const run of runs.toSorted((a, b) => a.startedAt.localeCompare(b.startedAt))) {
    if (run.status === 'running') continue;
    const own = last.get(run.id);
    // A run that goes on with a reply which broke off adds to that one, and tells how it ended in the end.
    const continued = before !== undefined && BROKE_OFF.has(closing.get(before)!.status) ? before : undefined;
    const entry = own ?? continued;
    if (entry !== undefined) closing.set(entry, run);
    before = entry;
  }
  return closing;
}
