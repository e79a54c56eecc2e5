import { compareNames } from '@corvelane/protocol';
import { isRecurringTask, type TaskStatus } from '@corvelane/protocol/model/work/tasks';
import { isTopTask } from './lanes.ts';

/** "all" stands for no choice. */
export const filterTaskRows = <Row extends { agent?: string | undefined; lane: string }>(
  rows: readonly Row[],
  agent: string,
  lane: string,
): Row[] => rows.filter((row) => (agent === 'all' || row.agent === agent) && (lane === 'all' || row.lane === lane));

export const recurringTasks = (tasks: readonly TaskStatus[]): TaskStatus[] =>
  tasks.filter((task) => isTopTask(task) && isRecurringTask(task)).toSorted((a, b) => compareNames(a.name, b.name));

/** The beginning of a long list, until the person wants all of it. */
export function peekList<Item>(
  list: readonly Item[],
  count: number,
  expanded: boolean,
): { tasks: readonly Item[]; hiddenCount: number } {
  const tasks = expanded ? list : list.slice(0, count);
  return { tasks, hiddenCount: list.length - tasks.length };
}

export function deleteConsequences({
  target,
  subtaskCount,
  deleteBehaviour,
}: {
  target: 'task' | 'template';
  subtaskCount: number;
  deleteBehaviour: 'trash' | 'permanent';
}): string {
  return [
    `Removes this ${target}${subtaskCount > 0 ? ' and its subtasks' : ''}.`,
    deleteBehaviour === 'permanent'
      ? 'The pages are deleted permanently; file copies go to the trash.'
      : 'The pages and file copies go to the trash.',
    target === 'template' ? 'Tasks created from this template are kept.' : 'Run history is kept.',
  ].join(' ');
}
