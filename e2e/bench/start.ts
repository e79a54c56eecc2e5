import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { findBrowser } from '@corvelane/desktop/browser/find-browser';
import { chromium } from 'playwright-core';
import { writeSampleWorkspace } from '../sample-workspace.ts';
import { median, type Figure } from './figure.ts';
import { PAGES, pathOf, writeLargeWorkspace } from './large-workspace.ts';

/** When the page was there: the end of its loading, or a mark that the application sets. */
type Moment = 'load' | 'frame' | 'editable';

interface Subject {
  program: string;
  args: readonly string[];
  /** The browser's own folder, in which it says where it can be reached. */
  profile: string;
  moment: Moment;
  env?: NodeJS.ProcessEnv;
}

/** After these the workspace is indexed, and the browser has kept the page's compiled scripts. */
const FIRST_STARTS = 3;
const STARTS = 7;
/** Looking at a window would slow down what is measured. */
const UNDISTURBED_MS = 2200;

/** From the start of the shell's process to a window that is of use, beside the browser alone with an empty page. */
export async function measureStart(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-start-'));
  try {
    const [small, large] = [join(folder, 'small'), join(folder, 'large')];
    writeSampleWorkspace(join(small, 'Acme'), { lastOpenPage: 'Launch/Launch plan.md' });
    writeSampleWorkspace(join(large, 'Acme'), { lastOpenPage: pathOf(7) });
    writeLargeWorkspace(join(large, 'Acme'));
    const env = { CORVELANE_PERSONAL_ROOT: join(folder, 'personal') };
    const [bareMs = 0, frameMs = 0, editableMs = 0] = await startsInTurns([
      bareBrowser(join(folder, 'bare')),
      application(small, 'frame', env),
      application(large, 'editable', env),
    ]);
    return [
      { name: 'the start, to a frame that takes commands', ms: frameMs, bareMs, target: { times: 2 } },
      { name: `the start, to editing the last of ${PAGES} pages`, ms: editableMs, bareMs, target: { times: 2.5 } },
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** The median for each of them. */
export async function startsInTurns(subjects: readonly Subject[]): Promise<number[]> {
  const times = subjects.map((): number[] => []);
  for (let start = 0; start < FIRST_STARTS + STARTS; start++) {
    for (const [at, subject] of subjects.entries()) times[at]!.push(await timeOf(subject));
  }
  return times.map((all) => median(all.slice(FIRST_STARTS)));
}

export function bareBrowser(profile: string): Subject {
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  return {
    program: findBrowser(),
    args: [`--user-data-dir=${profile}`, '--no-first-run', ...asRoot, '--app=data:text/html,<title>Empty</title>'],
    profile,
    moment: 'load',
  };
}

/** On the workspace "Acme" of a folder, which may have been used before. */
export function application(folder: string, moment: Moment, env: NodeJS.ProcessEnv): Subject {
  const userData = join(folder, 'user-data');
  if (!existsSync(userData)) {
    mkdirSync(userData);
    writeFileSync(join(userData, 'app.json'), '{"onboarding":{"completedAt":"2026-01-01T00:00:00Z"}}');
  }
  return {
    program: process.execPath,
    args: ['src/main/main.js', `--user-data-dir=${userData}`, `--workspace=${join(folder, 'Acme')}`],
    profile: join(userData, 'browser'),
    moment,
    env,
  };
}

/** Runs in the page. Zero as long as the moment is still to come. */
function momentOf(moment: Moment): number {
  const [loading] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  const since = moment === 'load' ? loading?.loadEventEnd : performance.getEntriesByName(moment)[0]?.startTime;
  return since ? performance.timeOrigin + since : 0;
}

async function timeOf({ program, args, profile, moment, env }: Subject): Promise<number> {
  const portFile = join(profile, 'DevToolsActivePort');
  rmSync(portFile, { force: true });
  const begun = Date.now();
  const child = spawn(program, [...args, '--headless', '--remote-debugging-port=0'], {
    stdio: 'ignore',
    env: { ...process.env, ...env },
  });
  const ended = once(child, 'exit');
  try {
    await pause(UNDISTURBED_MS);
    while (!existsSync(portFile)) {
      if (child.exitCode !== null) throw new Error(`${program} ended before it showed a page.`);
      await pause(100);
    }
    const [port] = readFileSync(portFile, 'utf8').split('\n');
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    const page = browser.contexts()[0]!.pages()[0]!;
    const at = await page.waitForFunction(momentOf, moment, { polling: 200 });
    const time = (await at.jsonValue()) - begun;
    await browser.close();
    return time;
  } finally {
    child.kill('SIGTERM');
    await Promise.race([ended, pause(10_000, undefined, { ref: false })]);
    child.kill('SIGKILL');
  }
}
