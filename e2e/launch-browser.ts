import { findBrowser } from '@corvelane/desktop/browser/find-browser';
import { type Browser, chromium } from 'playwright-core';

/** A browser for parts of the window that need no shell. */
export const launchBrowser = (): Promise<Browser> =>
  chromium.launch({
    executablePath: findBrowser(),
    // The address bar's lists are pages of their own, which take seconds to load though nobody sees them.
    args: ['--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,PreloadTopChromeWebUI'],
  });
