// Days are local: each is as long as the clocks make it.

export const CALENDAR_MODES = ['day', 'week', 'month'] as const;
export type CalendarMode = (typeof CALENDAR_MODES)[number];

/** From one local midnight up to another, which is no longer included. */
export interface Period {
  start: number;
  end: number;
}

export const startOfDay = (time: number): number => new Date(time).setHours(0, 0, 0, 0);

function addDays(time: number, days: number): number {
  const date = new Date(time);
  return date.setDate(date.getDate() + days);
}

/** Weeks begin on Monday. */
const startOfWeek = (time: number): number => addDays(startOfDay(time), -((new Date(time).getDay() + 6) % 7));
const startOfMonth = (time: number, further = 0): number => {
  const date = new Date(time);
  return new Date(date.getFullYear(), date.getMonth() + further, 1).getTime();
};

export function periodOf(mode: CalendarMode, time: number): Period {
  if (mode === 'month') return { start: startOfMonth(time), end: startOfMonth(time, 1) };
  const start = mode === 'week' ? startOfWeek(time) : startOfDay(time);
  return { start, end: addDays(start, mode === 'week' ? 7 : 1) };
}

/** The same time in a period further on, or on the last day of a month that is too short for it. */
export function movePeriod(mode: CalendarMode, time: number, by: number): number {
  if (mode !== 'month') return addDays(time, mode === 'week' ? 7 * by : by);
  const lastDay = new Date(addDays(startOfMonth(time, by + 1), -1)).getDate();
  return addDays(startOfMonth(time, by), Math.min(new Date(time).getDate(), lastDay) - 1);
}

export function periodTitle(mode: CalendarMode, { start, end }: Period): string {
  const format = (time: number, options: Intl.DateTimeFormatOptions): string =>
    new Date(time).toLocaleDateString(undefined, options);
  if (mode === 'day') return format(start, { weekday: 'long', month: 'long', day: 'numeric' });
  if (mode === 'month') return format(start, { month: 'long', year: 'numeric' });
  const last = addDays(end, -1);
  const [from, to] = [start, last].map((time) => format(time, { month: 'long' }));
  const lastDay = new Date(last).getDate();
  return `${from} ${new Date(start).getDate()} to ${from === to ? lastDay : `${to} ${lastDay}`}, ${new Date(last).getFullYear()}`;
}

export function daysOf({ start, end }: Period): number[] {
  const days: number[] = [];
  for (let day = start; day < end; day = addDays(day, 1)) days.push(day);
  return days;
}

/** The whole weeks that a month touches. */
export const weeksAround = ({ start, end }: Period): number[] =>
  daysOf({ start: startOfWeek(start), end: addDays(startOfWeek(addDays(end, -1)), 7) });
