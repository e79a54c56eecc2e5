import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { DesktopError } from '@corvelane/desktop/desktop-error';
import { findBrowser } from '@corvelane/desktop/browser/find-browser';
import { findProgram } from '@corvelane/desktop/browser/programs';

/** The browser's program. Where there is none, one is installed if nobody has to be asked for that. */
export async function findOrInstallBrowser(): Promise<string> {
  try {
    return findBrowser();
  } catch (error) {
    const missing = error instanceof DesktopError && error.code === 'no-browser' && !process.env['CHROME_BIN'];
    const apt = missing && process.getuid?.() === 0 ? findProgram(['apt-get']) : undefined;
    if (!apt) throw error;
    console.info('Corvelane draws its window with Chromium, which is being installed now.');
    await run(apt, ['update']);
    await run(apt, ['install', '--yes', '--no-install-recommends', 'chromium']);
    return findBrowser(); // whatever went wrong, this says what is needed
  }
}

async function run(program: string, args: readonly string[]): Promise<void> {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive', DEBCONF_NOWARNINGS: 'yes' };
  await once(spawn(program, args, { env, stdio: ['ignore', 'ignore', 'inherit'] }), 'close');
}
