// The first steps, up to the browser's own start. The rest of the shell is loaded while the browser comes up, so this
// and what it imports stay small.
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { startBrowser, type BrowserHost } from '@corvelane/desktop/browser/browser';
import type { Child } from '@corvelane/desktop/ports/child';
import { requireDisplay } from '@corvelane/desktop/browser/find-browser';
import { claimInstance, type Claim } from '@corvelane/desktop/system/instance';
import { openOrigin, type Origin } from '@corvelane/desktop/origin/origin';
import { Ending } from '@corvelane/shared/ending';
import { startEngine } from '../engine/start-engine.ts';
import { keepLog, logFilePath } from '../log/log-file.ts';
import { firstPlace } from '../window/first-place.ts';
import { findOrInstallBrowser } from './find-or-install-browser.ts';
import { userDataFolder } from './folders.ts';
import { APP_FOLDER, appDisplayName, isPackaged } from './identity.ts';
import { readLaunch, type Launch } from './launch.ts';
import { type ProgramPath, rememberedPath } from './remembered-path.ts';

/** What is there before the rest of the shell. */
export interface Beginning {
  launch: Launch;
  userData: string;
  claim: Claim;
  origin: Origin;
  browser: Promise<BrowserHost>;
  programPath: ProgramPath;
  ending: Ending;
  engineScript: string;
  /** Loads its code meanwhile. */
  engine: Promise<Child>;
  /** Hears of every later launch of the application. */
  onNextLaunch(hear: (args: readonly string[]) => void): void;
}

export async function start(engineScript = join(APP_FOLDER, 'src/workers/engine.ts')): Promise<void> {
  const launch = readLaunch(process.argv.slice(2), process.cwd());
  if (launch.selfTest) return (await import('../self-test/answer-self-test.ts')).answerSelfTest();
  const ending = new Ending();
  const userData = launch.userData ?? userDataFolder(appDisplayName(isPackaged));
  try {
    const beginning = await begin(launch, userData, ending, engineScript);
    if (!beginning) return;
    const { runShell } = await import('./run-shell.ts');
    await runShell(beginning);
  } catch (error) {
    if (ending.begun) return; // somebody wanted it to end before it had come up
    const { reportBootFailure } = await import('./boot-failure.ts');
    await reportBootFailure(error, launch, userData);
    process.exit(1);
  }
}

/** Null when the application runs already and has taken over what this launch wanted. */
async function begin(
  launch: Launch,
  userData: string,
  ending: Ending,
  engineScript: string,
): Promise<Beginning | null> {
  const early: (readonly string[])[] = [];
  let hearNext = (args: readonly string[]): void => void early.push(args);
  const hear = (args: readonly string[]): void => hearNext(args);
  const claim = await claimInstance(userData, launch.args, hear, () => ending.begun);
  if (!claim) return null;

  keepLog(logFilePath(userData));
  ending.add('instance', () => claim.release());
  if (!launch.headless) requireDisplay();
  const program = await findOrInstallBrowser();
  const origin = await openOrigin({
    uiFolder: join(APP_FOLDER, 'dist/renderer'),
    spareFolder: join(import.meta.dirname, '../window/pages'),
    preferredPort: portFor(userData),
  });
  ending.add('origin', () => origin.close());
  const browser = startBrowser({
    program,
    origin,
    profileFolder: join(userData, 'browser'),
    first: firstPlace(userData),
    headless: launch.headless,
    ...(launch.testPort !== undefined && !isPackaged && { testPort: launch.testPort }),
  });
  browser.catch(() => {}); // reported where the window is opened, which is a little later
  await setImmediate(); // the browser's process begins before the rest of the shell keeps this one busy
  const programPath = rememberedPath(join(userData, 'login-path'));
  const engine = programPath.known.then(() => startEngine(engineScript)); // it gets the path with its environment
  return {
    launch,
    userData,
    claim,
    origin,
    browser,
    programPath,
    ending,
    engineScript,
    engine,
    onNextLaunch(hear) {
      hearNext = hear;
      early.splice(0).forEach(hear);
    },
  };
}

/** The same at every start, because the browser keeps compiled scripts by address. Below those that systems give away. */
function portFor(userData: string): number {
  return 20_000 + (createHash('sha256').update(userData).digest().readUInt16BE() % 12_000);
}
