import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { openApp } from '../running-app.ts';
import { median, verdict } from './figure.ts';

declare global {
  var untilDrawn: Promise<number>;
}

const ROUNDS = 3;
const MOST_MS = 1000;

/** Notes how long it is from the next click to the end of the frame that has the drawing with its own letters. */
function watchWhiteboard(): void {
  globalThis.untilDrawn = new Promise((resolve) => {
    let clicked = 0;
    addEventListener('pointerdown', ({ timeStamp }) => (clicked = timeStamp), { capture: true, once: true });
    const drawn = new MessageChannel();
    drawn.port1.onmessage = () => resolve(performance.now() - clicked);
    const hasLetters = (): boolean =>
      Array.from(document.fonts).some(({ family, status }) => family.includes('Excalifont') && status === 'loaded');
    const context = CanvasRenderingContext2D.prototype;
    // oxlint-disable-next-line typescript/unbound-method
    context.drawImage = new Proxy(context.drawImage, {
      apply(draw, on: CanvasRenderingContext2D, what) {
        if (on.canvas.matches('.static') && hasLetters()) requestAnimationFrame(() => drawn.port2.postMessage(null));
        Reflect.apply(draw, on, what);
      },
    });
  });
}

async function clickToDrawing(page: Page): Promise<number> {
  const row = (name: string) => page.getByRole('treeitem', { name, exact: true });
  await page.getByRole('button', { name: 'Home', exact: true }).click();
  if ((await row('Launch').getAttribute('aria-expanded')) !== 'true') await row('Launch').click();
  await row('Stand layout').waitFor();
  // As long as a person looks at the window before choosing.
  await page.waitForTimeout(1000);
  if (await page.evaluate(() => Array.from(document.fonts).some(({ family }) => family.includes('Excalifont')))) {
    throw new Error('The whiteboard was loaded before a canvas was asked for.');
  }
  await page.evaluate(watchWhiteboard);
  await row('Stand layout').click();
  const ms = await page.evaluate(() => untilDrawn);
  // The next start must not come back to the canvas by itself.
  await page.keyboard.press('Control+w');
  await page.locator('cvl-canvas-view').waitFor({ state: 'detached' });
  return ms;
}

async function afterStart(folder: string): Promise<number> {
  const app = await openApp({ folder });
  try {
    return await clickToDrawing(app.page);
  } finally {
    await app.close();
  }
}

function show(name: string, times: readonly number[]): string {
  const ms = median(times);
  const spread = `${Math.min(...times).toFixed(0)} to ${Math.max(...times).toFixed(0)}`;
  return `${verdict(ms <= MOST_MS)} ${name}: ${ms.toFixed(0)} ms, ${spread} (at most ${MOST_MS})`;
}

/** From the click on a canvas in the sidebar to its drawing, when the window has not loaded the whiteboard yet. */
export async function measureCanvas(): Promise<string[]> {
  const [first, later]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    const folder = mkdtempSync(join(tmpdir(), 'corvelane-'));
    try {
      first.push(await afterStart(folder));
      later.push(await afterStart(folder));
    } finally {
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    }
  }
  return [show('the very first canvas', first), show('the first canvas of a later start', later)];
}
