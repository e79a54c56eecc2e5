/*
 * Starts the application's browser headless on a temporary folder of pages and opens one window in
 * it. Playwright then joins the same browser over its debugging port, so a test can act on the
 * page from outside while `run` reaches it from inside, through the window's wire. Each `run`
 * sends a number with its code, and the page's answer carries that number back to the promise that
 * waits for it.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { startBrowser, type BrowserHost } from '../browser/browser.ts';
import { openOrigin, type Origin } from '../origin/origin.ts';
import type { AppWindow, WindowOptions } from '../window/window.ts';

/** What the page gets: it can be told to run code, and shows the bridge that real ones build upon. */
const BRIDGE = `(wire) => {
  wire.on('run', async ([id, code]) => wire.say('ran', id, await eval(code)));
  wire.offer('bridge', { ...wire, deep: { kept: true } });
}`;

export interface TestDesktop {
  origin: Origin;
  host: BrowserHost;
  window: AppWindow;
  /** The same page for a test's fingers and eyes. */
  page: Page;
  folder: string;
  /** Runs code in the page, through the bridge. */
  run: <T>(code: string) => Promise<T>;
  close: () => Promise<void>;
}

export async function openTestDesktop(
  pages: Record<string, string>,
  options: Partial<WindowOptions> = {},
): Promise<TestDesktop> {
  const folder = mkdtempSync(join(tmpdir(), 'cvl-'));
  mkdirSync(join(folder, 'ui'));
  // The keys are file names; index.html has to be among them, as it is the page shown below.
  for (const [name, html] of Object.entries(pages)) writeFileSync(join(folder, 'ui', name), html);
  const origin = await openOrigin({ uiFolder: join(folder, 'ui') });
  const profileFolder = join(folder, 'browser');
  const host = await startBrowser({ origin, profileFolder, headless: true, testPort: 0 });
  const window = await host.openWindow({
    smallest: { width: 760, height: 480 },
    background: '#f7f7f6',
    bridgeScript: BRIDGE,
    ...options,
  });
  await window.show('index.html');
  // With port 0 the browser picks a free one and writes it on the first line of this file in its
  // profile.
  const [port] = readFileSync(join(profileFolder, 'DevToolsActivePort'), 'utf8').split('\n');
  const tester = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const page = tester.contexts()[0]!.pages()[0]!;

  const waiting = new Map<number, (value: unknown) => void>();
  window.wire.hear('ran', (_, [id, value]) => waiting.get(id as number)?.(value));
  return {
    origin,
    host,
    window,
    page,
    folder,
    run: <T>(code: string) =>
      new Promise<T>((resolve) => {
        // The first run is stored under 0, which makes the size 1, so 1 - 1 = 0 is sent. Entries
        // stay after their answer, since removing one would let a later run reuse a number.
        waiting.set(waiting.size, resolve as (value: unknown) => void);
        window.wire.tell('run', [waiting.size - 1, code]);
      }),
    close: async () => {
      // The browser goes first, because it loads from the origin and keeps its profile in the
      // folder.
      await host.end();
      await origin.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** The next thing that a subscription tells. */
export function next<A extends unknown[]>(subscribe: (hear: (...args: A) => void) => () => void): Promise<A> {
  return new Promise((resolve) => {
    // `stop` has no value until `subscribe` returns, so the subscription must not call back during
    // that call.
    const stop = subscribe((...args) => {
      stop();
      resolve(args);
    });
  });
}
