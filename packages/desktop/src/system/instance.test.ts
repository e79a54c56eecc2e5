/*
 * Checks that one process at a time holds a user-data folder and that later launches reach it.
 * Where a crash or a real exit matters, launch() starts separate processes and the cases poll the
 * lines they print; elsewhere claimInstance is called several times in this process, which works
 * because each call opens its own lock. Every case has a temporary folder of its own.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { claimInstance } from './instance.ts';

// Processes take their time where many others run.
const patient = { timeout: 20_000 };

interface Launch {
  process: ChildProcess;
  lines: string[];
}

async function userDataFolder(...inner: string[]): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'cvl-instance-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  return join(folder, ...inner);
}

function launch(userData: string, ...args: string[]): Launch {
  const started = spawn(process.execPath, [join(import.meta.dirname, '../test/launch.ts'), userData, ...args]);
  onTestFinished(() => void started.kill('SIGKILL'));
  const lines: string[] = [];
  started.stdout.setEncoding('utf8').on('data', (text: string) => lines.push(...text.trim().split('\n')));
  return { process: started, lines };
}

test('of twenty launches at once one stays and hears of the others, also after a crash', async () => {
  const userData = await userDataFolder();
  // The second round uses the same folder, so it meets the lock file and the socket of a process
  // that was killed without releasing anything.
  for (const round of ['a', 'b']) {
    const all = Array.from({ length: 20 }, (_, i) => launch(userData, `${round}${i}`));
    const saying = (text: string): Launch[] => all.filter(({ lines }) => lines.includes(text));
    await expect.poll(() => saying('handed over').length, patient).toBe(19);
    const [first, ...more] = saying('first');
    expect(more).toEqual([]);
    await expect.poll(() => first?.lines.filter((line) => line.startsWith('got')).length, patient).toBe(19);
    // Listens before the kill, so that the exit cannot be missed.
    const ended = new Promise((resolve) => first?.process.on('exit', resolve));
    first?.process.kill('SIGKILL');
    await ended;
  }
});

test('arguments arrive as they were, also where the folder has a long path', async () => {
  // The name has 26 characters, so five of them make 130 bytes, more than the 100 allowed for a
  // socket path. Outside Windows the socket then goes to the private temporary folder.
  const userData = await userDataFolder('a folder with a long name '.repeat(5));
  const heard: (readonly string[])[] = [];
  const claim = await claimInstance(userData, [], (args) => heard.push(args));
  // A line break ends a message, but JSON writes the one inside an argument as an escape, so it
  // does not cut the message short.
  const strange = ['--workspace=/tmp/ä b', 'corvelane://x?y="z"', '', 'two\nlines'];
  expect(await claimInstance(userData, strange, () => {})).toBeNull();
  expect(heard).toEqual([strange]);
  await claim?.release();
  const next = await claimInstance(userData, [], () => {});
  expect(next).not.toBeNull();
  await next?.release();
});

test('a launch that comes while the running one ends waits for its turn, also where the lock was spoilt', async () => {
  const userData = await userDataFolder();
  // This is no database, so the first try at the lock empties the file and the next one succeeds.
  await writeFile(join(userData, 'instance.lock'), 'null');
  let isAsked = false;
  const first = await claimInstance(
    userData,
    [],
    () => expect.unreachable('it has no window any more'),
    () => (isAsked = true),
  );
  const second = claimInstance(userData, [], () => {});
  // Releasing earlier could let the second claim in without it ever having been told to wait.
  await expect.poll(() => isAsked, patient).toBe(true);
  await first?.release();
  const claim = await second;
  expect(claim).not.toBeNull();
  await claim?.release();
});

test('a shell that starts itself again leaves its place to the successor', async () => {
  const userData = await userDataFolder();
  const first = launch(userData);
  await expect.poll(() => first.lines, patient).toEqual(['first']);
  launch(userData, 'again');
  await expect.poll(() => first.process.exitCode, patient).toBe(0);
  // Nobody hears the successor speak, and until it has the place any other launch may take it.
  await expect.poll(() => readFile(join(userData, 'running'), 'utf8'), patient).toBe('successor');
  const after = launch(userData, 'after');
  await expect.poll(() => after.lines, patient).toEqual(['handed over']);
  // The successor was not started by launch(), so the kill at the end of the test does not reach
  // it; arguments do.
  const last = launch(userData, 'end');
  await expect.poll(() => last.lines, patient).toEqual(['handed over']);
});
