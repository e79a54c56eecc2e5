/*
 * Runs readLoginPath against small scripts written to a temporary folder, one that answers like a
 * login shell and three that never do.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { readLoginPath } from './login-path.ts';

// The script receives '-ilc' as $1 and the command as $2, so eval "$2" is what prints the PATH
// between its marks.
test.each([
  [
    'greets and colours',
    String.raw`echo Welcome; export PATH="$(printf '\033[1m/mine\033[0m')":$PATH; eval "$2"`,
    true,
  ],
  ['fails', 'exit 1', false],
  ['waits for an answer', 'sleep 60', false],
  ['leaves something running', 'setsid sleep 3 & exit', false],
])('of a login shell that %s', async (_, script, isTaken) => {
  const folder = mkdtempSync(join(tmpdir(), 'login-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const shell = join(folder, 'shell');
  writeFileSync(shell, `#!/bin/sh\n${script}\n`);
  chmodSync(shell, 0o755);
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});

  // The sleep started by setsid is outside the killed group, so only closing the pipe ends that
  // wait.
  const path = await readLoginPath('/usr/bin:/bin', shell, isTaken ? 10_000 : 300);
  expect(path).toBe(isTaken ? '/mine:/usr/bin:/bin' : null);
  expect(warn.mock.calls).toHaveLength(isTaken ? 0 : 1);
  warn.mockRestore();
});
