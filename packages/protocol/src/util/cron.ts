// When a schedule fires. Apart from the record, so that only those who judge schedules load the cron library.
import { Cron } from 'croner';
import { isFiveFieldCron } from '../model/work/schedules.ts';

/** The first time after the given one that the expression names, in the device's time zone unless told otherwise. */
export const nextCronRun = (expression: string, after: Date, timeZone?: string): Date | null =>
  evaluated(expression, timeZone, (cron) => cron.nextRun(after));

/** The last time before the given one. */
export const previousCronRun = (expression: string, before: Date, timeZone?: string): Date | null =>
  evaluated(expression, timeZone, (cron) => cron.previousRuns(1, before)[0] ?? null);

function evaluated(expression: string, timeZone: string | undefined, find: (cron: Cron) => Date | null): Date | null {
  if (!isFiveFieldCron(expression)) return null;
  try {
    return find(new Cron(expression.trim(), { mode: '5-part', paused: true, ...(timeZone && { timezone: timeZone }) }));
  } catch {
    return null;
  }
}

export const isValidCron = (expression: string): boolean => nextCronRun(expression, new Date()) !== null;

/** Tells agents, whose schedules need not be right. */
export const cronRefusal = (expression: string): string =>
  `"${expression}" is not a valid 5-field cron. Use exactly five fields: minute hour day-of-month month day-of-week, ` +
  'for example "0 9 * * 1-5" for weekdays at 9am.';
