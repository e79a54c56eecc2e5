import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { writeTrouble } from './write-trouble.ts';

test('a folder that cannot be written is named with the reason, and nothing is left in one that can', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'trouble-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  expect(await writeTrouble(folder)).toBeUndefined();
  expect(await writeTrouble(join(folder, 'not/there/yet'))).toBeUndefined();
  expect(readdirSync(folder)).toEqual([]);

  const file = join(folder, 'file');
  writeFileSync(file, '');
  expect(await writeTrouble(file)).toBe(`Corvelane cannot write in ${file}: a file stands where a folder is needed.`);
});
