/*
 * Drives an `EventMatcher` by hand with a settable clock, so that the 30 seconds of quiet pass
 * without real waiting. Listeners record each batch they are handed in `fired`, and the tests
 * compare those batches with the events offered. The cases cover gathering and timing, listeners
 * at work, an agent's own doings, chains of causes, and the filters by folder and tag.
 */
import type { Actor, EventKind, EventSubscription, FiredEvent } from '@corvelane/protocol';
import { beforeEach, expect, test } from 'vitest';
import { Causes } from './causes.ts';
import { EventMatcher, SETTLE_MS, subscriptionMatches } from './event-matcher.ts';
import { SetClock } from './test/set-clock.ts';

let clock: SetClock;
let causes: Causes;
let matcher: EventMatcher;
let fired: string[][];
// Matcher and causes share one clock, and all are built anew so that no held event or timer
// reaches the next test.
beforeEach(() => {
  clock = new SetClock();
  causes = new Causes(clock);
  matcher = new EventMatcher(clock, causes);
  fired = [];
});

const scout: Actor = { kind: 'agent', id: 'agt_scout' };
const happened = (event: EventKind, more: Partial<FiredEvent> = {}): FiredEvent => ({ event, at: clock.iso, ...more });
const told = ({ event, path }: FiredEvent): string => (path ? `${event} ${path}` : event);
const offer = (event: FiredEvent): void => matcher.offer(event, () => ['tree']);
/**
 * The callback records its batch at once and never calls `runStarted`; a test that needs a
 * listener at work calls it itself.
 */
const listen = (on: EventKind[], owner = {}, key = 'task:tsk_1'): void =>
  matcher.register(
    key,
    on.map((event) => ({ event })),
    owner,
    async (events) => void fired.push(events.map(told)),
  );

test('changes of pages come together once they are left alone, everything else at once', async () => {
  listen(['page.changed', 'page.created', 'task.finished']);
  // Each change arrives one millisecond before the wait would end and starts it again, so nothing
  // is delivered in the loop.
  for (const path of ['a.md', 'a.md', 'b.md']) {
    offer(happened('page.changed', { path }));
    await clock.pass(SETTLE_MS - 1);
  }
  offer(happened('page.created', { path: 'a.md' }));
  offer(happened('task.finished'));
  // Registering again, as after any edit of a task, loses nothing of it.
  listen(['page.changed']);
  // The finished task went out alone, without taking the held page events along or stopping their
  // timer.
  expect(fired).toEqual([['task.finished']]);
  await clock.pass(SETTLE_MS);
  // `a.md` changed twice but appears once, since kind and path form the key; its creation is
  // another kind and stays separate. It is delivered although the second registration no longer
  // names that kind, because subscriptions are checked when an event is offered.
  expect(fired[1]).toEqual(['page.changed a.md', 'page.changed b.md', 'page.created a.md']);
});

test('a listener at work hears the rest when it is done', async () => {
  listen(['task.finished', 'page.changed']);
  matcher.runStarted('task:tsk_1');
  offer(happened('task.finished'));
  offer(happened('page.changed', { path: 'a.md' }));
  await clock.pass(SETTLE_MS * 3);
  expect([fired, matcher.isLive('task:tsk_1')]).toEqual([[], true]);
  matcher.runEnded('task:tsk_1');
  // Lets the promise of the callback settle, which is what clears `live` when no run has begun.
  await clock.pass(0);
  // The batch came to nothing, so the listener is free again.
  expect([fired, matcher.isLive('task:tsk_1')]).toEqual([[['page.changed a.md', 'task.finished']], false]);
  // Even a finished task, otherwise handed over at once, waits the full `SETTLE_MS` when it is
  // requeued.
  matcher.requeue('task:tsk_1', [happened('task.finished')]);
  await clock.pass(SETTLE_MS - 1);
  expect(fired).toHaveLength(1);
  await clock.pass(1);
  expect(fired).toHaveLength(2);
});

test.each([
  ['page.changed', {}, false],
  ['run.failed', {}, true],
  ['run.failed', { fromEventRun: true }, false],
] as const)('an agent hears its own %s %o: %s', (event, more, heard) => {
  listen(['page.changed', 'run.failed'], { agentId: 'agt_scout' });
  offer(happened(event, { path: 'a.md', actor: scout, ...more }));
  // Flushes whatever is held, so a page event that was wrongly kept would show up without waiting
  // for the timer.
  matcher.runEnded('task:tsk_1');
  expect(fired).toHaveLength(Number(heard));
});

test('nobody is woken by what came of their own waking, however long the way', () => {
  listen(['task.finished'], {}, 'task:one');
  listen(['task.finished'], {}, 'task:two');
  const first = happened('task.finished');
  offer(first);
  // The first event wakes both listeners, making two batches. This one comes from the waking of
  // `task:one`, so only `task:two` hears it, the third batch. The last has both in its chain and
  // wakes neither.
  const second = causes.noteEvent(happened('task.finished'), causes.waking('task:one', [first]));
  offer(second);
  offer(causes.noteEvent(happened('task.finished'), causes.waking('task:two', [second])));
  expect(fired).toHaveLength(3);
});

// Tags carried by the event win over the lookup, which would answer `tree`: with `gone` on the
// event there is no match. A page event without a path matches nothing, even when the subscription
// has no filter.
test.each<[Omit<EventSubscription, 'event'>, Partial<FiredEvent>, boolean]>([
  [{ in: 'Notes' }, { path: 'Notes/a.md' }, true],
  [{ in: 'Notes/' }, { path: 'Notes' }, true],
  [{ in: 'Notes' }, { path: 'Notebook/a.md' }, false],
  [{ tag: 'tree' }, { path: 'a.md' }, true],
  [{ tag: 'tree' }, { path: 'a.md', tags: ['gone'] }, false],
  [{}, {}, false],
])('%o matches a page event %o: %s', (subscription, event, matches) => {
  const on = { event: 'page.deleted', ...subscription } as const;
  expect(subscriptionMatches(on, happened('page.deleted', event), () => ['tree'])).toBe(matches);
});
