// The days that a summary of spending covers, as the device's calendar has them.
import type { SpendWindow } from '@corvelane/protocol';

export const localDay = (date: Date): string => {
  const year = String(date.getFullYear()).padStart(4, '0');
  const [month, day] = [date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, '0'));
  return `${year}-${month}-${day}`;
};

/** Steps by the calendar, so that no change of the clocks skips or doubles a day. */
const daysFrom = (date: Date, days: number): Date =>
  new Date(date.getFullYear(), date.getMonth(), date.getDate() + days);

const DAYS_BACK: Readonly<Record<Exclude<SpendWindow, 'month'>, number>> = { today: 0, '7d': 6, '30d': 29, '90d': 89 };

export function windowRange(window: SpendWindow, now: Date): { first: Date; days: string[] } {
  const back = window === 'month' ? now.getDate() - 1 : DAYS_BACK[window];
  const first = daysFrom(now, -back);
  return { first, days: Array.from({ length: back + 1 }, (_, index) => localDay(daysFrom(first, index))) };
}
