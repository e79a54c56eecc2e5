/*
 * Counts the file system calls that an office makes during five minutes of its clock, once with 20
 * and once with 2000 finished pieces of work on disk, and expects hardly any difference. The
 * records are written straight to disk as JSON while the office is stopped, so that it meets them
 * when it begins.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { createRequire, syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { MINUTE, Office } from '../test/office.ts';

const require = createRequire(import.meta.url);
/**
 * Names that a module lacks are skipped, such as the Sync ones in node:fs/promises.
 */
const LOOKS = ['statSync', 'readFileSync', 'openSync', 'readdirSync', 'open', 'readFile', 'readdir', 'stat', 'lstat'];

/** How often the disk is looked at while something goes on. */
async function looksDuring(work: () => Promise<void>): Promise<number> {
  let looks = 0;
  const changed: (() => void)[] = [];
  for (const name of ['node:fs', 'node:fs/promises']) {
    const files = require(name) as Record<string, unknown>;
    for (const look of LOOKS.filter((one) => one in files)) {
      const original = files[look] as (...args: unknown[]) => unknown;
      files[look] = (...args: unknown[]): unknown => {
        looks += 1;
        return original(...args);
      };
      changed.push(() => void (files[look] = original));
    }
  }
  // Carries the replaced functions over to named ES imports; without it, code that imports
  // `readFile` by name would keep the original and go uncounted.
  syncBuiltinESMExports();
  // The originals return even when the work fails, and need the second sync to reach the named
  // imports again.
  await work().finally(() => {
    for (const restore of changed) restore();
    syncBuiltinESMExports();
  });
  return looks;
}

/** What tasks leave behind that ran long ago, each handed on by one agent to another. */
function leaveBehind(office: Office, count: number): void {
  const at = '2026-01-05T08:00:00.000Z';
  const put = (path: string, content: object): void => {
    const file = join(office.place.root, '.corvelane', path);
    mkdirSync(join(file, '..'), { recursive: true });
    writeFileSync(file, JSON.stringify(content));
  };
  put('threads/parent/meta.json', { metaVersion: 5, id: 'parent', agentId: 'agt_boss', createdAt: at, updatedAt: at });
  for (let n = 0; n < count; n++) {
    const id = `old${n}`;
    // At most 40 tasks share the records: old0 and old40 both belong to tsk_old0.
    const task = { taskId: `tsk_old${n % 40}`, occurrenceId: `occ_${id}` };
    const steps = [{ state: 'done', runIds: [id] }];
    const times = { startedAt: at, endedAt: at };
    const lineage = { parentThreadId: 'parent', parentRunId: 'gone', reportHome: 'failures' };
    put(`occurrences/occ_${id}.json`, {
      id: `occ_${id}`,
      taskId: task.taskId,
      trigger: 'cron',
      status: 'done',
      steps,
      ...times,
      ...lineage,
    });
    put(`threads/${id}/meta.json`, {
      metaVersion: 5,
      id,
      agentId: 'agt_scout',
      createdAt: at,
      updatedAt: at,
      ...lineage,
    });
    put(`threads/${id}/runs/${id}.json`, {
      runVersion: 1,
      id,
      threadId: id,
      agentId: 'agt_scout',
      trigger: 'task',
      status: 'succeeded',
      ...times,
      ...task,
    });
  }
}

test('work that is long over costs a look at the clock nothing', async () => {
  const looks: number[] = [];
  for (const count of [20, 2000]) {
    const office = await Office.open();
    office.stop();
    leaveBehind(office, count);
    await office.begin();
    await office.task('Daily', { schedule: '0 9 * * *' });
    // Lets the reading that goes with the start pass before the count begins.
    await office.pass(2 * MINUTE);
    looks.push(await looksDuring(() => office.pass(5 * MINUTE)));
    await office.close();
  }
  // With 100 looks for 20 records, up to 110 are allowed for 2000.
  expect(looks[1]).toBeLessThanOrEqual(looks[0]! * 1.1);
});
