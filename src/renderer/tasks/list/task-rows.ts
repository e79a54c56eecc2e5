import type { Occurrence, Task, TaskStatus } from '@corvelane/protocol';
import { type OccurrenceCard, taskLanes } from '../../parts/work/lanes.ts';
import { newestFirst } from '../../parts/work/latest-runs.ts';

/** The lanes of the board, as the list names them. */
export const LISTED_LANES = {
  todo: 'To-Do',
  scheduled: 'Scheduled',
  running: 'Running',
  'your-turn': 'Your turn',
  done: 'Done',
  archive: 'Archive',
} as const;
type ListedLane = keyof typeof LISTED_LANES;

export interface TaskRow {
  key: string;
  lane: ListedLane;
  task: TaskStatus;
  agent: string | undefined;
  /** One run of the task; none where it waits to begin, or is over by the word of its page alone. */
  occurrence?: Occurrence;
  /** How it stands, once it has begun. */
  status?: Occurrence['status'] | TaskStatus['status'];
  /** When something last happened to it, in ms; 0 where nothing did. */
  activity: number;
}

/** All tasks and their runs, the latest activity first. */
export function taskRows(tasks: readonly TaskStatus[], occurrences: readonly Occurrence[], now: number): TaskRow[] {
  const lanes = taskLanes(tasks, occurrences, now);
  const waiting = (lane: ListedLane) => (task: TaskStatus) => ({
    key: `${lane}:${task.id}`,
    lane,
    task,
    agent: task.agent,
    activity: timeOf(task.lastFiredAt),
  });
  const begun =
    (lane: ListedLane) =>
    ({ occurrence, task }: OccurrenceCard): TaskRow => ({
      key: occurrence.id,
      lane,
      task,
      agent: task.agent,
      occurrence,
      status: occurrence.status,
      activity: timeOf(occurrence.endedAt ?? occurrence.startedAt),
    });
  const ended = (lane: ListedLane) => (entry: (typeof lanes.done)[number]) =>
    entry.kind === 'occurrence'
      ? begun(lane)(entry)
      : { ...waiting(lane)(entry.task), status: entry.task.status, activity: entry.endedAtMs };
  return newestFirst<TaskRow>(
    [
      ...lanes.todo.map(waiting('todo')),
      ...lanes.scheduled.map(waiting('scheduled')),
      ...lanes.running.map(begun('running')),
      ...lanes.yourTurn.map(begun('your-turn')),
      ...lanes.done.map(ended('done')),
      ...lanes.archive.map(ended('archive')),
    ],
    ({ activity }) => activity,
  );
}

const timeOf = (time: string | null | undefined): number => Date.parse(time ?? '') || 0;

/** How many rows each lane has; a lane without any is left out. */
export const countLanes = (rows: readonly TaskRow[]): { label: string; count: number }[] =>
  Object.entries(LISTED_LANES)
    .map(([lane, label]) => ({ label: label.toLowerCase(), count: rows.filter((row) => row.lane === lane).length }))
    .filter(({ count }) => count > 0);

/** Subtasks that belong to a task which does not name them, so that nothing ever runs them. */
export function unlistedSubtasks(tasks: readonly Task[]): Task[] {
  const listed = new Set(tasks.flatMap(({ subtasks }) => subtasks));
  return tasks.filter(({ id, parent }) => parent && !listed.has(id));
}
