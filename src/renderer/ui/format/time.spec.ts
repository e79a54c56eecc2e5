/*
 * Checks the texts for past times, durations, countdowns and times of day against one fixed
 * moment, so that results do not depend on when the tests run. Times that cannot be read must give
 * empty text.
 */
import { clockLabel, clockTitle, formatElapsed, formatRelativeTime, formatTimeUntil, runDuration } from './time.ts';

/**
 * Months count from zero, so this is 5 March 2026, 9:41 in local time.
 */
const NOW = new Date(2026, 2, 5, 9, 41).getTime();
const ago = (ms: number) => new Date(NOW - ms).toISOString();
const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
/**
 * Expected texts come from the same formatter, so the cases hold in whatever language the machine
 * uses.
 */
const relative = new Intl.RelativeTimeFormat(undefined, { style: 'narrow' });

// Math.round takes halves upwards: -1.5 minutes gives -1, but 1.5 gives 2. Likewise 45 days are
// -1.5 months and give -1.
test.each([
  [ago(59 * SECOND), 'just now'],
  [ago(90 * SECOND), relative.format(-1, 'minute')],
  [ago(-90 * SECOND), relative.format(2, 'minute')],
  [ago(3 * HOUR), relative.format(-3, 'hour')],
  [ago(45 * DAY), relative.format(-1, 'month')],
  [ago(50 * DAY), relative.format(-2, 'month')],
  ['soon', ''],
])('how long ago: %s', (iso, text) => expect(formatRelativeTime(iso, NOW)).toBe(text));

// Seconds are rounded before they are split: 59,600 ms becomes 60 s and so 1m 0s, not 60s.
test.each([
  [59_400, '59s'],
  [59_600, '1m 0s'],
  [3_600_000, '1h 0m'],
  [-1, ''],
  [Number.NaN, ''],
])('a duration of %s ms', (ms, text) => expect(formatElapsed(ms)).toBe(text));

test('a run shows its duration when it has ended', () => {
  expect(runDuration(ago(5000), ago(0))).toBe('5s');
  expect([runDuration(ago(5000)), runDuration('?', ago(0))]).toEqual(['', '']);
});

// Countdowns round down, and a zero remainder is left out.
test.each([
  [30 * SECOND, '0m'],
  [2 * HOUR, '2h'],
  [2 * HOUR + MINUTE, '2h 1m'],
  [25 * HOUR, '1d 1h'],
  [48 * HOUR, '2d'],
  [-1, 'now'],
])('%s ms from now', (ms, text) => expect(formatTimeUntil(ago(-ms), new Date(NOW))).toBe(text));

test('a time of day says its day only when it is another one', () => {
  const time = clockLabel(ago(0), NOW);
  expect(time).toMatch(/^0?9:41( AM)?$/);
  expect([DAY, 2 * DAY, 365 * DAY].map((ms) => clockLabel(ago(ms), NOW))).toEqual([
    `Yesterday ${time}`,
    `3 Mar ${time}`,
    `5 Mar 2025 ${time}`,
  ]);
  expect(clockTitle(ago(0))).toMatch(/^Thursday, March 5, 2026 at 0?9:41/);
  expect([clockLabel('?'), clockTitle('?')]).toEqual(['', '']);
});
