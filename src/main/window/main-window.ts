/*
 * Opens the main window where it was last and keeps that place up to date. The pointer file gives
 * the remembered box and colour, the box is fitted to the present displays, and the browser opens
 * the window with the result. From then on, changes of placement flow back into the same pointer
 * file.
 */
import { pageScript, type AppWindow, type BrowserHost, type Placement } from '@corvelane/desktop';
import { patchPointer, type AppPointerFile } from '../files/app-pointer.ts';
import { USUAL_SIZE } from './first-place.ts';
import { PALE_BACKGROUND } from './startup-background.ts';
import { withinScreen } from './within-screen.ts';

const SMALLEST = { width: 760, height: 480 };
/** Beyond every display. */
const NOWHERE = { x: -1e6, y: -1e6 };
const SAVE_DELAY_MS = 600;
const BRIDGE = new URL('../../../bridge/page-bridge.ts', import.meta.url);
const VIDEO_PLAYERS = [
  'https://www.youtube.com/',
  'https://www.youtube-nocookie.com/',
  'https://player.vimeo.com/',
  'https://www.loom.com/',
];

export const bridgeScript = (): string => pageScript(BRIDGE, 'openBridge');

export async function openMainWindow(
  browser: BrowserHost,
  pointer: AppPointerFile,
  bridgeScript: string,
  mayLeave: () => Promise<boolean>,
): Promise<AppWindow> {
  const { window: remembered, startupBackground } = pointer.read();
  const placement = await visible(remembered, browser);
  const window = await browser.openWindow({
    ...(placement && { placement }),
    smallest: SMALLEST,
    background: startupBackground ?? PALE_BACKGROUND,
    bridgeScript,
    mayLeave,
    selfReferring: VIDEO_PLAYERS,
  });
  rememberPlacement(window, pointer);
  window.onMessage((level, text) => (level === 'error' ? console.error : console.warn)(`window: ${text}`));
  return window;
}

/** Where the window was, as far as the displays of today allow; the first one comes to the middle. */
async function visible(remembered: Placement | undefined, browser: BrowserHost): Promise<Placement | undefined> {
  const displays = await browser.displays();
  // With no display to fit against, the remembered box is used as it is; if there is none either,
  // the window opens without a placement.
  if (displays.length === 0) return remembered;
  const { maximized, ...box } = remembered ?? { ...USUAL_SIZE, ...NOWHERE, maximized: false };
  return { ...withinScreen(box, displays), maximized };
}

function rememberPlacement(window: AppWindow, pointer: AppPointerFile): void {
  let waiting: ReturnType<typeof setTimeout> | undefined;
  const save = (): void => {
    clearTimeout(waiting);
    // Marks that nothing is pending, so closing the window does not write the same placement
    // again.
    waiting = undefined;
    patchPointer(pointer, { window: window.placement() });
  };
  window.onPlacement(() => {
    clearTimeout(waiting);
    // Each change restarts the wait: changes at 0 and 400 ms lead to one save at 1000 ms. The
    // timer does not keep the process alive.
    waiting = setTimeout(save, SAVE_DELAY_MS).unref();
  });
  // A change still waiting for its delay is saved now instead of being lost.
  window.onClosed(() => waiting && save());
}
