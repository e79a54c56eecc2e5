/*
 * Lets work that repeats look up what its earlier runs said in the end. `previousRuns` binds a
 * reader to one job; each call lists the fires of that task or routine, then walks them in the
 * order of the list until the limit is reached. A fire carries its time and a function that gets
 * its run, so transcripts are read only for those that the walk comes to.
 */
import { type ReadPreviousRuns, unlessUnreadable } from '@corvelane/agents';
import { finalTextOfRun } from '@corvelane/agents/actions/reports';
import type { AgentRun, Occurrence, Task } from '@corvelane/protocol';
import type { SchedulerState } from '../state.ts';

interface Fire {
  readonly at: string;
  readonly run: () => Promise<AgentRun | null>;
}

/** Work that repeats: a task, up to the occurrence that asks, or the routine of an agent. */
type Job = { task: Task; occurrence: Occurrence } | { agentId: string };

/** What the earlier runs of the same work ended with. */
export const previousRuns =
  (state: SchedulerState, job: Job): ReadPreviousRuns =>
  async ({ limit, before, query = '' }) => {
    // A query such as ' Tax  March ' becomes 'tax' and 'march', which must both occur, in whatever
    // order. Without a query there are no words, and `every` lets all texts through.
    const words = query.toLowerCase().split(/\s+/).filter(Boolean);
    const found: { at: string; text: string }[] = [];
    for (const { at, run } of await ('task' in job ? firesOfTask(state, job) : firesOfRoutine(state, job.agentId))) {
      if (found.length >= limit) break;
      // Times are compared as strings, and one equal to `before` is left out too. This comes
      // before the transcript is read, which is the costly part.
      if (before !== undefined && at >= before) continue;
      const text = await answerOf(state, await run());
      const said = text.toLowerCase();
      // A run without a final text is passed over and does not count towards the limit.
      if (text && words.every((word) => said.includes(word))) found.push({ at, text });
    }
    return found;
  };

async function answerOf({ orchestrator: { store } }: SchedulerState, run: AgentRun | null): Promise<string> {
  const messages = run && (await unlessUnreadable(store.readMessages(run.threadId)));
  return run && messages ? finalTextOfRun(messages, run.id) : '';
}

async function firesOfTask(
  { occurrences, runs }: SchedulerState,
  { task, occurrence }: { task: Task; occurrence: Occurrence },
): Promise<Fire[]> {
  const earlier = await occurrences.list({ taskId: task.id });
  return earlier
    .filter(({ id, startedAt }) => id !== occurrence.id && startedAt < occurrence.startedAt)
    .flatMap(({ startedAt, steps }) => {
      // The last run of the last step speaks for the whole occurrence; one that never got a run
      // there drops out.
      const runId = steps.at(-1)?.runIds.at(-1);
      return runId === undefined ? [] : [{ at: startedAt, run: () => runs.read(runId) }];
    });
}

async function firesOfRoutine({ orchestrator: { store } }: SchedulerState, agentId: string): Promise<Fire[]> {
  const runs = await store.listRuns(agentId);
  // Runs that belong to a task are left to `firesOfTask`, and one that is still going has no final
  // answer yet.
  return runs
    .filter(
      ({ trigger, taskId, status }) =>
        (trigger === 'routine' || trigger === 'event') && !taskId && status !== 'running',
    )
    .map((run) => ({ at: run.startedAt, run: async () => run }));
}
