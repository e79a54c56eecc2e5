import type { AgentRun, RoutineStatus, TaskStatus } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { calendarEntries, halfHours } from './calendar-entries.ts';
import { type CalendarMode, movePeriod, periodOf, periodTitle, weeksAround } from './calendar-period.ts';

const at = (text: string): number => new Date(text).getTime();

test.each<[CalendarMode, string, string, string, string]>([
  ['day', '2025-03-03T15:00', '2025-03-03T00:00', '2025-03-04T00:00', 'Monday, March 3'],
  ['week', '2025-03-09T15:00', '2025-03-03T00:00', '2025-03-10T00:00', 'March 3 to 9, 2025'],
  ['week', '2025-04-01T00:00', '2025-03-31T00:00', '2025-04-07T00:00', 'March 31 to April 6, 2025'],
  ['week', '2026-01-01T00:00', '2025-12-29T00:00', '2026-01-05T00:00', 'December 29 to January 4, 2026'],
  ['month', '2025-03-31T23:59', '2025-03-01T00:00', '2025-04-01T00:00', 'March 2025'],
])('a %s around %s', (mode, time, start, end, title) => {
  const period = periodOf(mode, at(time));
  expect(period).toEqual({ start: at(start), end: at(end) });
  expect(periodTitle(mode, period)).toBe(title);
});

test('the month after January 31 is February, and each month fills whole weeks', () => {
  expect(movePeriod('month', at('2025-01-31T12:00'), 1)).toBe(at('2025-02-28T00:00'));
  const cells = (month: string): number => weeksAround(periodOf('month', at(`${month}-01T00:00`))).length;
  expect([cells('2027-02'), cells('2025-03'), cells('2026-03')]).toEqual([28, 42, 42]);
});

test('shows what has run until now, and from now on what will', () => {
  const task = (id: string, more: Partial<TaskStatus>): TaskStatus =>
    ({ id, name: id, enabled: true, subtasks: [], ...more }) as TaskStatus;
  const run = (id: string, startedAt: string, title = ''): AgentRun =>
    ({ id, title, threadId: `thr_${id}`, agentId: 'scout', startedAt }) as AgentRun;
  const iso = (text: string): string => new Date(text).toISOString();
  const entries = calendarEntries(
    {
      routines: [{ agentId: 'tally', name: 'Tally', enabled: true, schedule: '0 8 * * *' } as RoutineStatus],
      tasks: [
        task('once', { at: iso('2025-03-05T08:00'), schedule: '0 9 * * *', agent: 'scout' }),
        task('resting', { schedule: '0 9 * * *', enabled: false }),
        task('over', { schedule: '0 9 * * *', status: 'done' }),
        task('missed', { at: iso('2025-03-04T08:00') }),
      ],
      runs: [run('a', iso('2025-03-04T08:00')), run('b', iso('2025-03-03T09:00')), run('c', iso('2025-02-03T09:00'))],
      threadTitles: new Map([['thr_a', 'Morning figures']]),
      agentName: (id) => id.toUpperCase(),
    },
    periodOf('week', at('2025-03-05T00:00')),
    at('2025-03-04T12:00'),
  );
  expect(entries.slice(0, 4).map(({ kind, label, agent }) => [kind, label, agent])).toEqual([
    ['run', 'Untitled chat', 'SCOUT'],
    ['run', 'Morning figures', 'SCOUT'],
    ['routine', 'TALLY', 'TALLY'],
    ['task', 'once', 'SCOUT'],
  ]);
  expect(entries.slice(4).map(({ kind }) => kind)).toEqual(Array(4).fill('routine'));
});

test('what runs in the same half hour stands side by side, as far as there is room', () => {
  const entry = (time: string) =>
    ({ time: at(`2025-03-04T${time}`), kind: 'run', id: time, label: '', agent: '' }) as const;
  const slots = halfHours(['09:00', '09:20', '09:29', '09:49'].map(entry), 1);
  expect(slots.map(({ slot, shown, extra }) => [slot, shown[0]?.id, extra])).toEqual([
    [18, '09:00', 2],
    [19, '09:49', 0],
  ]);
});
