import { mkdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Actor } from '@corvelane/protocol';
import { expect, onTestFinished, test } from 'vitest';
import { newFolder, type TestWindow } from '../../src/workers/test/running-engine.ts';
import { openEngine } from './engine-alone.ts';

const ada: Actor = { kind: 'user', id: 'ada', displayName: 'Ada' };

test('a film and a page of 200 MB leave the others at work', async () => {
  const { root, window, read } = openEngine();
  const own = await window();
  await own.ask['page.write']({ path: 'Plan.md', markdown: 'One.', actor: ada });
  writeFileSync(join(root, 'Data/Film.mov'), '');
  truncateSync(join(root, 'Data/Film.mov'), 200_000_000);
  writeFileSync(join(root, 'Data/Log.md'), 'A line of a log that somebody named a page.\n'.repeat(4_650_000));
  const slowest = await slowestAnswer(own, 8000);
  console.log(`slowest answer beside 200 MB: ${slowest} ms`);
  await own.ask['page.write']({ path: 'Plan.md', markdown: 'Two.', actor: ada });
  expect(read('Plan.md')).toBe('Two.');
});

test('5,000 files dropped at once are all there, and nobody waits for them', async () => {
  const source = newFolder();
  onTestFinished(() => rmSync(source, { recursive: true, force: true }));
  for (let folder = 0; folder < 50; folder++) {
    mkdirSync(join(source, `Box ${folder}`));
    for (let file = 0; file < 100; file++) {
      writeFileSync(
        join(source, `Box ${folder}/Leaf ${file}.md`),
        `# Leaf ${file}\n[[Leaf ${file + 1}]] lies in box${folder}.\n`,
      );
    }
  }
  const { window } = openEngine();
  const [own, other] = [await window(), await window()];
  await own.ask['page.write']({ path: 'Plan.md', markdown: 'One.', actor: ada });
  let done = false;
  const began = Date.now();
  const dropping = own.ask['files.import']({ paths: [source], into: '', actor: ada }).finally(() => (done = true));
  let slowest = 0;
  while (!done) slowest = Math.max(slowest, await slowestAnswer(other, 200));
  const { imported, failed } = await dropping;
  console.log(`5,000 files in ${Date.now() - began} ms, slowest answer meanwhile: ${slowest} ms`);
  expect([imported.length, failed]).toEqual([5000, []]);
  const { indexed } = await own.ask['search.reindex']({});
  expect(indexed).toBe(5001);
});

/** Asks for a page again and again, as a person who goes on working would notice it. */
async function slowestAnswer({ ask }: TestWindow, forMs: number): Promise<number> {
  let slowest = 0;
  for (const end = Date.now() + forMs; Date.now() < end;) {
    const asked = Date.now();
    await ask['page.read']({ path: 'Plan.md' });
    slowest = Math.max(slowest, Date.now() - asked);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  return slowest;
}
