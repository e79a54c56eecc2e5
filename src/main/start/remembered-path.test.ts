import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { rememberedPath } from './remembered-path.ts';

const own = process.env['PATH'];
const folder = mkdtempSync(join(tmpdir(), 'path-'));
afterEach(() => {
  process.env['PATH'] = own;
  rmSync(folder, { recursive: true });
});

test('the last answer of the shell counts until it has answered again', async () => {
  const shell = Promise.withResolvers<string>();
  const start = (answer: Promise<string>) =>
    rememberedPath(join(folder, 'path'), async () => void (process.env['PATH'] = await answer));

  const first = start(Promise.resolve('/usr/bin'));
  await first.known;
  expect(await first.changed).toBe('/usr/bin');

  process.env['PATH'] = own;
  const second = start(shell.promise);
  await second.known;
  expect(process.env['PATH']).toBe('/usr/bin');
  shell.resolve('/new:/usr/bin');
  expect(await second.changed).toBe('/new:/usr/bin');
  expect(await start(Promise.resolve('/new:/usr/bin')).changed).toBeNull();
});
