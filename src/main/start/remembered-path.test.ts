/*
 * Plays several starts of the application against one file, with a made-up shell that records each
 * PATH it is asked about.
 */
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

test('the last answer of the shell counts until it is asked again, with the path that the process was given', async () => {
  const asked: string[] = [];
  const start = (added: string) => {
    // Put back before every start, as a new process would have it, so that additions do not pile
    // up.
    process.env['PATH'] = '/usr/bin';
    return rememberedPath(join(folder, 'path'), async (given) => {
      asked.push(given);
      return `${added}:${given}`;
    });
  };

  const first = start('/old');
  await first.known;
  expect(process.env['PATH']).toBe('/old:/usr/bin');
  // The first start had nothing remembered and has just asked, so there is nothing to renew.
  expect(await first.renew()).toBeNull();

  const second = start('/new');
  await second.known;
  expect([process.env['PATH'], asked.length]).toEqual(['/old:/usr/bin', 1]);
  expect(await second.renew()).toBe('/new:/usr/bin');
  expect(process.env['PATH']).toBe('/new:/usr/bin');
  // The file now holds the same answer, hence null.
  expect(await start('/new').renew()).toBeNull();
});
