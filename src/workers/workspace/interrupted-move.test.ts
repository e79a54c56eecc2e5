/*
 * Kills a real engine process in the middle of a folder rename and checks that a second one on the
 * same root completes it. The pages beside the folder link to it by name, and those inside it link
 * out to a picture, so both kinds of link must be rewritten. With 60 of each, the kill can land
 * between the first rewrite and the last.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PROTOCOL_VERSION } from '@corvelane/protocol';
import { expect, test } from 'vitest';
import { newFolder, startEngine } from '../test/running-engine.ts';

const PAGES = 60;

test('a move in which the engine was killed is finished at the next start', async () => {
  const root = newFolder();
  const data = join(root, 'Data');
  const read = (path: string): string => readFileSync(join(data, path), 'utf8');
  const names = Array.from({ length: PAGES }, (_, at) => `${String(at).padStart(3, '0')}.md`);
  mkdirSync(join(data, 'Old'), { recursive: true });
  writeFileSync(join(data, 'map.png'), 'png');
  writeFileSync(join(data, 'Old/Old.md'), 'all');
  for (const name of names) {
    writeFileSync(join(data, name), '[[Old]]');
    writeFileSync(join(data, 'Old', name), '![map](../map.png)');
  }

  const first = startEngine({ root });
  try {
    const { ask } = await first.window();
    const moving = ask['folder.rename']({ from: 'Old', to: 'Deep/New', actor: { kind: 'user', id: 'ada' } });
    moving.catch(() => undefined);
    await expect.poll(() => read(names[5]!), { timeout: 60_000, interval: 2 }).toBe('[[New]]');
  } finally {
    process.kill(first.child.pid!, 'SIGKILL');
    await first.child.ended;
  }
  // The folder has moved, but its last page still has the link of the old depth. Otherwise the
  // second start might have nothing left to finish.
  expect(read(`Deep/New/${names.at(-1)}`)).toBe('![map](../map.png)');

  const second = startEngine({ root });
  try {
    const { ask } = await second.window();
    const opened = await ask['workspace.open']({ path: '', protocolVersion: PROTOCOL_VERSION });
    expect(opened).not.toHaveProperty('failedPages');
    expect(new Set(names.map(read))).toEqual(new Set(['[[New]]']));
    // `Deep/New` lies one level deeper than `Old`, so `../` becomes `../../`.
    expect(new Set(names.map((name) => read(`Deep/New/${name}`)))).toEqual(new Set(['![map](../../map.png)']));
    await expect(ask['workspace.open']({ path: '', protocolVersion: PROTOCOL_VERSION - 1 })).rejects.toMatchObject({
      code: 'protocol-mismatch',
    });
  } finally {
    second.child.kill();
    await second.child.ended;
  }
});
