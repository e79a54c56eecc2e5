import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Bridge } from '@corvelane/shared/bridge';
import { chromium, type Page } from 'playwright-core';
import { vi } from 'vitest';

export interface Launched {
  readonly ended: Promise<number | null>;
  /** Everything it has written so far. */
  readonly log: () => string;
  readonly signal: (name: NodeJS.Signals) => void;
  readonly kill: () => void;
}

/** Folders of a person who has set the application up, for any number of launches. */
export function testFolders(): { userData: string; workspace: string; remove: () => void } {
  const folder = mkdtempSync(join(tmpdir(), 'shell-'));
  const [userData, workspace] = [join(folder, 'user-data'), join(folder, 'workspace')];
  mkdirSync(userData);
  mkdirSync(workspace);
  writeFileSync(join(userData, 'app.json'), JSON.stringify({ onboarding: { completedAt: '2026-01-01T00:00:00Z' } }));
  return { userData, workspace, remove: () => rmSync(folder, { recursive: true, force: true }) };
}

const HEADLESS = ['--headless', '--remote-debugging-port=0'];

/** Starts the real shell with a stand-in for its engine; without a screen, unless given other arguments for that. */
export function launch(
  userData: string,
  args: readonly string[] = [],
  env: NodeJS.ProcessEnv = {},
  screen: readonly string[] = HEADLESS,
): Launched {
  const child = spawn(
    process.execPath,
    [join(import.meta.dirname, 'shell.ts'), ...screen, `--user-data-dir=${userData}`, ...args],
    {
      env: {
        ...process.env,
        CORVELANE_PERSONAL_ROOT: join(userData, 'personal'),
        // There the application tells the system which links it takes.
        XDG_DATA_HOME: join(userData, 'data'),
        ...env,
      },
    },
  );
  let log = '';
  for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', (text) => (log += text));
  return {
    ended: new Promise((resolve) => child.once('exit', resolve)),
    log: () => log,
    signal: (name) => void child.kill(name),
    kill: () => void child.kill('SIGKILL'),
  };
}

/** The page of the window that a launch has opened. */
export async function pageOf(userData: string): Promise<Page> {
  const portFile = join(userData, 'browser/DevToolsActivePort');
  // The file is there a moment before it says anything.
  const portTold = () => existsSync(portFile) && readFileSync(portFile, 'utf8').split('\n')[0];
  const port = await vi.waitUntil(portTold, { timeout: 30_000 });
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const page = browser.contexts()[0]!.pages()[0]!;
  await page.waitForFunction('globalThis.corvelane');
  return page;
}

/** Calls the bridge as the page's own scripts do. */
export const ask = <Result>(page: Page, call: (bridge: Bridge) => Promise<Result> | Result): Promise<Result> =>
  page.evaluate(`(${call.toString()})(corvelane)`);
