/*
 * Finds the executable of the browser that draws the windows, and checks that Linux has a display
 * for them. An explicit setting wins over the PATH, and the PATH over fixed installation folders.
 * Both checks take the environment and platform as parameters and report failure by throwing a
 * `DesktopError`.
 */
import { DesktopError } from '../desktop-error.ts';
import { findProgram, isProgram } from './programs.ts';

type Environment = Readonly<Record<string, string | undefined>>;

/**
 * In order of preference: `findProgram` tries one name in all folders before the next, so
 * `chromium` in the last folder beats `google-chrome` in the first.
 */
const NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge',
  'brave-browser',
];
/** How systems install it, by a program that only they have. */
const INSTALLERS = [
  ['snap', 'sudo snap install chromium'],
  ['apt-get', 'sudo apt install chromium'],
  ['dnf', 'sudo dnf install chromium'],
  ['pacman', 'sudo pacman -S chromium'],
  ['zypper', 'sudo zypper install chromium'],
  ['brew', 'brew install --cask google-chrome'],
  ['winget.exe', 'winget install Google.Chrome'],
] as const;
const MAC_APPS = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser'];
const WINDOWS_PLACES = ['Google\\Chrome\\Application\\chrome.exe', 'Microsoft\\Edge\\Application\\msedge.exe'];

/** The Chromium that draws the windows: the one that CHROME_BIN names, else the first on the PATH or in a usual place. */
export function findBrowser(env: Environment = process.env, platform: NodeJS.Platform = process.platform): string {
  // An empty value counts as unset. A wrong one throws instead of falling back, so a mistyped path
  // does not quietly start another browser.
  if (env['CHROME_BIN']) {
    if (isProgram(env['CHROME_BIN'])) return env['CHROME_BIN'];
    throw new DesktopError('no-browser', `CHROME_BIN names ${env['CHROME_BIN']}, which is not a program.`);
  }
  const found = findProgram(NAMES, env['PATH']) ?? usualPlaces(env, platform).find(isProgram);
  if (found) return found;
  // The first row wins: with both `snap` and `apt-get` on the PATH, the advice is the snap
  // command.
  const by = INSTALLERS.find(([program]) => findProgram([program], env['PATH']));
  throw new DesktopError(
    'no-browser',
    by
      ? `Corvelane draws its window with Chromium: install it with "${by[1]}" and start Corvelane again.`
      : 'Corvelane draws its window with Chromium or Google Chrome; install one of them and start Corvelane again.',
  );
}

export function requireDisplay(env: Environment = process.env, platform: NodeJS.Platform = process.platform): void {
  // One of the two variables is enough, and an empty one counts as missing.
  if (platform === 'linux' && !env['DISPLAY'] && !env['WAYLAND_DISPLAY']) throw noDisplay();
}

export const noDisplay = (): DesktopError =>
  new DesktopError(
    'no-display',
    'Corvelane found no display to show its window on; start it from a desktop session, or with xvfb-run.',
  );

function usualPlaces(env: Environment, platform: NodeJS.Platform): string[] {
  if (platform === 'darwin') {
    return ['/Applications', `${env['HOME'] ?? ''}/Applications`].flatMap((folder) =>
      MAC_APPS.map((name) => `${folder}/${name}.app/Contents/MacOS/${name}`),
    );
  }
  if (platform === 'win32') {
    // An unset variable adds no paths; each one that is set adds Chrome before Edge.
    return ['LOCALAPPDATA', 'ProgramFiles', 'ProgramFiles(x86)'].flatMap((name) =>
      env[name] ? WINDOWS_PLACES.map((place) => `${env[name]}\\${place}`) : [],
    );
  }
  return ['/usr/lib/chromium/chromium', '/opt/google/chrome/chrome', '/snap/bin/chromium'];
}
