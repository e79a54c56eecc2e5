/*
 * Tests the history against a fresh database and a fake clock, so that pauses between edits take
 * no real time. Edits enter through `record` and become entries when a timer fires or `flush` is
 * called, while moves, deletes, proposals and canvas writes are stored at once. What the history
 * tells its listeners gathers in `events`, which starts empty for each test.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Actor } from '@corvelane/protocol';
import { openHistoryDb } from '../db/history-db.ts';
import { Checkpoints } from './checkpoints.ts';
import type { HistoryEvent } from './entries.ts';

const ada: Actor = { kind: 'user', id: 'ada' };
const scout: Actor = { kind: 'agent', id: 'agt_scout', displayName: 'Scout' };
let history: Checkpoints;
let events: HistoryEvent[];

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-03-01T10:00:00.000Z') });
  // Without options the groups keep their defaults: 3 seconds of quiet or 60 seconds in all.
  history = new Checkpoints(openHistoryDb(mkdtempSync(join(tmpdir(), 'history-'))).db);
  events = [];
  history.events.on((event) => events.push(event));
});
afterEach(() => vi.useRealTimers());

test('typing becomes one entry for each burst and each actor', () => {
  history.record('a.md', ada, 'one', 'one t');
  history.record('a.md', scout, 'one t', 'one two', 'run_1', { threadId: 'thr_1', via: 'Ada' });
  vi.advanceTimersByTime(2000);
  // Ada's quiet time starts again here, at 2 seconds, so her group closes at 5 with the first
  // `before` and the last `after`. Scout's closes at 3, which puts Ada's entry on top.
  history.record('a.md', ada, 'one t', 'one three');
  vi.advanceTimersByTime(3000);
  expect(history.list().map(({ actor, before, after }) => [actor.id, before, after])).toEqual([
    ['ada', 'one', 'one three'],
    ['agt_scout', 'one t', 'one two'],
  ]);
  expect(history.list({ threadIds: ['thr_1'] })).toMatchObject([{ runId: 'run_1', via: 'Ada', actor: scout }]);
  // An empty filter matches no entry; it does not mean that there is no filter.
  expect(history.list({ runIds: [] })).toEqual([]);
});

test('the latest changes are told without their whole texts', () => {
  history.note('a.md', ada, { intent: 'delete', before: 'one two', after: '' });
  history.propose('b.md', scout, '', 'three four', 'run_1', { edit: 'e' });
  const [proposed, deleted] = history.list();
  // `recent` leaves out `edit` as well, and cuts both texts to the 5 characters asked for.
  const { edit: _edit, ...cut } = proposed!;
  expect(history.recent(9, 5)).toEqual([
    { ...cut, after: 'three' },
    { ...deleted, before: 'one t' },
  ]);
  expect(history.recent(1, 5)).toHaveLength(1);
});

test('what was done to a page is told without its texts, newest first', async () => {
  history.note('a.md', ada, { intent: 'move', before: 'old.md', after: 'a.md' });
  for (let lines = 1; lines <= 60; lines++) {
    history.record('a.md', ada, 'text\n'.repeat(lines - 1), 'text\n'.repeat(lines));
    // Without this flush the sixty edits would merge into a single entry, as the clock stands
    // still.
    history.flush('a.md', ada);
  }
  history.record('a.md', ada, 'text\n'.repeat(60), 'text');
  history.flush('a.md', ada);
  history.propose('a.md', scout, 'text', 'new', 'run_1');
  history.record('b.excalidraw', ada, '{"one": 1}', '{"two": 2}');
  history.flush('b.excalidraw', ada);

  const gists = await history.gists('a.md');
  const applied = history.list({ pagePath: 'a.md', status: 'applied' });
  expect(gists.map(({ id }) => id)).toEqual(applied.map(({ id }) => id));
  // The text went from 60 line breaks to none, hence -60; a page's text that is not empty is told
  // by its first character only.
  expect(gists[0]).toEqual({ ...applied[0], before: 't', after: 't', linesGained: -60 });
  expect(gists[1]).toMatchObject({ before: 't', after: 't', linesGained: 1 });
  expect(gists.at(-2)).toMatchObject({ before: '', after: 't' });
  expect(gists.at(-1)).toMatchObject({ intent: 'move', before: 'old.md', after: 'a.md' });
  expect(await history.gists('b.excalidraw')).toMatchObject([{ before: '{"one": 1}', after: '{"two": 2}' }]);
});

test('a burst without a pause is cut after a minute; one that undoes itself leaves nothing', () => {
  let text = '';
  for (let second = 0; second < 70; second += 1) {
    // The old text is passed before `+=` changes the variable, so each call adds one character.
    history.record('a.md', ada, text, (text += 'x'));
    vi.advanceTimersByTime(1000);
  }
  vi.advanceTimersByTime(3000);
  // The group is cut at 60 seconds, when 60 characters were typed; the edit at that moment opens
  // the second group, which closes after 3 quiet seconds.
  expect(history.list().map((entry) => [entry.before.length, entry.after.length])).toEqual([
    [60, 70],
    [0, 60],
  ]);
  history.record('b.md', ada, 'x', 'y');
  history.record('b.md', ada, 'y', 'x');
  expect(history.flush('b.md', ada)).toBeNull();
});

test('a proposal is replaced whole, and its status only rises', () => {
  const { id } = history.propose('a.md', scout, 'old', 'new', 'run_1', { edit: 'e1' });
  history.markSent(id);
  expect(history.unsent()).toEqual([]);
  history.updatePending(id, { before: 'old', after: 'newer', endedAt: '2026-03-01T10:00:01.000Z', runId: 'run_2' });
  expect(history.get(id)).toMatchObject({ after: 'newer', runId: 'run_2', status: 'pending' });
  // The replacement named no `edit`, so the earlier one is gone rather than kept.
  expect(history.get(id)).not.toHaveProperty('edit');
  history.setStatus(id, 'rejected');
  history.setStatus(id, 'applied');
  expect(() => history.setStatus(id, 'withdrawn')).toThrow(`checkpoint ${id} is applied and does not become withdrawn`);
  expect(() => history.updatePending(id, { before: '', after: '', endedAt: '' })).toThrow('not pending');
  // `markSent` and the two refused calls emit nothing.
  expect(events.map((event) => event.kind)).toEqual(['created', 'updated', 'updated', 'updated']);
});

test('what waits on a page that goes is withdrawn, nothing proposed since', () => {
  const old = history.propose('a.md', scout, 'x', 'y').id;
  const noted = history.pendingOn('a.md');
  const since = history.propose('a.md', scout, '', 'z').id;
  // Only what `noted` lists is withdrawn; the proposal made after it was read stays pending.
  history.withdrawPending('a.md', 'all', noted);
  expect([history.get(old)?.status, history.get(since)?.status]).toEqual(['withdrawn', 'pending']);
  expect(history.pendingOn('a.md', 'writtenOnAPage')).toEqual([]);
});

test('a canvas write is unseen until its file is in place', () => {
  const body = {
    v: 2,
    kind: 'canvas.elementsDelta',
    delta: { added: {}, removed: {}, updated: {} },
    removedElements: [],
  } as never;
  expect(history.recordCanvasWrite('a.excalidraw', ada, body)).toBeNull();
  const kept = history.recordCanvasWrite('a.excalidraw', scout, body, 'run_1', {}, { el: 7, gone: null })!;
  const lost = history.recordCanvasWrite('a.excalidraw', scout, body)!;
  expect(history.list()).toEqual([]);
  expect(history.unfinalized().map((row) => row.witness)).toEqual([{ el: 7, gone: null }, null]);
  history.finalizeCanvasWrite(kept);
  history.discard(lost.id);
  expect(history.list().map((entry) => entry.id)).toEqual([kept.id]);
});

test("history follows a moved page up to its leaving, and another device's entries arrive once", () => {
  history.note('a.md', ada, { intent: 'delete', before: 'x', after: '' });
  const mark = history.latest();
  history.note('a.md', ada, { intent: 'delete', before: 'y', after: '' });
  // Only rows up to the mark move along, so the deletion of `y`, noted after it, stays with
  // `a.md`.
  history.renamePage('a.md', 'b.md', mark);
  expect(history.list({ pagePath: 'b.md' }).map((entry) => entry.before)).toEqual(['x']);
  const [entry] = history.list({ pagePath: 'b.md' });
  const theirs = { ...entry!, id: 'theirs', actor: scout, after: 'w' };
  // The second arrival of the same id is ignored and reported as not new.
  expect([history.import(theirs), history.import(theirs)]).toEqual([true, false]);
  expect(history.madeHere('theirs')).toBe(false);
});

test('forgetting keeps unfinished review work', () => {
  history.note('a.md', ada, { intent: 'delete', before: 'x', after: '' });
  const { id } = history.propose('a.md', scout, '', 'new');
  // `prune` compares strictly, so an entry that ended at this very moment would survive a limit of
  // 0 days.
  vi.advanceTimersByTime(5);
  expect(history.prune(0)).toBe(1);
  expect(history.list().map((entry) => entry.id)).toEqual([id]);
});
