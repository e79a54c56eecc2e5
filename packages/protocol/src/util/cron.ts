// When a schedule fires. Apart from the record, so that only those who judge schedules load the cron library.
import { Cron } from 'croner';
import { isFiveFieldCron } from '../model/work/schedules.ts';

/** The first time after the given one that the expression names, in the device's time zone unless told otherwise. */
export const nextCronRun = (expression: string, after: Date, timeZone?: string): Date | null =>
  evaluated(expression, timeZone, (cron) => cron.nextRun(after));

/** The last time before the given one. */
export const previousCronRun = (expression: string, before: Date, timeZone?: string): Date | null =>
  evaluated(expression, timeZone, (cron) => cron.previousRuns(1, before)[0] ?? null);

/** Reading an expression takes longer than all that is asked of it, and the same few are asked every minute. */
const read = new Map<string, Cron | null>();
const MOST_KEPT = 1000;

function evaluated(expression: string, timeZone = '', find: (cron: Cron) => Date | null): Date | null {
  const key = `${timeZone} ${expression}`;
  if (!read.has(key)) {
    if (read.size === MOST_KEPT) read.clear();
    read.set(key, cronOf(expression, timeZone));
  }
  const cron = read.get(key);
  return cron ? find(cron) : null;
}

function cronOf(expression: string, timeZone: string): Cron | null {
  if (!isFiveFieldCron(expression)) return null;
  try {
    return new Cron(expression.trim(), { mode: '5-part', paused: true, ...(timeZone && { timezone: timeZone }) });
  } catch {
    return null;
  }
}

export const isValidCron = (expression: string): boolean => nextCronRun(expression, new Date()) !== null;

/** Tells agents, whose schedules need not be right. */
export const cronRefusal = (expression: string): string =>
  `"${expression}" is not a valid 5-field cron. Use exactly five fields: minute hour day-of-month month day-of-week, ` +
  'for example "0 9 * * 1-5" for weekdays at 9am.';
