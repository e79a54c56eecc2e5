import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { keepLog, logFilePath, logTail } from './log-file.ts';
import { withPlainAddresses } from './plain-addresses.ts';

let folder: string;
const original = { ...console };
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'log-'));
});
afterEach(() => {
  Object.assign(console, original);
  rmSync(folder, { recursive: true, force: true });
});

test('what is said on the console is kept, up to a size', async () => {
  const shown = vi.fn<(...said: unknown[]) => void>();
  console.info = console.debug = shown;
  const file = logFilePath(folder);
  expect(await logTail(file, 50)).toBe('');
  keepLog(file, 200);
  console.info('read %d pages', 3, { in: 'ms' });
  console.debug('quietly');
  expect(shown.mock.calls).toEqual([['read %d pages', 3, { in: 'ms' }]]);
  expect(readFileSync(file, 'utf8')).toMatch(
    /^\[2.*Z\] \[info\] read 3 pages \{ in: 'ms' \}\n\[.*\] \[debug\] quietly\n$/,
  );
  expect(await logTail(file, 2)).toMatch(/^\[.*quietly\n$/);
  for (let line = 0; line < 20; line++) console.info(`line ${line}`);
  expect(readdirSync(join(folder, 'logs')).toSorted()).toEqual(['main.log', 'main.old.log']);
  expect(readFileSync(file, 'utf8').length).toBeLessThan(250);
  expect(await logTail(file, 2)).toContain('line 19');
});

test('the log goes on after the person has deleted it', () => {
  console.info = () => {};
  const file = logFilePath(folder);
  keepLog(file);
  console.info('before');
  rmSync(join(folder, 'logs'), { recursive: true });
  console.info('after that');
  expect(readFileSync(file, 'utf8')).toContain('after that');
});

const key = '0123456789abcdef0123456789abcdef';
test.each([
  [
    `Refused http://workspace-${key}.cvl-asset.localhost:4000/a%20b.png?v=2 (x)`,
    'Refused http://workspace.cvl-asset.localhost:4000/a%20b.png (x)',
  ],
  [`ws://corvelane.localhost:4000/port/${key}`, 'ws://corvelane.localhost:4000/port/'],
  ['at "https://ada:secret@example.org/cb?code=1&state=2#token", twice', 'at "https://example.org/cb", twice'],
  [
    'https://example.org?q=Ada%20L, /search?q=a and mailto:a@b.c?body=x',
    'https://example.org /search and mailto:a@b.c',
  ],
  [`Why? Because sha256 ${key} is a=b`, `Why? Because sha256 ${key} is a=b`],
])('the log keeps addresses without their secrets: %s', (said, kept) => {
  expect(withPlainAddresses(said)).toBe(kept);
});
