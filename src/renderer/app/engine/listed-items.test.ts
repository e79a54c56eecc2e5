/*
 * Checks which answer a list and its open item show when reads overlap, what stays after a read
 * that failed, and how many reads a run of events costs. Where order matters, the reads hang on
 * promises that the test settles by hand; elsewhere they answer at once. Fake timers let the wait
 * between an event and its read pass without real time.
 */
import type { EngineEvent } from '@corvelane/protocol';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { listedItems, touches } from './listed-items.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Every call of ask adds one unsettled promise to answers, in the order of the calls: answers[1]
 * belongs to the second read.
 */
function asked<Answer>() {
  const answers: PromiseWithResolvers<Answer>[] = [];
  const ask = vi.fn(() => {
    const answer = Promise.withResolvers<Answer>();
    answers.push(answer);
    return answer.promise;
  });
  return { answers, ask };
}

test('only the newest read counts', async () => {
  const list = asked<string[]>();
  const detail = asked<string>();
  const items = listedItems({ list: list.ask, detail: detail.ask, concerns: () => true });
  const reads = [items.refreshList(), items.refreshList()];
  // The later read answers first. The failure of the earlier one comes after it and may change
  // neither the rows nor listFailed.
  list.answers[1]!.resolve(['new']);
  list.answers[0]!.reject(new Error('old'));
  await Promise.all(reads);
  expect([items.rows(), items.listFailed()]).toEqual([['new'], false]);

  const opening = items.open('a');
  // This id is open already, so no second read starts. Closing with null then takes a new turn,
  // which makes the answer still under way too old to be shown.
  await items.open('a');
  await items.open(null);
  detail.answers[0]!.resolve('late');
  await opening;
  expect([items.detailOf('a'), detail.ask.mock.calls.length]).toEqual([null, 1]);
});

test('what was read stays when it cannot be read again', async () => {
  const detail = vi.fn(async (id: string) => id);
  const items = listedItems({ list: async () => [], detail, concerns: () => true });
  await items.open('a');
  detail.mockRejectedValueOnce(new Error('away'));
  await items.refresh();
  expect([items.detailOf('a'), items.failedFor('a')]).toEqual(['a', true]);
  await items.refresh();
  expect(items.failedFor('a')).toBe(false);
});

test('a burst of events costs one read', async () => {
  const list = vi.fn(async () => ['row']);
  const detail = vi.fn(async (id: string) => id);
  const items = listedItems({ list, detail, concerns: (event) => touches(event, (path) => path.startsWith('Mine/')) });
  await items.open('a');
  const changed = (path: string): EngineEvent => ({ type: 'page.changed', path, origin: 'local' });
  items.onEvent(changed('Other/x.md'));
  await vi.advanceTimersByTimeAsync(200);
  expect(list).not.toHaveBeenCalled();
  for (let count = 0; count < 5; count++) items.onEvent(changed('Mine/x.md'));
  await vi.advanceTimersByTimeAsync(100);
  // The detail was read twice: once by open, once by the refresh that all five events share.
  expect([list.mock.calls.length, detail.mock.calls.length]).toEqual([1, 2]);
  // Without paths the event cannot tell what changed, so touches counts it as meant.
  items.onEvent({ type: 'tree.changed' });
  await vi.advanceTimersByTimeAsync(100);
  expect(list).toHaveBeenCalledTimes(2);
});

test('changes that come faster than they can be read hold up no answer', async () => {
  const detail = asked<string>();
  const items = listedItems({ list: async () => [], detail: detail.ask, concerns: () => true });
  void items.open('a');
  for (let count = 0; count < 5; count++) {
    items.onEvent({ type: 'tree.changed' });
    await vi.advanceTimersByTimeAsync(100);
  }
  // The first read is that of open, the second that of the first refresh. The later events wait
  // for this one instead of overtaking it; its answer is therefore shown, and the third read
  // starts after it.
  expect(detail.ask).toHaveBeenCalledTimes(2);
  detail.answers[1]!.resolve('read');
  await vi.advanceTimersByTimeAsync(0);
  expect([items.detailOf('a'), detail.ask.mock.calls.length]).toEqual(['read', 3]);
});
