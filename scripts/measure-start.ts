// How long the application takes from the start of its process to a window that takes commands, beside the time that
// the browser alone takes for an empty page.
//   node scripts/measure-start.ts [starts]
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { findBrowser } from '@corvelane/desktop/find-browser';
import { chromium } from 'playwright-core';
import { writeSampleWorkspace } from '../e2e/sample-workspace.ts';

interface Subject {
  name: string;
  program: string;
  args: readonly string[];
  /** The browser's own folder, in which it says where it can be reached. */
  profile: string;
  /** When the page was there, in ms since its own beginning. */
  moment: string;
}

const folder = mkdtempSync(join(tmpdir(), 'corvelane-start-'));
const place = (name: string): string => join(folder, name);
mkdirSync(place('user-data'));
writeSampleWorkspace(place('Acme'));
writeFileSync(place('user-data/app.json'), '{"onboarding":{"completedAt":"2026-01-01T00:00:00Z"}}');

const subjects: readonly Subject[] = [
  {
    name: 'browser',
    program: findBrowser(),
    args: [
      `--user-data-dir=${place('profile')}`,
      '--no-first-run',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      '--app=data:text/html,<title>Empty</title>',
    ],
    profile: place('profile'),
    moment: "performance.getEntriesByType('navigation')[0]?.loadEventEnd",
  },
  {
    name: 'application',
    program: process.execPath,
    args: ['src/main/main.js', `--user-data-dir=${place('user-data')}`, `--workspace=${place('Acme')}`],
    profile: place('user-data/browser'),
    moment: "performance.getEntriesByName('frame')[0]?.startTime",
  },
];

const starts = Number(process.argv[2] ?? 5);
/** After these the browser has kept the page's compiled scripts. */
const FIRST_STARTS = 3;
const times = new Map(subjects.map(({ name }) => [name, [] as number[]]));
try {
  for (let start = -FIRST_STARTS; start < starts; start++) {
    for (const subject of subjects) {
      const time = await measure(subject);
      if (start >= 0) times.get(subject.name)!.push(time);
    }
  }
} finally {
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
const [browser = 0, application = 0] = [...times.values()].map((all) => all.toSorted((a, b) => a - b)[starts >> 1]!);
console.log(`browser ${browser} ms, application ${application} ms: ${(application / browser).toFixed(2)} times`);

async function measure({ program, args, profile, moment }: Subject): Promise<number> {
  const portFile = join(profile, 'DevToolsActivePort');
  rmSync(portFile, { force: true });
  const begun = Date.now();
  const child = spawn(program, [...args, '--headless', '--remote-debugging-port=0'], {
    stdio: 'ignore',
    env: { ...process.env, CORVELANE_PERSONAL_ROOT: place('personal') },
  });
  const ended = new Promise((resolve) => child.once('exit', resolve));
  try {
    while (!existsSync(portFile) || !readFileSync(portFile, 'utf8').includes('\n')) await pause(10);
    const [port] = readFileSync(portFile, 'utf8').split('\n');
    await pause(2500); // connecting would slow down what is measured
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    const page = browser.contexts()[0]!.pages()[0]!;
    const read = () => page.evaluate<number>(`performance.timeOrigin + (${moment}) || 0`);
    let at = 0;
    while (!at) at = await read().catch(() => 0); // the page may be on its way from the start address
    const time = Math.round(at - begun);
    await browser.close();
    return time;
  } finally {
    child.kill('SIGTERM');
    await Promise.race([ended, pause(10_000, undefined, { ref: false })]);
    child.kill('SIGKILL');
  }
}
