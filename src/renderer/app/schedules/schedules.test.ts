import { expect, test } from 'vitest';
import { sameTrigger, triggerSentence, triggersSentence } from './event-triggers.ts';
import { type Scheduled, scheduleSentence } from './schedule-sentence.ts';
import { cronFiresBetween, scheduledSlotOf } from './schedule-times.ts';
import { whenLabel } from './when-label.ts';

const tuesday = new Date(2026, 2, 3, 12).getTime();
const at = (...[day, hour, minute = 0, second = 0, month = 2]: number[]): Date =>
  new Date(2026, month!, day, hour, minute, second);

test.each([
  [at(3, 9, 5), 'today 09:05'],
  [at(4, 17, 30), 'tomorrow 17:30'],
  [at(6, 8), 'Fri 08:00'],
  [at(9, 8), 'Mon 08:00'],
  [at(10, 8), 'Mar 10 08:00'],
  [at(2, 23, 59), 'Mar 2 23:59'],
  [new Date(2027, 0, 1, 8), 'Jan 1 2027 08:00'],
  ['someday', ''],
])('%s is %j', (time, label) => expect(whenLabel(time, tuesday)).toBe(label));

const finished = { event: 'task.finished' } as const;
const failed = { event: 'run.failed' } as const;

test.each<[Scheduled | undefined, string]>([
  [undefined, 'No schedule'],
  [{ on: [] }, 'No schedule'],
  [{ schedule: '0 9 * * 1-5' }, 'Every weekday at 09:00'],
  [{ schedule: 'whenever', on: [finished] }, 'whenever, when a task finishes'],
  [{ on: [finished, failed] }, 'When a task finishes, when a run fails'],
  [{ at: new Date(2020, 4, 6, 7).toISOString(), on: [failed] }, 'Once, May 6 2020 07:00'],
])('%j reads %j', (subject, sentence) => expect(scheduleSentence(subject)).toBe(sentence));

test('a trigger names the folder and the tag of page events only', () => {
  const where = { in: 'Notes/Ideas', tag: 'urgent' };
  expect([
    triggerSentence({ event: 'page.changed', ...where }),
    triggerSentence({ event: 'page.moved', in: 'Archive', tag: '' }),
    triggersSentence([{ event: 'run.failed', ...where }]),
    triggersSentence([]),
    sameTrigger({ event: 'page.changed', in: '' }, { event: 'page.changed' }),
  ]).toEqual([
    'When a page or file is changed in Notes/Ideas tagged urgent',
    'When a page or file is moved into Archive',
    'When a run fails',
    null,
    false,
  ]);
});

test('the times of a schedule include the first moment and not the last', () => {
  const fires = (cron: string, from: Date, to: Date): string[] =>
    cronFiresBetween(cron, from.getTime(), to.getTime()).map((time) => new Date(time).toTimeString().slice(0, 5));
  expect(fires('0 9 * * *', at(3, 0), at(4, 0))).toEqual(['09:00']);
  expect(fires('0 9 * * *', at(3, 9), at(3, 9))).toEqual([]);
  expect(fires('0 9 * * *', at(3, 9), at(3, 9, 1))).toEqual(['09:00']);
  expect(fires('not a cron', at(3, 0), at(4, 0))).toEqual([]);
  expect(fires('*/5 * * * *', at(1, 0), at(31, 0))).toHaveLength(500);
});

test.each<[string, Date | null, Parameters<typeof scheduledSlotOf>[1], Date | null]>([
  ['59 seconds late', at(3, 9, 0, 59), { schedule: '0 9 * * *' }, at(3, 9)],
  ['61 seconds late', at(3, 9, 1, 1), { schedule: '0 9 * * *' }, null],
  ['30 seconds early', at(3, 8, 59, 30), { schedule: '0 9 * * *' }, at(3, 9)],
  ['between two times', at(3, 9, 0, 30), { schedule: '* * * * *' }, at(3, 9)],
  ['on another day', at(2, 23, 59, 50), { schedule: '0 0 * * *' }, null],
  ['a single run', at(3, 9, 0, 2), { at: at(3, 9).toISOString() }, at(3, 9)],
  ['no schedule', at(3, 9), {}, null],
  ['not started', null, { schedule: '0 9 * * *' }, null],
])('the time that a run was due: %s', (_, started, subject, slot) => {
  expect(scheduledSlotOf(started?.toISOString(), subject, tuesday)).toBe(slot?.toISOString() ?? null);
});
