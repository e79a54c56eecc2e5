/*
 * Checks work that was switched off here when its time came and is then taken over. Each row pairs
 * a schedule or a moment with a start elsewhere, or none, and gives the status expected in the
 * end. Neither may lead to an occurrence here.
 */
import { afterEach, expect, test } from 'vitest';
import { ownSwitches } from '../switches/held-switches.ts';
import { MINUTE, Office } from '../test/office.ts';

let office: Office;
afterEach(() => office.close());

const due = '2026-03-02T08:15:00.000Z';
const byTheOther = '2026-03-02T08:15:00.200Z';

test.each([
  ['a schedule', { schedule: '*/15 * * * *' }, undefined, { missedAt: due, lastFiredAt: null }],
  ['a schedule', { schedule: '*/15 * * * *' }, byTheOther, { missedAt: null, lastFiredAt: byTheOther }],
  ['a moment', { at: due }, undefined, { missedAt: due, lastFiredAt: null }],
  ['a moment', { at: due }, byTheOther, { missedAt: null, lastFiredAt: byTheOther }],
])(
  'work taken over just after its time by %s is not begun again, and missed only if nobody kept it',
  async (_by, when, startedElsewhere, expected) => {
    office = await Office.open({
      at: '2026-03-02T08:14:00Z',
      sharing: (file) => ({ switches: ownSwitches(file), startedElsewhere: async () => startedElsewhere }),
    });
    const id = await office.task('Often', when);
    const { scheduler, switchedOn } = office.shift;
    await switchedOn.setTask(id, false);
    // From 08:14:00 this leads to 08:15:00.5, past both the due time and the other's start at
    // .200.
    await office.pass(MINUTE + 500);
    await scheduler.tookOver({ kind: 'task', id });
    await switchedOn.setTask(id, true);
    await office.pass(30_000);
    // Nothing is decided at 08:15:30.5. Two minutes later it is, still well before the schedule's
    // next time at 08:30.
    expect(await office.status(id)).toMatchObject({ missedAt: null, lastFiredAt: null });
    await office.pass(2 * MINUTE);
    expect(await office.status(id)).toMatchObject(expected);
    expect(await office.occurrences(id)).toEqual([]);
  },
);
