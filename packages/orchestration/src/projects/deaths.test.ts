// The process dies while a project begins and does its first work, and is started anew on what it left.
import type { ProjectCreateInput, ProjectSummary } from '@corvelane/protocol';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { dyingDisk } from '../test/dying-disk.ts';
import { MINUTE, Office } from '../test/office.ts';

let office: Office;
beforeAll(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  dyingDisk.install();
  office = await Office.open();
  const call = (name: string, input: object) => ({ calls: [{ name, input }] });
  const evidence = { text: 'It is dug.', paths: [] };
  // Left undisturbed, this script carries a project to its end: one item, one thread, and a review
  // that ticks the item.
  office.place.models.reply(
    { to: '^This project was just created', ...call('define_done', { add: ['A hole'] }) },
    { to: '^Added', ...call('create_task', { agent: 'agt_scout', title: 'Dig', prompt: 'Dig' }) },
    { to: '^Review', ...call('mark_done', { item: 'A hole', status: 'done', evidence }) },
  );
});
afterAll(async () => {
  dyingDisk.uninstall();
  vi.restoreAllMocks();
  await office.close();
});

const wish = { goal: 'Dig', context: [], coordinator: 'agt_boss', monthlyCapUsd: 25, stuckThreads: 3, by: 'Ada' };

test('a project that begins is whole or not there, and either ends or waits for the person', async () => {
  const found: string[] = [];
  // `writes` is how many writes the disk still takes before it dies: 0, 1, 2 and so on up to 8,
  // then 12, 16, 20. The first round that the disk outlives is the last.
  for (let writes = 0, died = true; died; writes += writes < 8 ? 1 : 4) {
    dyingDisk.left = writes;
    const input: ProjectCreateInput = { ...wish, name: `P${writes}` };
    await office.shift.projects.create(input, []).catch(() => undefined);
    await office.idle();
    // Creation got through with writes to spare, so the work that follows gets a minute in which
    // to use them up.
    if (dyingDisk.left > 0) await office.pass(MINUTE);
    // Read before `left` is reset below, as afterwards nothing would tell that the disk had died.
    died = dyingDisk.left <= 0;
    await office.idle();
    if (died) office.stop();
    if (died) office.clock.forget();
    // The disk has to take writes again before the office begins anew, since picking up the work
    // needs them.
    dyingDisk.left = Infinity;
    if (died) await office.begin();
    await office.pass(MINUTE);
    const problem = await problemOf(input.name);
    // Problems are gathered instead of thrown, so one run names each count of writes that leaves a
    // project broken.
    if (problem) found.push(`before write ${writes}: ${problem}`);
    await clear();
  }
  expect(found).toEqual([]);
});

/** Every death finds the same empty office. */
async function clear(): Promise<void> {
  const { store, engine } = office.place;
  await engine.folderDelete('Projects', engine.userActor);
  for (const { path } of await office.shift.scheduler.tasks()) await engine.pageDelete(path, engine.userActor);
  for (const { id } of await store.listThreads()) await store.deleteThread(id);
  await office.idle();
}

async function problemOf(name: string): Promise<string | null> {
  const row = (await office.shift.projects.list()).find((one) => one.name === name) as ProjectSummary | undefined;
  // No project at all is a good outcome, too: the death came before its page was written.
  if (!row) return null;
  const messages = await office.place.store.readMessages(row.threadId);
  const reports = messages.filter(({ metadata }) => metadata?.reportOf);
  // The script hands out one thread, so a second report tells of the same end again.
  if (reports.length > 1) return 'told twice of one end';
  return row.state === 'done' || row.state === 'waiting' ? null : `stays ${row.state}`;
}
