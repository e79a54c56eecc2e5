import type { Task } from '@corvelane/protocol';
import { cronProblem } from '../parts/work/cron-problem.ts';

/** "now" runs a new task once, as soon as it is saved. */
export type ScheduleMode = 'none' | 'now' | 'at' | 'cron';

/** When a form's task runs. What belongs to another mode stays there, in case the person changes their mind. */
export interface FormSchedule {
  mode: ScheduleMode;
  cron: string;
  /** Date and time as the clock on the wall shows them: "2026-03-05T09:00", or empty. */
  atLocal: string;
}

export function isoToLocal(iso: string | undefined): string {
  const date = new Date(iso ?? NaN);
  if (Number.isNaN(date.getTime())) return '';
  const [month, day, hour, minute] = [date.getMonth() + 1, date.getDate(), date.getHours(), date.getMinutes()].map(
    (value) => String(value).padStart(2, '0'),
  );
  return `${String(date.getFullYear()).padStart(4, '0')}-${month}-${day}T${hour}:${minute}`;
}

export function localToIso(local: string): string {
  if (!/^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}(?::\d{2})?$/.test(local)) return '';
  const date = new Date(local);
  return Number.isNaN(date.getTime()) ? '' : date.toISOString();
}

export function scheduleFieldsOf({ mode, cron, atLocal }: FormSchedule): Pick<Task, 'schedule' | 'at'> {
  if (mode === 'cron') return cron.trim() ? { schedule: cron.trim() } : {};
  const at = mode === 'at' && localToIso(atLocal);
  return at ? { at } : {};
}

export function scheduleProblemOf({ mode, cron, atLocal }: FormSchedule): string | null {
  if (mode === 'cron') return cron.trim() ? cronProblem(cron) : 'Pick how often this repeats.';
  return mode === 'at' && !localToIso(atLocal) ? 'Pick the date and time to run this.' : null;
}
