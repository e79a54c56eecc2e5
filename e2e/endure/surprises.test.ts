/*
 * Spoils the surroundings of a running engine while somebody types into an open page: the disk
 * refuses writes, the clock jumps back, or another program rewrites the tree. Text goes in through
 * an editor with its own copy, or straight into the page's document, and the tests poll the files
 * until it has arrived there. Each test opens an engine of its own, so none depends on what
 * another left behind.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Engine } from '@corvelane/core/engine/engine';
import type { Actor } from '@corvelane/protocol';
import { expect, onTestFinished, test, vi } from 'vitest';
import { newFolder } from '../../src/workers/test/running-engine.ts';
import { openEngine } from './engine-alone.ts';
import { openInEditor } from './second-editor.ts';
import { mountSmallDisk, type SmallDisk } from './small-disk.ts';

const ada: Actor = { kind: 'user', id: 'ada', displayName: 'Ada' };
const patient = { timeout: 30_000 };

/**
 * Tried once while the tests are collected: without the right to mount this is null, and the tests
 * on a disk are skipped instead of failing.
 */
const mayMount = mountSmallDisk(1);
mayMount?.remove();
/**
 * The word in front is both the title and the place that the editor must be told while the trouble
 * lasts.
 */
const withDisk = test.skipIf(!mayMount).each<[string, (disk: SmallDisk) => void, (disk: SmallDisk) => void]>([
  ['full', (disk) => disk.fill(), (disk) => disk.makeRoom()],
  ['read-only', (disk) => disk.setReadOnly('Acme/Data'), (disk) => disk.setWritable('Acme/Data')],
]);

withDisk('a disk that is %s costs no word: what waited is written once it can be', async (how, spoil, mend) => {
  const disk = mountSmallDisk(32)!;
  onTestFinished(() => disk.remove());
  const { window, read, lines } = openEngine(join(disk.folder, 'Acme'));
  const own = await window();
  await own.ask['page.write']({ path: 'Plan.md', markdown: 'Before.', actor: ada });
  const editor = await openInEditor(own, 'Plan.md');
  spoil(disk);
  editor.type(' Meanwhile.');
  // This needs 25 blocks of 4096 bytes, and fill() goes on until not even one is accepted.
  const refused = own.ask['page.write']({ path: 'New.md', markdown: 'x'.repeat(100_000), actor: ada });
  await expect(refused).rejects.toThrow(/^(The disk is full|This folder is read-only)\.$/);
  await expect.poll(() => lines.join('\n'), patient).toContain('Plan.md could not be written');
  await expect.poll(() => editor.place(), patient).toBe(how);
  // A refused write must leave the old text whole, not an emptied file.
  expect(read('Plan.md')).toBe('Before.');
  mend(disk);
  await expect.poll(() => read('Plan.md'), patient).toBe('Before. Meanwhile.');
  await expect.poll(() => editor.place(), patient).toBe('here');
  await own.ask['page.write']({ path: 'New.md', markdown: 'There is room.', actor: ada });
  expect(read('New.md')).toBe('There is room.');
});

test('a clock that is set back neither holds up writing nor costs an entry of the history', async () => {
  const root = newFolder();
  // Only Date is faked and stands still; timers keep real time, so the 700 ms of debounce still
  // pass.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() });
  const engine = await Engine.open(root, { userActor: ada, renderDebounceMs: 700 });
  onTestFinished(async () => {
    vi.useRealTimers();
    await engine.shutdown();
    rmSync(root, { recursive: true, force: true });
  });
  await engine.pageWrite('Plan.md', 'one', ada);
  const { document } = await engine.docOpen('Plan.md');
  document.shadow.setText('one two', 'local-editor');
  vi.setSystemTime(Date.now() - 86_400_000);
  // It is written while somebody types without a pause, and after three seconds at most.
  await expect
    .poll(
      () => {
        // Each look types one more dot, 50 ms after the last, so a pause of 700 ms never comes.
        // Sixty dots make up the three seconds.
        document.shadow.setText(`${document.shadow.text()}.`, 'local-editor');
        return readFileSync(join(root, 'Data/Plan.md'), 'utf8');
      },
      { ...patient, interval: 50 },
    )
    .toMatch(/^one two\.{1,60}$/);
  await engine.docClose('Plan.md');
  await engine.pageWrite('Plan.md', 'three', ada);
  const history = engine.checkpoints.list({ pagePath: 'Plan.md' }).map(({ after }) => after);
  expect(history).toEqual(expect.arrayContaining(['one', expect.stringMatching(/^one two\.+$/), 'three']));
});

test('another program may rewrite the whole tree again and again while somebody types', async () => {
  const { root, window, read } = openEngine();
  const own = await window();
  const data = join(root, 'Data');
  await own.ask['page.write']({ path: 'Plan.md', markdown: '', actor: ada });
  const editor = await openInEditor(own, 'Plan.md');
  const rounds = [1, 2, 3, 4, 5, 6];
  for (const round of rounds) {
    editor.type(`typed${round}\n`);
    // In round 1 there is no "Round 0", which force lets pass.
    rmSync(join(data, `Round ${round - 1}`), { recursive: true, force: true });
    mkdirSync(join(data, `Round ${round}`));
    for (let file = 0; file < 500; file++) {
      writeFileSync(join(data, `Leaf ${file}.md`), `rewritten${round}\n`);
      writeFileSync(join(data, `Round ${round}/Leaf ${file}.md`), `inside${round}\n`);
    }
    // Nothing in the loop awaits, so this process handles no message between the rounds.
    writeFileSync(join(data, 'Plan.md'), `rewritten${round}\n${read('Plan.md')}`);
  }
  // A hit counts only if its snippet holds the word, so an outdated entry does not. 500 leaves
  // match, but the limit caps the answer at 100.
  const found = async (query: string): Promise<number> =>
    (await own.ask['search.query']({ query, limit: 100 })).hits.filter((hit) => hit.snippet.includes(query)).length;
  await expect.poll(() => found('rewritten6'), patient).toBe(100);
  await expect.poll(() => found('inside6'), patient).toBe(100);
  await expect.poll(() => found('inside5'), patient).toBe(0);
  // 500 leaves, 500 more in the last round's folder, and Plan.md.
  await expect.poll(async () => (await own.ask['search.status']({})).total, patient).toBe(1001);
  await expect.poll(() => editor.text() === read('Plan.md'), patient).toBe(true);
  // Merging may order the lines in any way, so they are compared sorted; a line that is lost or
  // doubled still fails.
  const lines = editor.text().trim().split('\n').toSorted();
  expect(lines).toEqual(['rewritten', 'typed'].flatMap((word) => rounds.map((round) => `${word}${round}`)));
});
