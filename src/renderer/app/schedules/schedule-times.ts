import { nextCronRun } from '@corvelane/protocol/util/cron';
import type { Scheduled } from './schedule-sentence.ts';

/** Calendars ask for whole months of schedules that fire every few minutes. */
const MOST_TIMES = 500;
/** A run starts within this distance of the time that it was due. */
const NEAR_MS = 60_000;

/** When an expression fires from one time up to another, which is no longer included. Unreadable ones never do. */
export function cronFiresBetween(cron: string, from: number, to: number): number[] {
  const times: number[] = [];
  let next = nextCronRun(cron, new Date(from - 1));
  while (next && next.getTime() < to && times.length < MOST_TIMES) {
    times.push(next.getTime());
    next = nextCronRun(cron, next);
  }
  return times;
}

export const sameDay = (a: number | Date, b: number | Date): boolean =>
  new Date(a).toDateString() === new Date(b).toDateString();

/** The time at which a run of that day was due, so that it shows there and not at the second it began. */
export function scheduledSlotOf(
  startedAt: string | null | undefined,
  { schedule, at }: Pick<Scheduled, 'schedule' | 'at'>,
  day: number,
): string | null {
  const started = Date.parse(startedAt ?? '');
  if (Number.isNaN(started) || !sameDay(started, day)) return null;
  const due = schedule ? cronFiresBetween(schedule, started - NEAR_MS, started + NEAR_MS + 1) : [Date.parse(at ?? '')];
  const slot = due.find((time) => Math.abs(time - started) <= NEAR_MS && sameDay(time, day));
  return slot === undefined ? null : new Date(slot).toISOString();
}
