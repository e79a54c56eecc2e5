/*
 * Checks which programs get started, without starting the real ones: shell scripts come before
 * them in the PATH and append their name and arguments to one log. The first test runs only on
 * Linux and compares that log, in order, with the calls expected from opening, revealing and
 * registering. The second hands in its own environments and platforms and needs only the folder
 * from the shared setup.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { spawnSync } from 'node:child_process';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { findBrowser, requireDisplay } from '../browser/find-browser.ts';
import { openFile, openOutside, revealFile, takeLinks } from './system.ts';

// Stand-ins for the desktop's programs, which write down how they were called.
let folder: string;
const calls = (): string[] => readFileSync(join(folder, 'calls'), 'utf8').trim().split('\n');
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'cvl-'));
  for (const [name, code] of Object.entries({ 'xdg-open': 0, 'xdg-mime': 0, gdbus: 1 })) {
    const file = join(folder, name);
    // echo joins the arguments with spaces, so the log keeps their order but not their borders:
    // the single path /a b/c.txt reads like two. The exit code decides whether the call counts as
    // a success.
    writeFileSync(file, `#!/bin/sh\necho ${name} "$@" >> '${folder}/calls'\nexit ${code}\n`);
    chmodSync(file, 0o755);
  }
  vi.stubEnv('PATH', folder + delimiter + process.env['PATH']);
  vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'));
});
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

test.runIf(process.platform === 'linux')('addresses, files and links reach the programs of the desktop', async () => {
  expect(await openOutside('https://example.org/a?b=c&d')).toBe(true);
  expect(await openOutside('mailto:a@example.org')).toBe(true);
  for (const refused of ['file:///etc/passwd', 'javascript:alert(1)', '--help', 'https://']) {
    expect(await openOutside(refused)).toBe(false);
  }
  expect(await openFile('/a b/c.txt')).toBe(true);
  expect(await revealFile("/a b/it's.txt")).toBe(true); // no file manager answers: its folder opens
  expect(calls()).toEqual([
    'xdg-open https://example.org/a?b=c&d',
    'xdg-open mailto:a@example.org',
    'xdg-open /a b/c.txt',
    expect.stringContaining("ShowItems ['file:///a%20b/it%27s.txt']"),
    'xdg-open /a b',
  ]);

  expect(await takeLinks('corvelane-test', ['/bin/echo', "it's", 'main.ts'])).toBe(true);
  expect(calls().at(-1)).toBe('xdg-mime default corvelane-test-links.desktop x-scheme-handler/corvelane-test');
  const entry = readFileSync(join(folder, 'data/applications/corvelane-test-links.desktop'), 'utf8');
  // The registered script is run for real, to show that the apostrophe survives and the link
  // follows the command's own arguments.
  const [, script = ''] = /^Exec=(\S+) %u$/m.exec(entry) ?? [];
  expect(spawnSync(script, ['corvelane-test://x'], { encoding: 'utf8' }).stdout).toBe(
    "it's main.ts corvelane-test://x\n",
  );
});

test('without a browser or a display, one sentence says what is missing', () => {
  // Gives back what was thrown or returned, so undefined in the last check means that nothing was
  // thrown.
  const missing = (find: () => unknown): unknown => {
    try {
      return find();
    } catch (error) {
      return error;
    }
  };
  expect(findBrowser({ CHROME_BIN: join(folder, 'gdbus') })).toBe(join(folder, 'gdbus'));
  expect(missing(() => findBrowser({ CHROME_BIN: '/no/such' }))).toMatchObject({ code: 'no-browser' });
  expect(missing(() => findBrowser({ PATH: '/no/such' }, 'win32'))).toMatchObject({
    code: 'no-browser',
    message: expect.stringContaining('install one of them'),
  });
  expect(missing(() => requireDisplay({}, 'linux'))).toMatchObject({ code: 'no-display' });
  expect(missing(() => requireDisplay({ WAYLAND_DISPLAY: 'wayland-0' }, 'linux'))).toBeUndefined();
});
