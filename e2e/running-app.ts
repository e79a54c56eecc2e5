import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';
import { writeSampleWorkspace } from './sample-workspace.ts';

export interface RunningApp {
  readonly page: Page;
  /** The folder of the sample workspace; its pages are below "Data". */
  readonly workspace: string;
  /** Of the shell, which starts the others. */
  readonly pid: number;
  /** All that the application has written to its log so far. */
  log(): string;
  close(): Promise<void>;
}

interface AppOptions {
  /** Settings of the workspace, as "theme". */
  ui?: Readonly<Record<string, unknown>>;
  /** As on a device where nobody has started the application yet: no workspace is given. */
  firstStart?: boolean;
  /** Keeps everything in this folder, for another start that goes on there. */
  folder?: string;
  /** Where the sample workspace is, if not in that folder. */
  workspace?: string;
  env?: NodeJS.ProcessEnv;
  /** Shows a real window, on the display that `env` names. */
  onScreen?: boolean;
}

/** Far longer than a start takes: a busy machine may stand still for a while. */
const PATIENCE_MS = 120_000;
/** Then the application is ended, whatever it does. */
const ENDING_MS = 30_000;

/** Starts the whole application, usually without a screen, on a sample workspace and in folders of its own. */
export async function openApp(options: AppOptions = {}): Promise<RunningApp> {
  const { ui, firstStart = false, env = {}, folder = mkdtempSync(join(tmpdir(), 'corvelane-')) } = options;
  const { workspace = join(folder, 'Acme') } = options;
  const userData = join(folder, 'user-data');
  if (!existsSync(userData)) {
    mkdirSync(userData);
    writeSampleWorkspace(workspace, ui);
    const completed = { onboarding: { completedAt: '2026-01-01T00:00:00Z' } };
    if (!firstStart) writeFileSync(join(userData, 'app.json'), JSON.stringify(completed));
  }
  const portFile = join(userData, 'browser/DevToolsActivePort');
  rmSync(portFile, { force: true });

  const args = ['--remote-debugging-port=0', `--user-data-dir=${userData}`];
  if (!options.onScreen) args.push('--headless');
  if (!firstStart) args.push(`--workspace=${workspace}`);
  const child = spawn(process.execPath, ['src/main/main.js', ...args], {
    env: {
      ...process.env,
      CORVELANE_PERSONAL_ROOT: join(folder, 'personal'),
      // There the application tells the system which links it takes.
      XDG_DATA_HOME: join(folder, 'data'),
      // Nothing here may ask the registry that this computer uses. Nobody answers at this address.
      CORVELANE_PACKAGE_REGISTRY: 'http://127.0.0.1:9',
      ...env,
    },
  });
  const ended = new Promise<void>((resolve) => child.once('exit', () => resolve()));
  let log = '';
  for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', (text) => (log += text));

  let browser: Browser | undefined;
  const close = async (): Promise<void> => {
    await browser?.close();
    child.kill('SIGTERM');
    await Promise.race([ended, pause(ENDING_MS, undefined, { ref: false })]);
    child.kill('SIGKILL');
    if (!options.folder) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  };
  try {
    const port = (): string | undefined =>
      existsSync(portFile) ? readFileSync(portFile, 'utf8').split('\n')[0] : undefined;
    for (const end = Date.now() + PATIENCE_MS; !port(); await pause(20)) {
      if (child.exitCode !== null || Date.now() > end) throw new Error(`The application did not start.\n${log}`);
    }
    browser = await chromium.connectOverCDP(`http://127.0.0.1:${port()}`);
    const page = browser.contexts()[0]!.pages()[0]!;
    await page.locator('cvl-frame, cvl-onboarding, cvl-engine-unavailable').first().waitFor({ timeout: PATIENCE_MS });
    return { page, workspace, pid: child.pid!, log: () => log, close };
  } catch (error) {
    await close();
    throw error;
  }
}
