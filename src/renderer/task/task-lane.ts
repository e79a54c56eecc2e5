import type { AgentRun, Occurrence, TaskStatus } from '@corvelane/protocol';
import { isRecurringTask } from '@corvelane/protocol/model/work/tasks';
import { ONE_DAY_MS, taskEndedAt } from '../parts/work/lanes.ts';
import type { BadgeTone } from '../ui/status/badge.ts';

export type TaskLane = 'todo' | 'scheduled' | 'running' | 'your-turn' | 'paused' | 'done' | 'archive';

export const TASK_LANES: Readonly<Record<TaskLane, { label: string; tone: BadgeTone }>> = {
  todo: { label: 'To-Do', tone: 'soft' },
  scheduled: { label: 'Scheduled', tone: 'accent' },
  running: { label: 'Running', tone: 'accent' },
  'your-turn': { label: 'Your turn', tone: 'warning' },
  paused: { label: 'Paused', tone: 'soft' },
  done: { label: 'Done', tone: 'soft' },
  archive: { label: 'Archive', tone: 'soft' },
};

const LIVE: readonly Occurrence['status'][] = ['running', 'waiting', 'failed'];

export const liveOccurrenceOf = (taskId: string, occurrences: readonly Occurrence[]): Occurrence | undefined =>
  occurrences.find((occurrence) => occurrence.taskId === taskId && LIVE.includes(occurrence.status));

type Judged = Pick<TaskStatus, 'id' | 'status' | 'statusAt' | 'enabled' | 'schedule' | 'at' | 'on'>;

export function taskLaneOf(
  task: Judged,
  occurrences: readonly Occurrence[],
  now: number,
  nextDueAt: string | null,
): TaskLane {
  if (task.status) {
    const own = occurrences.filter(({ taskId }) => taskId === task.id);
    return (taskEndedAt(task, own) ?? -Infinity) > now - ONE_DAY_MS ? 'done' : 'archive';
  }
  const live = liveOccurrenceOf(task.id, occurrences);
  if (live) return live.status === 'running' ? 'running' : 'your-turn';
  if (!task.enabled && isRecurringTask(task)) return 'paused';
  const waitsForEvents = task.enabled && !task.schedule && !task.at && Boolean(task.on?.length);
  return nextDueAt || waitsForEvents ? 'scheduled' : 'todo';
}

/** The run that stops when the occurrence is to stop. One that the list does not have is taken to go on. */
export function runningRunOf(occurrence: Occurrence, runs: readonly AgentRun[]): string | null {
  if (occurrence.status !== 'running') return null;
  const ended = new Set(runs.filter(({ status }) => status !== 'running').map(({ id }) => id));
  const candidates = occurrence.steps.filter(({ state }) => state === 'running').flatMap(({ runIds }) => runIds);
  return candidates.findLast((id) => !ended.has(id)) ?? null;
}
