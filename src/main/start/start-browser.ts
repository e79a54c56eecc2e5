/*
 * Tries to start the browser, and after a 'no-browser' error installs Chromium through apt-get and
 * tries once more. An error from the second try goes to the caller as it is.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { startBrowser, type BrowserHost, type BrowserOptions } from '@corvelane/desktop/browser';
import { DesktopError } from '@corvelane/desktop/desktop-error';
import { requireDisplay } from '@corvelane/desktop/find-browser';
import { findProgram } from '@corvelane/desktop/programs';

/** Starts the browser, and installs one first where none is found and nobody has to be asked. */
export async function startBrowserAnywhere(options: BrowserOptions): Promise<BrowserHost> {
  try {
    return await startBrowser(options);
  } catch (error) {
    const missing = error instanceof DesktopError && error.code === 'no-browser';
    // Where CHROME_BIN names a program, nothing is installed in its place.
    if (!missing || process.env['CHROME_BIN']) throw error;
    // Comes before the installation, so a failure here leaves the system unchanged.
    if (!options.headless) requireDisplay();
    if (!(await installBrowser())) throw error;
    return startBrowser(options);
  }
}

async function installBrowser(): Promise<boolean> {
  // Windows has no getuid, so the comparison fails there and nothing is installed.
  const apt = process.getuid?.() === 0 ? findProgram(['apt-get']) : undefined;
  if (!apt) return false;
  console.info('Corvelane draws its window with Chromium, which is being installed now.');
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  const run = async (...args: string[]): Promise<number> => {
    // The code is null after a signal, which does not count as success below.
    const [code] = (await once(spawn(apt, args, { env, stdio: ['ignore', 'ignore', 'inherit'] }), 'close')) as [number];
    return code;
  };
  await run('update'); // one broken source among many does not matter
  return (await run('install', '--yes', '--no-install-recommends', 'chromium')) === 0;
}
