/*
 * Gives the engine heavy work, either very large files or thousands of small ones, and meanwhile
 * measures how long something small takes. Two of the tests talk to an engine without a shell,
 * where one window does the work and another keeps reading a page; the third types in the real
 * application. They share one loop, which repeats the small thing until the work is done and holds
 * the slowest time against a limit. The counts and sizes that are expected show that the work was
 * really done.
 */
import {
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Actor } from '@corvelane/protocol';
import { rpcClientOf } from '@corvelane/protocol/ipc/client';
import { engineContract } from '@corvelane/protocol/ipc/contract/engine';
import { expect, onTestFinished, test } from 'vitest';
import { newFolder, type TestWindow } from '../../src/workers/test/running-engine.ts';
import { openApp } from '../running-app.ts';
import { openEngine } from './engine-alone.ts';
import { portThrough } from './window-port.ts';

const ada: Actor = { kind: 'user', id: 'ada', displayName: 'Ada' };
const patient = { timeout: 60_000, interval: 200 };
/** Longer than this, and somebody who opens a page or types is held up. */
const SLOWEST_ANSWER_MS = 500;

test('a film and a page of 200 MB are dropped, found, moved and deleted, and nobody waits for them', async () => {
  const outside = outsideFolder();
  const [film, log] = [join(outside, 'Film.mov'), join(outside, 'Log.md')];
  writeFileSync(film, '');
  // The file must exist before it can be lengthened, hence the empty write above. The film is all
  // zeros and costs no time to write.
  truncateSync(film, 200_000_000);
  // 44 bytes a line, so 4,650,000 lines make 204,600,000 bytes.
  writeFileSync(log, 'A line of a log that somebody named a page.\n'.repeat(4_650_000));
  const { size } = statSync(log);
  const { ask, data, meanwhile } = await twoWindows();
  // These words stand in the log alone, not in Plan.md, so a hit shows that the large file itself
  // has been indexed.
  const found = async (): Promise<string[]> =>
    (await ask['search.query']({ query: 'somebody named' })).hits.map(({ path }) => path);

  await meanwhile('200 MB dropped', async () => {
    const dropped = await ask['files.import']({ paths: [film, log], into: '', actor: ada });
    expect(dropped).toEqual({ imported: ['Film.mov', 'Log.md'], failed: [] });
    await expect.poll(found, patient).toContain('Log.md');
  });
  await meanwhile('200 MB from another program', async () => {
    // The import has left its source in place, so the same file can come in a second time, now by
    // a rename that the engine was not asked for.
    renameSync(log, join(data, 'Dump.md'));
    await expect.poll(found, patient).toContain('Dump.md');
    // Plan.md, Log.md and Dump.md; the film is not counted.
    expect(await ask['search.reindex']({})).toEqual({ indexed: 3 });
  });
  await meanwhile('200 MB opened, moved, deleted and restored', async () => {
    // Too large to open, yet the steps below expect it to be renamed, deleted and restored like
    // any other page.
    await expect(ask['doc.open']({ path: 'Log.md' })).rejects.toThrow('too large to open as a page');
    await ask['page.rename']({ from: 'Log.md', to: 'Old.md', actor: ada });
    await ask['page.delete']({ path: 'Old.md', actor: ada });
    await ask['file.trash']({ path: 'Film.mov', actor: ada });
    // Makes sure that the page was really gone, or the check of the sizes at the end would say
    // nothing about restoring.
    expect(existsSync(join(data, 'Old.md'))).toBe(false);
    for (const { id } of (await ask['trash.list']({})).entries) await ask['trash.restore']({ id, actor: ada });
    await expect.poll(found, patient).toContain('Old.md');
  });
  expect(['Old.md', 'Film.mov'].map((name) => statSync(join(data, name)).size)).toEqual([size, 200_000_000]);
});

