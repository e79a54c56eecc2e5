import { spawn } from 'node:child_process';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { DesktopError } from '../desktop-error.ts';
import { findBrowser, noDisplay, requireDisplay } from './find-browser.ts';
import { Pipe, type Session } from './pipe.ts';
import type { ShownWindows } from '../system/shown-windows.ts';
import { putWindow, type Box } from '../window/placement.ts';
import type { Profile } from './profile.ts';
import { Targets, type Target } from './targets.ts';

const START_MS = 30_000;
const END_MS = 5_000;

const UNWANTED_FEATURES = [
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'GlobalMediaControls',
  // With this the browser would compile the page's scripts anew at each start.
  'BackgroundResourceFetch',
  // The start page is left at once and for good; with these the window would be set up a second time.
  'BackForwardCache',
  'RenderDocument',
  // Processes started ahead for further tabs and for an address bar, which these windows do not have.
  'SpareRendererForSitePerProcess',
  'PreloadTopChromeWebUI',
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
];

const FLAGS = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-sync',
  '--disable-default-apps',
  '--disable-component-update',
  '--disable-background-networking',
  '--disable-client-side-phishing-detection',
  '--disable-domain-reliability',
  '--disable-breakpad',
  '--disable-hang-monitor',
  '--hide-crash-restore-bubble',
  '--noerrdialogs',
  '--password-store=basic',
  '--disable-extensions',
  `--disable-features=${UNWANTED_FEATURES.join(',')}`,
  // A process less to wait for. On Linux the network's process has no sandbox that would be lost with it.
  ...(process.platform === 'linux' ? ['--class=corvelane', '--enable-features=NetworkServiceInProcess2'] : []),
  ...(process.platform === 'darwin' ? ['--use-mock-keychain'] : []),
  // As root the browser runs only without its sandbox, and warns of that in a bar unless it is told of a test.
  ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
];

interface LaunchOptions {
  profile: Profile;
  /** What the first window shows. */
  address: string;
  box?: Partial<Box> | undefined;
  headless?: boolean | undefined;
  testPort?: number | undefined;
  program?: string | undefined;
}

/** The browser's process. It lives as long as it has a window. */
export interface BrowserProcess {
  readonly devTools: Session;
  readonly headless: boolean;
  /** Its windows on a display that tells of them. */
  readonly shown: Promise<ShownWindows | undefined>;
  /** The window that it started with. */
  readonly first: Target;
  readonly ended: Promise<{ code: number | null }>;
  open(address: string, box?: Partial<Box>): Promise<Target>;
  /** Some page that can answer what the browser knows only there. */
  anyPage(): Target | undefined;
  end(): Promise<void>;
}

let current: BrowserProcess | undefined;

/** The browser that this process runs, for boxes that belong to no window. */
export const runningBrowser = (): BrowserProcess | undefined => current;

export async function launchBrowser(options: LaunchOptions): Promise<BrowserProcess> {
  const { address, box, headless = false, testPort } = options;
  const program = options.program ?? findBrowser();
  if (!headless) requireDisplay();
  const { folder, temp } = options.profile;
  const flags = [...FLAGS, `--user-data-dir=${folder}`, ...(headless ? ['--headless'] : [])];
  // Without its own place for them the browser keeps reports of crashes among those of the person's browser.
  const env = { ...process.env, BREAKPAD_DUMP_LOCATION: join(folder, 'Crash Reports'), ...(temp && { TMPDIR: temp }) };
  const control = [
    '--remote-debugging-pipe',
    ...(testPort === undefined ? [] : [`--remote-debugging-port=${testPort}`]),
  ];

  const child = spawn(program, [...flags, ...control, ...windowFlags(address, box)], {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    env,
  });
  const [, , errors, out, into] = child.stdio as unknown as [null, null, Readable, Writable, Readable];
  const ended = new Promise<{ code: number | null }>((resolve) => {
    child.once('exit', (code) => resolve({ code }));
    child.once('error', () => resolve({ code: null }));
  });
  const shown = headless || child.pid === undefined ? Promise.resolve(undefined) : showAs(child.pid, ended);
  const pipe = new Pipe(out, into);
  const targets = new Targets(pipe);
  const { browser: devTools } = pipe;
  void ended.then(() => {
    pipe.end();
    targets.end();
  });
  // Without a display, and on some systems anyway, the browser stays after its last window.
  targets.onNone(() => devTools.post('Browser.close'));

  const first = await firstTarget(targets, ended, errors).catch((error: unknown) => {
    child.kill('SIGKILL');
    throw error;
  });
  const running: BrowserProcess = {
    devTools,
    headless,
    shown,
    first,
    ended,
    async open(address, box) {
      const opened = targets.next();
      if (headless) devTools.post('Target.createTarget', { url: address, newWindow: true, ...box });
      // The browser takes a second start on its profile as the wish for another window.
      else spawn(program, [...flags, ...windowFlags(address)], { stdio: 'ignore', env }).on('error', console.warn);
      const target = await opened;
      if (box) await putWindow(devTools, target.id, box);
      return target;
    },
    anyPage: () => targets.any,
    async end() {
      devTools.post('Browser.close');
      await Promise.race([ended, sleep(END_MS, undefined, { ref: false })]);
      child.kill('SIGKILL');
      await ended;
    },
  };
  current = running;
  void ended.then(() => {
    if (current === running) current = undefined;
  });
  return running;
}

async function showAs(process: number, ended: Promise<unknown>): Promise<ShownWindows | undefined> {
  const { ShownWindows } = await import('../system/shown-windows.ts');
  const shown = await ShownWindows.of(process, 'Corvelane');
  void ended.then(() => shown?.end());
  return shown;
}

function windowFlags(address: string, { width, height, x, y }: Partial<Box> = {}): string[] {
  return [
    ...(width && height ? [`--window-size=${width},${height}`] : []),
    ...(x !== undefined && y !== undefined ? [`--window-position=${x},${y}`] : []),
    `--app=${address}`,
  ];
}

async function firstTarget(targets: Targets, ended: Promise<unknown>, errors: Readable): Promise<Target> {
  let said = '';
  errors.setEncoding('utf8').on('data', (text: string) => (said = (said + text).slice(-2000)));
  const target = await Promise.race([targets.next(), ended, sleep(START_MS, undefined, { ref: false })]);
  if (isTarget(target)) return target;
  if (/\bdisplay\b|X server/i.test(said)) throw noDisplay();
  const reason = said.trim().split('\n').at(-1);
  throw new DesktopError(
    'browser-failed',
    `The browser that draws Corvelane's window did not start: ${reason || 'no reason given'}.`,
  );
}

const isTarget = (value: unknown): value is Target => typeof value === 'object' && value !== null && 'session' in value;
