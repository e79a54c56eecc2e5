import { pageScript, type AppWindow, type BrowserHost, type Placement } from '@corvelane/desktop';
import { patchPointer, type AppPointerFile } from '../files/app-pointer.ts';
import { USUAL_SIZE } from './first-place.ts';
import { isOnScreen } from './on-screen.ts';
import { PALE_BACKGROUND } from './startup-background.ts';

const SMALLEST = { width: 760, height: 480 };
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
  const window = await browser.openWindow({
    ...(remembered && { placement: await reachable(remembered, browser) }),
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

async function reachable(remembered: Placement, browser: BrowserHost): Promise<Placement> {
  const displays = await browser.displays();
  const [main] = displays;
  if (!main || isOnScreen(remembered, displays)) return remembered;
  const { width, height } = USUAL_SIZE;
  const [x, y] = [main.x + (main.width - width) / 2, main.y + (main.height - height) / 2];
  return { ...USUAL_SIZE, x: Math.max(main.x, Math.round(x)), y: Math.max(main.y, Math.round(y)), maximized: false };
}

function rememberPlacement(window: AppWindow, pointer: AppPointerFile): void {
  let waiting: ReturnType<typeof setTimeout> | undefined;
  const save = (): void => {
    clearTimeout(waiting);
    waiting = undefined;
    patchPointer(pointer, { window: window.placement() });
  };
  window.onPlacement(() => {
    clearTimeout(waiting);
    waiting = setTimeout(save, SAVE_DELAY_MS).unref();
  });
  window.onClosed(() => waiting && save());
}
