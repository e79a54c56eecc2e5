/*
 * Runs the file-backed stores of job times, switches, follow-ups and occurrences against a real
 * directory, and checks both what they answer and what they leave on disk. Each test starts with a
 * path whose last folder does not exist yet, so the first write has to make it. The helpers read
 * and write the JSON files past the stores, which is how damaged and newer files get there. Within
 * a test the calls build on one another, so their order matters.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { FollowUp, Occurrence } from '@corvelane/protocol';
import { beforeEach, expect, test, vi } from 'vitest';
import { FileFollowUps } from './follow-ups.ts';
import { FileJobsState } from './job-times.ts';
import { FileOccurrenceStore } from './occurrences/store.ts';
import { FileSwitchedOn } from './switches/switched-on.ts';

let desk: string;
beforeEach(() => {
  desk = join(mkdtempSync(join(tmpdir(), 'stores-')), 'desk');
});
const file = (name: string): string => join(desk, name);
const stored = (name: string): unknown => JSON.parse(readFileSync(file(name), 'utf8'));
const put = (name: string, content: object): void => {
  mkdirSync(desk, { recursive: true });
  writeFileSync(file(name), JSON.stringify(content));
};
/** From here on nothing can be stored. */
const fillDisk = (): void => {
  // A plain file takes the place of the folder, so every later write to a path below it fails.
  rmSync(desk, { recursive: true, force: true });
  writeFileSync(desk, 'in the way');
};

const [nine, ten, eleven] = ['2026-03-02T09:00:00Z', '2026-03-02T10:00:00Z', '2026-03-02T11:00:00Z'];

test('the times of a job: what moves its count, and what clears a missed time', async () => {
  const jobs = await FileJobsState.open(desk);
  const of = (key: string) => [jobs.cronAnchor(key), jobs.lastFiredAt(key), jobs.missedAt(key)];
  await jobs.armCron('a', nine);
  await jobs.markMissed('a', nine, ten);
  await jobs.armCron('a', eleven);
  // Arming again moves the anchor from which the schedule counts to eleven, but the missed time
  // nine stays until the job fires or is counted anew.
  expect(of('a')).toEqual([eleven, null, nine]);
  // Without movesCron the firing is recorded and the missed time cleared, while the anchor stays
  // at eleven.
  await jobs.stampFire('a', ten, { movesCron: false });
  expect(of('a')).toEqual([eleven, ten, null]);
  await jobs.markMissed('a', nine, nine);
  await jobs.countFrom('a', eleven);
  expect(of('a')).toEqual([eleven, ten, null]);
  await jobs.stampFire('b', nine, { movesCron: true });
  await jobs.move('b', 'c');
  await jobs.forget('a', 'gone');
  // Job b fired with movesCron, so nine became its anchor too, and both times went along to c.
  // Forgetting a key that was never there does no harm.
  expect(stored('jobs-state.json')).toEqual({ formatVersion: 3, jobs: { c: { cronAnchor: nine, lastFiredAt: nine } } });
});

test('switches: the latest stands last, a reason goes with the next switch, a mark until the server knows', async () => {
  const switches = await FileSwitchedOn.open(desk);
  const seen: boolean[] = [];
  // The listener hears of every change, not just those of tsk_1: the second true in the list comes
  // from switching tsk_2.
  switches.onChange(() => seen.push(switches.taskOn('tsk_1')));
  await switches.setTask('tsk_1', true);
  await switches.setTask('tsk_2', true);
  await switches.setTask('tsk_1', false, 'past its end date');
  expect([seen, switches.offReason('tsk_1')]).toEqual([[true, true, false], 'past its end date']);
  await switches.setTask('tsk_1', true);
  await switches.switchOffUntold('routine', 'agt_1', nine);
  await switches.switchOnUntold('routine', 'agt_2', null);
  await switches.told('agt_1');
  await switches.told('agt_1');
  // Four calls of setTask, two untold switches and the first told make seven. The second told
  // finds no mark left and notifies nobody.
  expect(seen).toHaveLength(7);
  // Switched off and on again, tsk_1 now stands behind tsk_2 and its reason is gone. Only agt_2
  // still has its mark, as agt_1 was told.
  expect(stored('switched-on.json')).toEqual({
    formatVersion: 2,
    routines: ['agt_2'],
    tasks: ['tsk_2', 'tsk_1'],
    offReasons: {},
    untold: { agt_2: { switched: 'on', over: null } },
  });
});

