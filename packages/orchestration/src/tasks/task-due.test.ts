/*
 * Pins down when a task is due, why it is skipped, and which calendar day a moment falls on.
 * Moments are written in UTC while schedules and days are those of Berlin, so expected times lie
 * one hour behind the schedule in winter and two in summer. Anchor and current time are passed in,
 * so no result hangs on the clock of the machine.
 */
import type { Task } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { localDate, newestDue, taskNextDue, taskSkipReason, type Timed } from './task-due.ts';

const timed = (task: Partial<Task>): Timed => ({ enabled: true, exceptions: [], ...task });
/**
 * Sixteen characters end at the minute. Without the added Z such a text would be read in the
 * machine's own zone.
 */
const at = (time: string): Date => new Date(time.length > 16 ? time : `${time}:00Z`);
const ZONE = 'Europe/Berlin';

// Nine o'clock in Berlin is 08:00 UTC here, so that minute itself already counts as due. The
// window that ends on the date 2026-03-02 lasts until 2026-03-03T00:00Z, while one that ends at a
// full timestamp gets no extra day.
test.each<[string, Partial<Task>, anchor: string | null, now: string, reason: string | null]>([
  ['a time that came', { at: '2026-03-02T08:00:00Z' }, null, '2026-03-02T08:00', null],
  ['one that has still to come', { at: '2026-03-02T08:00:00Z' }, null, '2026-03-02T07:59', 'not-due'],
  ['one that was used', { at: '2026-03-02T08:00:00Z' }, '2026-03-02T08:00', '2026-03-03T08:00', 'not-due'],
  ['no time at all', { at: 'soon' }, null, '2026-03-02T08:00', 'not-due'],
  ['a schedule that counts from nowhere', { schedule: '0 9 * * *' }, null, '2026-03-02T08:00', 'not-due'],
  ['its minute', { schedule: '0 9 * * *' }, '2026-03-01T08:00', '2026-03-02T08:00', null],
  ['one field too many', { schedule: '0 0 9 * * *' }, '2026-03-01T08:00', '2026-03-02T08:00', 'not-due'],
  ['a switched-off task', { enabled: false, runAfter: '2027-01-01' }, null, '2026-03-02T08:00', 'disabled'],
  [
    'before the window',
    { schedule: '* * * * *', runAfter: '2026-03-03' },
    '2026-03-01T08:00',
    '2026-03-02T08:00',
    'before-window',
  ],
  ['the last day of it', { schedule: '* * * * *', until: '2026-03-02' }, '2026-03-01T08:00', '2026-03-02T23:00', null],
  [
    'after a moment',
    { schedule: '* * * * *', until: '2026-03-02T00:00:00Z' },
    '2026-03-01T08:00',
    '2026-03-02T23:00',
    'after-window',
  ],
  [
    'an excepted day',
    { schedule: '0 9 * * *', exceptions: ['2026-03-02'] },
    '2026-03-01T08:00',
    '2026-03-02T08:00',
    'excepted',
  ],
  [
    'the day before it, slept over',
    { schedule: '0 9 * * *', exceptions: ['2026-03-02'] },
    '2026-02-28T08:00',
    '2026-03-02T08:00',
    null,
  ],
])('%s', (_what, task, anchor, now, reason) => {
  expect(taskSkipReason(timed(task), anchor === null ? null : at(anchor), at(now), ZONE)).toBe(reason);
});

// The excepted day begins at 23:00 UTC on 1 March. From 13:30 the next day the search therefore
// steps back to 22:00, and with an anchor at 23:00 nothing is left.
test('of several times that have passed the newest counts', () => {
  const hourly = timed({ schedule: '0 * * * *', exceptions: ['2026-03-02'] });
  const newest = (anchor: string, now: string) => newestDue(hourly, at(anchor), at(now), ZONE)?.toISOString();
  expect(newest('2026-03-01T10:00', '2026-03-01T13:30')).toBe('2026-03-01T13:00:00.000Z');
  expect(newest('2026-03-01T10:00', '2026-03-02T13:30')).toBe('2026-03-01T22:00:00.000Z');
  expect(newest('2026-03-01T23:00', '2026-03-02T13:30')).toBeUndefined();
});

// Counting starts one millisecond before the window opens; from 08:00 sharp the next run would be
// a day later.
test('times before the window never were, and one right at its start is', () => {
  const task = timed({ schedule: '0 9 * * *', runAfter: '2026-03-05T08:00:00Z' });
  expect(taskNextDue(task, at('2026-03-01T08:00'), ZONE)).toEqual(at('2026-03-05T08:00'));
});

/** The moments of a schedule, one after the other. */
function walk(schedule: string, from: string, count: number, zone = ZONE): (string | undefined)[] {
  // Each time found becomes the next anchor, as if the task had fired. After a null the rest stay
  // undefined.
  let anchor: Date | null = at(from);
  return Array.from({ length: count }, () => {
    anchor = anchor && taskNextDue(timed({ schedule }), anchor, zone);
    return anchor?.toISOString().slice(5, 16);
  });
}

// On 25 October 02:30 comes at 00:30 and again at 01:30 UTC, and a daily schedule takes the first.
// On 29 March clocks jump from 02:00 to 03:00, which is 01:00 UTC.
test.each<[string, schedule: string, from: string, times: (string | undefined)[]]>([
  ['the hour that comes twice runs once', '30 2 * * *', '2026-10-24T12:00', ['10-25T00:30', '10-26T01:30']],
  ['every hour runs in both', '30 * * * *', '2026-10-24T23:00', ['10-24T23:30', '10-25T00:30', '10-25T01:30']],
  ['the hour that never comes runs at its end', '30 2 * * *', '2026-03-28T12:00', ['03-29T01:00', '03-30T00:30']],
  ['the 31st passes short months over', '0 9 31 * *', '2026-01-31T12:00', ['03-31T07:00', '05-31T07:00']],
  ['the 29th of February waits for its year', '0 9 29 2 *', '2026-01-31T12:00', ['02-29T08:00']],
  ['the 30th of February never comes', '0 9 30 2 *', '2026-01-31T12:00', [undefined]],
])('%s', (_what, schedule, from, times) => {
  expect(walk(schedule, from, times.length)).toEqual(times);
});

test('a day is that of its place', () => {
  const night = at('2026-03-04T23:30');
  expect([localDate(night, 'UTC'), localDate(night, ZONE)]).toEqual(['2026-03-04', '2026-03-05']);
  // Built and read in the device's own zone, so this holds anywhere. Month 0 is January.
  expect(localDate(new Date(2026, 0, 5))).toBe('2026-01-05');
});
