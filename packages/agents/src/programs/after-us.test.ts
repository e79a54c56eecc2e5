/*
 * Kills a parent process outright and checks that a program it had started through process.ts goes
 * down with it. The child's pid is read from the parent's stdout beforehand, since a killed parent
 * can report nothing.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, test } from 'vitest';

const start = new URL('process.ts', import.meta.url).href;
const STARTS_TWO = `
  const { startProcess, endProcess } = await import('${start}');
  const begin = (seconds) => startProcess({ file: 'sleep', args: [seconds], env: process.env, cwd: '/' });
  const [over, left] = [begin('600'), begin('601')];
  await endProcess(over);
  console.log(left.pid);
`;

test.skipIf(process.platform === 'win32')('a program does not outlive whoever started it and was killed', async () => {
  const starter = spawn(process.execPath, ['--input-type=module', '-e', STARTS_TWO], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [told] = (await once(starter.stdout, 'data')) as [Buffer];
  const pid = Number(told);
  const lives = (): boolean => {
    try {
      // Signal 0 delivers nothing and only asks whether the pid exists; a missing one throws,
      // which counts as dead.
      return process.kill(pid, 0);
    } catch {
      return false;
    }
  };
  expect(lives()).toBe(true);
  starter.kill('SIGKILL');
  await expect.poll(lives).toBe(false);
});