test('5,000 files that come or go at once are all known, and nobody waits for them', async () => {
  const boxes = fiveThousandFiles();
  const { ask, data, meanwhile } = await twoWindows();
  const known = async (): Promise<number> => (await ask['search.status']({})).total;

  await meanwhile('5,000 files dropped', async () => {
    const { imported, failed } = await ask['files.import']({ paths: [boxes], into: '', actor: ada });
    // The total is asked for once, without polling: the import has to answer only when its files
    // are known. 5001 is the 5000 leaves and Plan.md.
    expect([imported.length, failed, await known()]).toEqual([5000, [], 5001]);
  });
  await meanwhile('5,000 files from another program', async () => {
    renameSync(boxes, join(data, 'More'));
    // 5000 imported, 5000 moved in and Plan.md. The engine has to notice these by itself, so this
    // one is polled.
    await expect.poll(known, patient).toBe(10_001);
  });
  await meanwhile('5,000 files taken away', async () => {
    renameSync(join(data, 'More'), boxes);
    await expect.poll(known, patient).toBe(5001);
  });
});

test('somebody types on in the window while 5,000 files are dropped', async () => {
  const boxes = fiveThousandFiles();
  const app = await openApp();
  onTestFinished(() => app.close());
  const { page } = app;
  await page.getByRole('treeitem', { name: 'Roadmap', exact: true }).click();
  await page.locator('cvl-editor-host .cm-content').click();
  const ask = rpcClientOf(engineContract, await portThrough(page));
  // It goes through the window's own port, so the drop and the typing share one engine.
  const drop = async (): Promise<void> =>
    expect((await ask['files.import']({ paths: [boxes], into: '', actor: ada })).imported).toHaveLength(5000);
  let typed = '';
  await expectNoWaiting('5,000 files dropped on the window', drop, async () => {
    await page.keyboard.type('x');
    typed += 'x';
    // Waits for the window's next frame, so that a window too busy to draw counts as slow too.
    await page.evaluate(() => new Promise(requestAnimationFrame));
  });
  // The letters have to be in the file as one unbroken run, so one that is missing or out of place
  // among them fails this.
  await expect.poll(() => readFileSync(join(app.workspace, 'Data/Roadmap.md'), 'utf8'), patient).toContain(typed);
});

function fiveThousandFiles(): string {
  const boxes = join(outsideFolder(), 'Boxes');
  for (let folder = 0; folder < 50; folder++) {
    mkdirSync(join(boxes, `Box ${folder}`), { recursive: true });
    for (let file = 0; file < 100; file++) {
      // The same hundred names come back in each of the 50 boxes, so a link such as [[Leaf 5]]
      // fits fifty files, while the one in Leaf 99 leads to a Leaf 100 that no box has.
      writeFileSync(
        join(boxes, `Box ${folder}/Leaf ${file}.md`),
        `# Leaf ${file}\n[[Leaf ${file + 1}]] lies in box${folder}.\n`,
      );
    }
  }
  return boxes;
}

function outsideFolder(): string {
  const folder = newFolder();
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** One window to do the heavy work in, and another in which somebody goes on reading a page. */
async function twoWindows(): Promise<{
  ask: TestWindow['ask'];
  data: string;
  meanwhile: (what: string, work: () => Promise<void>) => Promise<void>;
}> {
  const { root, window } = openEngine();
  const [{ ask }, other] = [await window(), await window()];
  // This page is the one more in the totals that the tests expect.
  await ask['page.write']({ path: 'Plan.md', markdown: 'One.', actor: ada });
  const read = (): Promise<unknown> => other.ask['page.read']({ path: 'Plan.md' });
  return { ask, data: join(root, 'Data'), meanwhile: (what, work) => expectNoWaiting(what, work, read) };
}

/** Does something small again and again for as long as the work takes. */
async function expectNoWaiting(what: string, work: () => Promise<void>, small: () => Promise<unknown>): Promise<void> {
  const began = performance.now();
  // The true tells the end of the work from the end of a pause, which gives undefined. If the work
  // fails, the race below rejects and the failure reaches the test.
  const working = work().then(() => true);
  let slowest = 0;
  while (!(await Promise.race([working, pause(10)]))) {
    const asked = performance.now();
    // One at a time: the next is not begun before this one is answered, so a long wait is measured
    // in full.
    await small();
    slowest = Math.max(slowest, performance.now() - asked);
  }
  console.log(`${what}: ${Math.round(performance.now() - began)} ms, slowest answer ${Math.round(slowest)} ms`);
  // A soft failure lets the test go on, so the later stages are still measured and reported.
  expect.soft(slowest, what).toBeLessThan(SLOWEST_ANSWER_MS);
}
