// When a task is due: once at a moment, or by a schedule that counts from an anchor; within a window, and not on
// certain days. Without a time zone, days and schedules are those of this device.
import type { Task } from '@corvelane/protocol';
import { nextCronRun, previousCronRun } from '@corvelane/protocol/util/cron';

export type Timed = Pick<Task, 'enabled' | 'schedule' | 'at' | 'runAfter' | 'until' | 'exceptions'>;
export type SkipReason = 'disabled' | 'before-window' | 'after-window' | 'not-due' | 'excepted';

const DAY_MS = 24 * 60 * 60 * 1000;

/** The calendar day of a moment, as YYYY-MM-DD. */
export function localDate(at: Date, timeZone?: string): string {
  if (timeZone === undefined) {
    const digits = (value: number): string => String(value).padStart(2, '0');
    return `${at.getFullYear()}-${digits(at.getMonth() + 1)}-${digits(at.getDate())}`;
  }
  return new Intl.DateTimeFormat('en-CA', { timeZone, dateStyle: 'short' }).format(at);
}

const timeIn = (text: string | undefined): Date | null => {
  const time = new Date(text ?? '');
  return Number.isNaN(time.getTime()) ? null : time;
};

/** The end of the window. A date alone counts to its end. */
function windowEnd(until: string | undefined): number | null {
  const end = timeIn(until);
  return end && end.getTime() + (until!.length <= 10 ? DAY_MS : 0);
}

/** The anchor is when the task last fired or, for a schedule, from when it counts. */
export function taskNextDue(task: Timed, anchor: Date | null, timeZone?: string): Date | null {
  if (!task.enabled) return null;
  if (task.at !== undefined) return anchor ? null : timeIn(task.at);
  if (task.schedule === undefined || !anchor) return null;
  return nextCronRun(task.schedule, countedFrom(task, anchor), timeZone);
}

/** Times before the window were never to run, and one right at its start is. */
function countedFrom({ runAfter }: Timed, anchor: Date): Date {
  const opens = timeIn(runAfter);
  return opens && opens > anchor ? new Date(opens.getTime() - 1) : anchor;
}

export function taskSkipReason(task: Timed, anchor: Date | null, now: Date, timeZone?: string): SkipReason | null {
  if (!task.enabled) return 'disabled';
  const opens = timeIn(task.runAfter);
  if (opens && now < opens) return 'before-window';
  const end = windowEnd(task.until);
  if (end !== null && now.getTime() > end) return 'after-window';
  const due = taskNextDue(task, anchor, timeZone);
  if (!due || due > now) return 'not-due';
  return newestDue(task, anchor, now, timeZone) ? null : 'excepted';
}

/** Of all times that have passed since the anchor, the newest that no exception takes out. */
export function newestDue(task: Timed, anchor: Date | null, now: Date, timeZone?: string): Date | null {
  const first = taskNextDue(task, anchor, timeZone);
  if (!first || first > now) return null;
  const isExcepted = (time: Date): boolean => task.exceptions.includes(localDate(time, timeZone));
  if (task.schedule === undefined) return isExcepted(first) ? null : first;
  let newest: Date | null = previousCronRun(task.schedule, new Date(now.getTime() + 1), timeZone) ?? first;
  while (newest && newest > first && isExcepted(newest)) newest = previousCronRun(task.schedule, newest, timeZone);
  const due = newest && newest > first ? newest : first;
  return isExcepted(due) ? null : due;
}