test('follow-ups come in the order of their times, and go with their conversation', async () => {
  const followUps = await FileFollowUps.open(desk);
  const set = (id: string, dueAt: string, threadId = 't'): Promise<void> =>
    followUps.set({ id, dueAt, threadId, note: '', createdAt: nine } as FollowUp);
  await set('late', ten);
  await set('early', nine);
  await set('other', eleven, 'u');
  // Set late before early, yet sorted by time. A follow-up due at exactly the given moment counts
  // as due.
  expect(followUps.due(new Date(ten)).map(({ id }) => id)).toEqual(['early', 'late']);
  expect([await followUps.cancel({ threadId: 't' }), await followUps.cancel({ threadId: 't' })]).toEqual([2, 0]);
  // Opened afresh from the file, where only the follow-up of conversation u is left.
  expect((await FileFollowUps.open(desk)).due(new Date(eleven))).toHaveLength(1);
  fillDisk();
  await expect(set('lost', nine)).rejects.toThrow();
  // A follow-up that could not be stored is not kept in memory either: it was for nine and would
  // otherwise be due here.
  expect(followUps.due(new Date(ten))).toEqual([]);
});

test.each([
  ['jobs-state.json', (at: string) => FileJobsState.open(at), 3],
  ['switched-on.json', (at: string) => FileSwitchedOn.open(at), 2],
  ['follow-ups.json', (at: string) => FileFollowUps.open(at), 1],
])('%s that cannot be used is set aside, and one of a newer version left alone', async (name, open, formatVersion) => {
  // The version is the current one but the shape is wrong, so opening succeeds and the file is
  // moved to a name ending in .bad.
  put(name, { formatVersion, surprise: true });
  await open(desk);
  expect([existsSync(file(name)), existsSync(file(`${name}.bad`))]).toEqual([false, true]);
  put(name, { formatVersion: formatVersion + 1 });
  await expect(open(desk)).rejects.toMatchObject({ code: 'written-by-newer-app' });
  expect(stored(name)).toEqual({ formatVersion: formatVersion + 1 });
});

test('times and switches that cannot be stored hold all the same', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const [jobs, switches] = [await FileJobsState.open(desk), await FileSwitchedOn.open(desk)];
  // Both stores are opened before this, so only their writes fail. They log the failure and go on
  // with the values in memory, where follow-ups reject.
  fillDisk();
  await jobs.armCron('a', nine);
  await switches.setTask('tsk_1', true);
  expect([jobs.cronAnchor('a'), switches.taskOn('tsk_1')]).toEqual([nine, true]);
  expect(error.mock.calls.map(([sentence]) => sentence as string)).toEqual([
    'this machine could not store when your scheduled work last ran',
    'this machine could not store which scheduled work runs here',
  ]);
  error.mockRestore();
});

test('occurrences: damaged ones hide only themselves, changes apply one after the other', async () => {
  const made = (id: string, startedAt: string, more: Partial<Occurrence> = {}): Occurrence => ({
    id,
    taskId: 'tsk_1',
    trigger: 'cron',
    status: 'done',
    startedAt,
    steps: [],
    ...more,
  });
  const before = new FileOccurrenceStore(desk);
  await before.write(made('occ_1', nine, { mood: 'good' }));
  await before.write(made('occ_2', ten, { status: 'waiting' }));
  await before.write(made('occ_3', eleven, { taskId: 'tsk_2' }));
  // Valid JSON, but with nothing besides an id it is no occurrence; the list below leaves it out
  // and still gives the others.
  put('occurrences/occ_4.json', { id: 'occ_4' });
  const store = new FileOccurrenceStore(desk);
  expect((await store.list()).map(({ id }) => id)).toEqual(['occ_3', 'occ_2', 'occ_1']);
  // The limit counts after the filter: occ_3 is newer but belongs to tsk_2, so occ_2 is the one
  // that comes.
  expect((await store.list({ taskId: 'tsk_1', limit: 1 })).map(({ id }) => id)).toEqual(['occ_2']);
  expect((await store.live()).map(({ id }) => id)).toEqual(['occ_2']);
  expect(await store.read('occ_1')).toMatchObject({ mood: 'good' });
  const add = (note: string) =>
    store.update('occ_2', (occurrence) => ({ ...occurrence, note: `${occurrence.note ?? ''}${note}` }));
  // Both updates start at once. If they read the same state, one note would overwrite the other
  // and "ab" could not come out.
  await Promise.all([add('a'), add('b')]);
  const refuse = (): never => {
    throw new Error('no');
  };
  // A change that throws reaches the caller and leaves the file as it was, still with the note
  // "ab".
  await expect(store.update('occ_2', refuse)).rejects.toThrow('no');
  expect(stored('occurrences/occ_2.json')).toMatchObject({ note: 'ab' });
  expect(await store.update('occ_9', (occurrence) => occurrence)).toBeNull();
  await store.remove('occ_2');
  expect([await store.live(), existsSync(file('occurrences/occ_2.json'))]).toEqual([[], false]);
  // The id becomes part of a file name, so one that would lead out of the folder is refused before
  // anything is read.
  for (const id of ['../x', '']) await expect(store.read(id)).rejects.toThrow(`bad occurrence id: ${id}`);
});
