/*
 * Checks the atomic writers against real files, in a new folder for each test: what they write,
 * the permissions they leave, their refusal to replace a file that must be new, and what a reader
 * finds after a writer is killed midway.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { copyFileNew, writeFileAtomic, writeFileAtomicSync, writeFileNew } from './atomic-write.ts';

let folder: string;
const at = (name: string) => join(folder, name);

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'atomic-'));
});

test('writes whole files and makes the folders on the way', async () => {
  await writeFileAtomic(at('a/b/c.txt'), 'one');
  writeFileAtomicSync(at('a/b/c.txt'), 'two', { mode: 0o600 });
  expect(readFileSync(at('a/b/c.txt'), 'utf8')).toBe('two');
  expect(statSync(at('a/b/c.txt')).mode & 0o777).toBe(0o600);
  // Nothing but the target may remain, so a helper file left beside it fails here.
  expect(readdirSync(at('a/b'))).toEqual(['c.txt']);
});

test.skipIf(process.platform === 'win32')(
  'whoever could read or write a file still can when it was replaced',
  async () => {
    // 0o444 is among them: a read-only file is replaced too, and stays read-only.
    for (const mode of [0o600, 0o664, 0o755, 0o444]) {
      writeFileSync(at('shared.md'), 'one');
      chmodSync(at('shared.md'), mode);
      await writeFileAtomic(at('shared.md'), 'two');
      expect(statSync(at('shared.md')).mode & 0o7777).toBe(mode);
    }
  },
);

test('a new file never replaces one that is there', async () => {
  writeFileSync(at('taken.txt'), 'theirs');
  await expect(writeFileNew(at('taken.txt'), 'ours')).rejects.toThrow(`already exists: ${at('taken.txt')}`);
  writeFileSync(at('source.txt'), 'copy');
  chmodSync(at('source.txt'), 0o400);
  await expect(copyFileNew(at('source.txt'), at('taken.txt'))).rejects.toThrow('already exists');
  await copyFileNew(at('source.txt'), at('copy.txt'));
  // The source is 0o400, yet its copy must be writable by the owner.
  expect(statSync(at('copy.txt')).mode & 0o200).toBe(0o200);
  await expect(writeFileNew(at('nowhere/x.txt'), '')).rejects.toMatchObject({ code: 'ENOENT' });
  expect(readdirSync(folder).toSorted()).toEqual(['copy.txt', 'source.txt', 'taken.txt']);
  expect(readFileSync(at('taken.txt'), 'utf8')).toBe('theirs');
});

test('a process killed at any moment leaves the old text or the new', async () => {
  const target = at('state.json');
  writeFileSync(target, 'a'.repeat(300_000));
  const script = `
    import { writeFileAtomic } from ${JSON.stringify(import.meta.resolve('./atomic-write.ts'))};
    for (let turn = 0; ; turn++) {
      await writeFileAtomic(${JSON.stringify(target)}, 'abcdefghij'[turn % 10].repeat(300_000));
      if (turn === 0) console.log('writing');
    }`;
  for (let kill = 0; kill < 12; kill += 1) {
    const writer = spawn(process.execPath, ['--input-type=module', '-e', script], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    // Listened for before the kill, so that the exit cannot be missed; the target is read after
    // it, when the child can no longer write.
    const ended = once(writer, 'exit');
    try {
      // The child prints after its first complete write, so the kill falls into the repeated
      // writing and not into its start-up.
      await once(writer.stdout, 'data');
      await new Promise((resolve) => setTimeout(resolve, Math.random() * 20));
    } finally {
      writer.kill('SIGKILL');
    }
    await ended;
    const text = readFileSync(target, 'utf8');
    expect(text).toHaveLength(300_000);
    // Each turn writes one letter 300000 times, so a mix of two writes would show as a second
    // letter, and a partial one as a shorter text.
    expect(text).toBe(text.charAt(0).repeat(300_000));
  }
});
