// A task runs as an occurrence: a chain of steps, of which one at a time is worked on.
import type { FiredEvent, Occurrence, Step, Task } from '@corvelane/protocol';
import { newOccurrenceId } from '@corvelane/protocol/model/work/occurrences';
import { orderedSubtasks } from '@corvelane/protocol/model/work/tasks';

export type Trigger = Occurrence['trigger'];

const pending = { state: 'pending', runIds: [] } as const;

/** The subtasks in their order, then the task's own agent with the last word, or else the person's verdict. */
export function stepsOf(task: Pick<Task, 'agent' | 'requireReview'>, subtaskIds: readonly string[]): Step[] {
  if (subtaskIds.length === 0) return [{ ...pending, runIds: [] }];
  const steps: Step[] = subtaskIds.map((subtaskId) => ({ subtaskId, ...pending, runIds: [] }));
  if (task.agent) steps.push({ ...pending, runIds: [] });
  else if (task.requireReview) steps.push({ gate: true, ...pending, runIds: [] });
  return steps;
}

export function newOccurrence(
  task: Task,
  all: readonly Task[],
  trigger: Trigger,
  now: string,
  events: readonly FiredEvent[] = [],
): Occurrence {
  const subtaskIds = orderedSubtasks(task, all).map(({ id }) => id);
  return {
    id: newOccurrenceId(),
    taskId: task.id,
    trigger,
    status: 'running',
    startedAt: now,
    steps: stepsOf(task, subtaskIds),
    ...(events.length > 0 && { events: [...events] }),
  };
}

/** Two occurrences of one task at once could edit the same pages. */
export const skippedOccurrence = (task: Task, trigger: Trigger, now: string): Occurrence => ({
  id: newOccurrenceId(),
  taskId: task.id,
  trigger,
  status: 'skipped',
  startedAt: now,
  endedAt: now,
  note: 'previous occurrence still running',
  steps: [],
});

export const currentIndex = ({ steps }: Pick<Occurrence, 'steps'>): number =>
  steps.findIndex(({ state }) => state !== 'done');

/** The first step that is not done. */
export const currentStep = ({ steps }: Pick<Occurrence, 'steps'>): Step | undefined =>
  steps.find(({ state }) => state !== 'done');

export const currentRunOf = (occurrence: Pick<Occurrence, 'steps'>): string | undefined =>
  currentStep(occurrence)?.runIds.at(-1);

/** The run whose question waits for the person. */
export function askingRunOf(occurrence: Pick<Occurrence, 'steps'>): string | undefined {
  const step = currentStep(occurrence);
  return step?.state === 'question' ? step.runIds.at(-1) : undefined;
}

/** The occurrence with its current step changed. */
export function withStep(occurrence: Occurrence, change: Partial<Step>, status = occurrence.status): Occurrence {
  const at = currentIndex(occurrence);
  return {
    ...occurrence,
    status,
    steps: occurrence.steps.map((step, n) => (n === at ? { ...step, ...change } : step)),
  };
}

/** The occurrence with a further run of its current step, which goes on with it. */
export const withRun = (occurrence: Occurrence, runId: string): Occurrence =>
  withStep(occurrence, { state: 'running', runIds: [...(currentStep(occurrence)?.runIds ?? []), runId] }, 'running');
