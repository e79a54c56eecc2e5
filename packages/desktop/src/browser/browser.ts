import { launchBrowser } from './browser-process.ts';
import { accessOf } from '../origin/origin-access.ts';
import type { Origin } from '../origin/origin.ts';
import type { Box } from '../window/placement.ts';
import { prepareProfile } from './profile.ts';
import type { Target } from './targets.ts';
import type { AppWindow, WindowOptions } from '../window/window.ts';

interface BrowserOptions {
  origin: Origin;
  /** The browser's own folder; nothing of a person's other browsers is touched. */
  profileFolder: string;
  /** Where the first window will be and what colour it has, so that it opens there and so. */
  first?: Partial<Box> & { background?: string };
  headless?: boolean;
  /** Lets every local program drive the windows: for tests only. 0 takes a free port, told in the profile folder. */
  testPort?: number;
  program?: string;
}

/** The browser behind all windows. It ends with the last of them. */
export interface BrowserHost {
  readonly version: string;
  darkMode(): Promise<boolean>;
  /** Their places for windows, without the desktop's own bars. None where the browser shows nothing. */
  displays(): Promise<readonly Box[]>;
  openWindow(options: WindowOptions): Promise<AppWindow>;
  readonly ended: Promise<{ code: number | null }>;
  end(): Promise<void>;
}

interface Screen {
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
}

/** Fails with a DesktopError where there is no browser or no display. */
export async function startBrowser(options: BrowserOptions): Promise<BrowserHost> {
  const { origin, profileFolder, first: { background, ...box } = {}, ...launch } = options;
  const access = accessOf(origin);
  const startAddress = (colour: string): string => `${access.startAddress}?background=${encodeURIComponent(colour)}`;
  const profile = await prepareProfile(profileFolder);
  // The browser takes longest, so what windows need is loaded while it comes up.
  const launching = launchBrowser({ ...launch, profile, box, address: startAddress(background ?? '') });
  const [browser, { openAppWindow }] = await Promise.all([launching, import('../window/open-window.ts')]);
  const { product } = await browser.devTools.send<{ product: string }>('Browser.getVersion');
  let unused: Target | undefined = browser.first;

  const ask = async <Result>(method: string, params?: object): Promise<Result> => {
    const page = browser.anyPage();
    if (!page) throw new Error('The browser has no window any more.');
    return page.session.send<Result>(method, params);
  };
  return {
    version: product.replace(/^.*\//, ''),
    ended: browser.ended,
    end: () => browser.end(),
    async darkMode() {
      const expression = `matchMedia('(prefers-color-scheme: dark)').matches`;
      return (await ask<{ result: { value: boolean } }>('Runtime.evaluate', { expression })).result.value;
    },
    async displays() {
      if (browser.headless) return [];
      const { screenInfos } = await ask<{ screenInfos: Screen[] }>('Emulation.getScreenInfos');
      return screenInfos.map((screen) => ({
        x: screen.availLeft,
        y: screen.availTop,
        width: screen.availWidth,
        height: screen.availHeight,
      }));
    },
    async openWindow(wanted) {
      const target = unused ?? (await browser.open(startAddress(wanted.background), wanted.placement));
      unused = undefined;
      return openAppWindow(browser, target, access, wanted);
    },
  };
}
