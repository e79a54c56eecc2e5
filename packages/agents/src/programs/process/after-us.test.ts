/*
 * The tests run a starter, a separate Node process that starts two long sleeps through process.ts,
 * ends the first and is then killed. SIGKILL leaves the starter no exit handler to run, so only
 * the shell that reads from it can end the second sleep. The second test kills that shell first
 * and expects a new one that has heard of the sleep still running.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { describe, expect, test } from 'vitest';

const start = new URL('process.ts', import.meta.url).href;
const STARTS_TWO = `
  const { startProcess, endProcess } = await import('${start}');
  const begin = (seconds) => startProcess({ file: 'sleep', args: [seconds], env: process.env, cwd: '/' });
  const [over, left] = [begin('600'), begin('601')];
  await endProcess(over);
  console.log(left.pid);
`;

async function startTwo() {
  const starter = spawn(process.execPath, ['--input-type=module', '-e', STARTS_TWO], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // The pid is printed after endProcess has returned, so the first output also tells that only the
  // second sleep is left.
  const [told] = (await once(starter.stdout, 'data')) as [Buffer];
  return { starter, left: Number(told) };
}

function lives(pid: number): boolean {
  try {
    // Signal 0 delivers nothing; it throws when no process has this pid.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

/** The processes that wait for the end of this one. */
function waitersOf(pid: number): number[] {
  const all = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,comm=']).toString().trim().split('\n');
  const rows = all.map((row) => row.trim().split(/\s+/));
  // Matches "sh" and "/bin/sh", but neither "bash" nor "sleep".
  return rows.filter(([, parent, name]) => Number(parent) === pid && /\bsh$/.test(name!)).map(([id]) => Number(id));
}

describe.skipIf(process.platform === 'win32')('a program does not outlive whoever started it and was killed', () => {
  test('by the process that waits for that', async () => {
    const { starter, left } = await startTwo();
    expect(lives(left)).toBe(true);
    starter.kill('SIGKILL');
    await expect.poll(() => lives(left)).toBe(false);
  });

  test('also when the process that waited was killed before', async () => {
    const { starter, left } = await startTwo();
    const [waiter] = waitersOf(starter.pid!);
    process.kill(waiter!, 'SIGKILL');
    // The starter replaces the shell when it hears of its exit, which takes a moment.
    await expect.poll(() => waitersOf(starter.pid!).filter((pid) => pid !== waiter)).toHaveLength(1);
    expect(lives(left)).toBe(true);
    starter.kill('SIGKILL');
    await expect.poll(() => lives(left)).toBe(false);
  });
});
