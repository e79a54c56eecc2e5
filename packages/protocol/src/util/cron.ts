// When a schedule fires. Apart from the record, so that only those who judge schedules load the cron library.
import { Cron } from 'croner';
import { isFiveFieldCron } from '../model/work/schedules.ts';

/** The first time after the given one that the expression names, in the device's time zone unless told otherwise. */
export function nextCronRun(expression: string, after: Date, timeZone?: string): Date | null {
  if (!isFiveFieldCron(expression)) return null;
  try {
    return new Cron(expression.trim(), {
      mode: '5-part',
      paused: true,
      ...(timeZone && { timezone: timeZone }),
    }).nextRun(after);
  } catch {
    return null;
  }
}

export const isValidCron = (expression: string): boolean => nextCronRun(expression, new Date()) !== null;

/** Tells agents, whose schedules need not be right. */
export const cronRefusal = (expression: string): string =>
  `"${expression}" is not a valid 5-field cron. Use exactly five fields: minute hour day-of-month month day-of-week, ` +
  'for example "0 9 * * 1-5" for weekdays at 9am.';
