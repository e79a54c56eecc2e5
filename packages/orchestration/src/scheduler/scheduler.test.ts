import { afterEach, beforeEach, expect, test } from 'vitest';
import { MINUTE, Office } from '../test/office.ts';

let office: Office;
beforeEach(async () => {
  office = await Office.open();
});
afterEach(() => office.close());

test('a task page runs at its minute, and its page says that it is done', async () => {
  const id = await office.task('Water the trees', { at: '2026-03-02T08:05:00Z' });
  expect(await office.status(id)).toMatchObject({ nextDueAt: '2026-03-02T08:05:00.000Z', lastFiredAt: null });
  await office.pass(4 * MINUTE);
  expect(await office.occurrences()).toEqual([]);
  await office.pass(2 * MINUTE);
  expect(await office.occurrences()).toMatchObject([{ taskId: id, trigger: 'at', status: 'done' }]);
  expect(office.place.models.asked.map(({ lastText }) => lastText)).toEqual([
    expect.stringContaining('Do Water the trees.'),
  ]);
  expect(await office.status(id)).toMatchObject({ status: 'done', nextDueAt: null });
});
