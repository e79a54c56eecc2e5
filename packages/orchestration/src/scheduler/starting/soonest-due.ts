/*
 * Reduces the last known tasks and routines to one number, the earliest due time after now in
 * milliseconds, or Infinity when there is none or nothing is known yet.
 */
import { nextCronRun } from '@corvelane/protocol/util/cron';
import { routineKey } from '../../job-times.ts';
import { taskNextDue } from '../../tasks/task-due.ts';
import type { SchedulerState } from '../state.ts';
import { firesByTheClock } from './due-work.ts';

/** The next moment at which some work is due. */
export function soonestDue({ jobs, clock, switches, known }: SchedulerState): number {
  if (!known) return Infinity;
  const { tasks, personas, offDuty } = known;
  const now = clock.now();
  const anchorOf = (key: string): Date | null => {
    const anchor = jobs.cronAnchor(key);
    return anchor === null ? null : new Date(anchor);
  };
  const ofTasks = tasks
    .filter((task) => !task.cloud && firesByTheClock(task, offDuty))
    .map((task) => taskNextDue(task, anchorOf(task.path)));
  const ofRoutines = personas.map(({ id, routine }) => {
    // A routine that is switched off or off duty gets no anchor, and without one it has no next
    // time.
    const anchor = switches.routineOn(id) && !offDuty.has(id) ? anchorOf(routineKey(id)) : null;
    return anchor && routine?.schedule ? nextCronRun(routine.schedule, anchor) : null;
  });
  const times = [...ofTasks, ...ofRoutines].map((time) => time?.getTime() ?? Infinity);
  // Times at or before now are dropped, so overdue work cannot pull the answer into the past.
  return Math.min(Infinity, ...times.filter((time) => time > now));
}
