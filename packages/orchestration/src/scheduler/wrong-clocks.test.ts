// What is due when the clock was wrong, and what the files of scheduled work keep.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { MINUTE, Office } from '../test/office.ts';

const DAY = 24 * 60 * MINUTE;

let office: Office;
beforeEach(async () => {
  office = await Office.open();
});
afterEach(() => office.close());

/** The quarters of an hour at which a task began, by the clock of the moment. */
const quarters = async (id: string): Promise<string[]> =>
  (await office.occurrences(id)).map(({ startedAt }) => startedAt.slice(0, 16));
/**
 * Rounds down to a quarter and adds one, so a clock at exactly 08:15 gives 08:30. The cut to 16
 * characters leaves the minute, the same form that quarters gives.
 */
const nextQuarter = (): string => {
  const quarter = 15 * MINUTE;
  return new Date((Math.floor(office.clock.now() / quarter) + 1) * quarter).toISOString().slice(0, 16);
};

test.each([
  ['ahead by ten minutes', 10 * MINUTE],
  ['ahead by two hours', 120 * MINUTE],
  ['ahead by three months', 90 * DAY],
  ['back by ten minutes', -10 * MINUTE],
  ['back by two hours', -120 * MINUTE],
  ['back by three months', -90 * DAY],
])('a clock that is set %s costs a schedule no later time', async (_how, jump) => {
  const id = await office.task('Often', { schedule: '*/15 * * * *' });
  await office.pass(21 * MINUTE);
  office.clock.jump(jump);
  await office.pass(MINUTE);
  // Times that come a second time are not kept twice, up to a day.
  if (jump < 0 && jump > -DAY) await office.pass(-jump);
  // Taken only after the jump, by the clock as it then stands. The 16 minutes that follow are
  // longer than a quarter, so this time is passed wherever in the quarter the clock is.
  const next = nextQuarter();
  await office.pass(16 * MINUTE);
  const began = await quarters(id);
  expect(began).toContain(next);
  // A set drops repeats, so equal sizes mean that no quarter was started twice, also where the
  // clock went through it twice.
  expect(new Set(began).size).toBe(began.length);
});

test('a clock that was wrong when the application started is forgiven once it is right', async () => {
  office.clock.jump(90 * DAY);
  office.stop();
  office.clock.forget();
  await office.begin();
  const id = await office.task('Often', { schedule: '*/15 * * * *' });
  await office.pass(MINUTE);
  // The schedule was set while the clock stood 90 days ahead. The single entry expected below
  // means that it neither waits for that far time nor makes up for others.
  office.clock.jump(-90 * DAY);
  await office.pass(MINUTE);
  const next = nextQuarter();
  await office.pass(16 * MINUTE);
  expect(await quarters(id)).toEqual([next]);
});

test('a task that has its name from one that is gone, or a new name of its own, has its own times', async () => {
  const { engine } = office.place;
  const first = await office.task('Call', { id: 'tsk_first', at: '2026-03-02T08:05:00Z' });
  await office.pass(6 * MINUTE);
  await engine.pageDelete('team:Tasks/Call.md', engine.userActor);
  // Same page path as the deleted task but another id, so times kept for the path must not pass to
  // it.
  const second = await office.task('Call', { id: 'tsk_second', at: '2026-03-02T08:10:00Z' });
  await office.pass(3 * MINUTE);
  await engine.pageRename('team:Tasks/Call.md', 'team:Tasks/Ring.md', engine.userActor);
  await office.pass(2 * MINUTE);
  expect((await office.occurrences()).map(({ taskId }) => taskId)).toEqual([second, first]);
  expect(await office.status(second)).toMatchObject({ name: 'Ring', lastFiredAt: expect.any(String), missedAt: null });

  // A missed or failed one-time task that gets another time runs at that.
  await office.task('Ring', { id: second, at: '2026-03-02T08:15:00Z' });
  await office.pass(6 * MINUTE);
  // One occurrence from 08:10 and one from 08:15: having fired once does not use the task up when
  // its page names a new time.
  expect(await office.occurrences(second)).toHaveLength(2);
});

test('however many tasks come and go, the files stay as long as they were', async () => {
  const { engine } = office.place;
  const lengths = (): number[] =>
    ['jobs-state.json', 'switched-on.json'].map(
      (name) => readFileSync(join(office.place.root, '.corvelane', name)).length,
    );
  const restart = async (): Promise<void> => {
    office.stop();
    await office.begin();
  };
  // Six minutes are longer than the five of the schedule, so each task comes due before its page
  // is deleted and has times to leave behind.
  const once = async (name: string): Promise<void> => {
    await office.task(name, { agent: undefined, schedule: '*/5 * * * *' });
    await office.pass(6 * MINUTE);
    await engine.pageDelete(`team:Tasks/${name}.md`, engine.userActor);
  };
  await once('First');
  await restart();
  const before = lengths();
  for (let n = 0; n < 20; n++) await once(`Task ${n}`);
  // The files must have grown here, or the last comparison would prove nothing. It is the restart
  // that drops what belongs to deleted pages.
  expect(lengths()).not.toEqual(before);
  await restart();
  expect(lengths()).toEqual(before);
});
