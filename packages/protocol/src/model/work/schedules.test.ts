/*
 * Checks the way between cron expressions and the presets a schedule can be edited as, and the
 * words and short labels that describe a cron. An expression that fits no preset is kept as a
 * custom one, and one without a short label is shown as it stands. The tables mix ordinary
 * schedules with near misses at the edge of each form.
 */
import { expect, test } from 'vitest';

import { cronToHuman, shortCronLabel } from '../../util/schedule-words.ts';
import {
  cronOfPreset,
  isFiveFieldCron,
  presetOfCron,
  SCHEDULE_INTERVALS,
  withPresetKind,
  type SchedulePreset,
} from './schedules.ts';

// Near misses sit beside their preset: minute 5 spoils the two-hour interval, Sunday counts as 0
// but not as 7, and days of the month run from 1 to 31.
test.each<[string, SchedulePreset | null]>([
  ['*/15 * * * *', { kind: 'interval', every: 15, unit: 'minutes' }],
  ['*/7 * * * *', { kind: 'interval', every: 7, unit: 'minutes' }],
  ['0 */2 * * *', { kind: 'interval', every: 2, unit: 'hours' }],
  ['5 */2 * * *', null],
  [' 0  9 * * * ', { kind: 'daily', hour: 9, minute: 0 }],
  ['0 9 * * 1-5', { kind: 'weekdays', hour: 9, minute: 0 }],
  ['30 8 * * 1', { kind: 'weekly', hour: 8, minute: 30, weekday: 1 }],
  ['0 9 * * 7', null],
  ['0 9 1 * *', { kind: 'monthly', hour: 9, minute: 0, day: 1 }],
  ['0 9 0 * *', null],
  ['0 9 32 * *', null],
  ['0 9 * 1 *', null],
  ['0 9-17 * * *', null],
  ['60 9 * * *', null],
  ['0 9 1 * 1', null],
  ['0 9 * *', null],
  [' 0 0 9 * * * ', null],
])('%j is offered as %j', (cron, preset) => {
  // `null` stands for a custom preset, which must hold the expression exactly as given, outer
  // blanks included.
  expect(presetOfCron(cron)).toEqual(preset ?? { kind: 'custom', cron });
});

test('every preset survives being written and read', () => {
  const time = { hour: 23, minute: 59 };
  // Covers each interval on offer, every weekday from 0 to 6 and every day from 1 to 31, with both
  // midnight and 23:59 as times.
  const presets: SchedulePreset[] = [
    ...SCHEDULE_INTERVALS.minutes.map((every) => ({ kind: 'interval', every, unit: 'minutes' }) as const),
    ...SCHEDULE_INTERVALS.hours.map((every) => ({ kind: 'interval', every, unit: 'hours' }) as const),
    { kind: 'daily', ...time },
    { kind: 'weekdays', hour: 0, minute: 0 },
    ...Array.from({ length: 7 }, (_, weekday) => ({ kind: 'weekly', weekday, ...time }) as const),
    ...Array.from({ length: 31 }, (_, day) => ({ kind: 'monthly', day: day + 1, ...time }) as const),
  ];
  expect(presets.map((preset) => presetOfCron(cronOfPreset(preset)))).toEqual(presets);
});

const friday: SchedulePreset = { kind: 'weekly', hour: 18, minute: 30, weekday: 5 };

// The time of day survives a switch where both kinds have one: Friday 18:30 becomes monthly at
// 18:30 on day 1. An interval has none to pass on, so daily starts at 09:00. Custom takes over the
// cron of the old preset, so daily 07:15 gives `15 7 * * *`.
test.each<[SchedulePreset, SchedulePreset]>([
  [
    { kind: 'interval', every: 5, unit: 'hours' },
    { kind: 'daily', hour: 9, minute: 0 },
  ],
  [friday, friday],
  [friday, { kind: 'monthly', hour: 18, minute: 30, day: 1 }],
  [friday, { kind: 'interval', every: 15, unit: 'minutes' }],
  [
    { kind: 'daily', hour: 7, minute: 15 },
    { kind: 'custom', cron: '15 7 * * *' },
  ],
])('%j switches to %j', (preset, switched) => {
  expect(withPresetKind(preset, switched.kind)).toEqual(switched);
});

test.each([
  ['*/15 * * * *', '15m'],
  ['* * * * *', '1m'],
  ['*/7 * * * *', null],
  ['0 * * * *', '1h'],
  ['0 */2 * * *', '2h'],
  ['0 */5 * * *', null],
  ['0 9 * * *', 'Daily 09:00'],
  ['30 8 * * 1-5', 'Wkdays 08:30'],
  ['0 9 * * 1', 'Mon 09:00'],
  ['0 9 * * 0', 'Sun 09:00'],
  ['0 9 15 * *', 'Monthly 09:00'],
  ['0 9 28 * *', 'Monthly 09:00'],
  ['0 9 29 * *', null],
  ['0 9 L * *', null],
  ['0 9 LW * *', null],
  ['0 9 15W * *', null],
  ['0 9 * * 1#2', null],
  ['0 9 * * 5L', null],
  ['0 9 1 * 1', null],
  ['0 9,17 * * *', null],
  ['*/15 * * * 1-5', null],
  ['0 9 * 1 *', null],
  ['0 9 * * 0,6', null],
  ['0 0 9 * * *', null],
  ['whenever', null],
])('%s is labelled %s', (cron, label) => {
  expect(shortCronLabel(cron)).toBe(label ?? cron);
});

// The 11th and the 22nd check the ordinal endings. Lists of weekdays get a longer wording, and
// text that is no cron comes back unchanged.
test.each([
  ['0 9 * * 1-5', 'Every weekday at 09:00'],
  ['30 18 * * 0', 'Every Sunday at 18:30'],
  ['5 8 * * *', 'Every day at 08:05'],
  ['0 9 22 * *', 'Every month on the 22nd at 09:00'],
  ['0 9 11 * *', 'Every month on the 11th at 09:00'],
  ['*/15 * * * *', 'Every 15 minutes'],
  ['0 */1 * * *', 'Every hour'],
  ['0 9 * * 1,3', 'At 09:00, only on Monday and Wednesday'],
  ['whenever', 'whenever'],
])('%s reads "%s"', (cron, words) => {
  expect(cronToHuman(cron)).toBe(words);
});

// Outer and repeated blanks do not count as fields, and a sixth field for seconds is refused.
test.each([
  ['  0 9  * * 1-5 ', true],
  ['0 9 * *', false],
  ['0 0 9 * * *', false],
  ['', false],
])('%j has five fields: %s', (cron, five) => {
  expect(isFiveFieldCron(cron)).toBe(five);
});
