import type { FiredEvent, Occurrence, Task } from '@corvelane/protocol';
import { newOccurrence, skippedOccurrence, type Trigger } from '../../occurrences/steps.ts';
import { isLive } from '../../occurrences/store.ts';
import { type Origin, reportOrigin, withLineage } from '../../tasks/lineage.ts';
import { nowOf, type SchedulerState, taskKey } from '../state.ts';
import { advance } from '../steps/advancing.ts';

export interface Firing {
  /** The run that hands the work on; else what the task's page says. */
  readonly origin?: Origin | undefined;
  readonly events?: readonly FiredEvent[];
}

/** Starts a task. Answers its occurrence once the first step runs, or waits for somebody, or was the end of it. */
export async function fireTask(
  state: SchedulerState,
  task: Task,
  trigger: Trigger = 'manual',
  firing: Firing = {},
): Promise<string> {
  const occurrence = await beginTask(state, task, trigger, firing);
  if (isLive(occurrence)) await advance(state, occurrence.id);
  return occurrence.id;
}

/** Makes the record of a new occurrence, or of one that had to be skipped because another is still going. */
export async function beginTask(
  state: SchedulerState,
  task: Task,
  trigger: Trigger,
  { origin, events = [] }: Firing,
): Promise<Occurrence> {
  const { firing, occurrences, jobs, tasks, causes } = state;
  if (firing.has(task.path)) throw new Error(`task already firing: ${task.path}`);
  firing.add(task.path);
  try {
    const all = await tasks.all();
    const busy = (await occurrences.live()).some(({ taskId }) => taskId === task.id);
    const now = nowOf(state);
    const occurrence = busy
      ? skippedOccurrence(task, trigger, now)
      : withOrigin(newOccurrence(task, all, trigger, now, events), origin ?? reportOrigin(task));
    if (trigger === 'event') causes.noteOccurrence(occurrence.id, causes.waking(taskKey(task.id), events));
    else if (origin) causes.noteOccurrence(occurrence.id, causes.ofRun(origin.runId));
    // The record goes first: with the stamp alone, a crash would leave a time that neither ran nor was missed.
    await occurrences.write(occurrence);
    state.events.emit({ type: 'occurrence.updated', occurrenceId: occurrence.id });
    // Its page may have another name by now, or be gone.
    const current = await tasks.find(task.id);
    if (current) await jobs.stampFire(current.path, now, { movesCron: trigger !== 'event' });
    return occurrence;
  } finally {
    firing.delete(task.path);
  }
}

/** Only the task's own agent reports, with the last word on it all. */
const withOrigin = (occurrence: Occurrence, origin: Origin | null): Occurrence =>
  origin && occurrence.steps.some(({ subtaskId, gate }) => subtaskId === undefined && !gate)
    ? withLineage(occurrence, origin)
    : occurrence;
