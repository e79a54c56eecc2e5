// Pictures of the application's screens in shots/, to lay beside the design.
//   npm run shots                         every screen, light and dark
//   npm run shots -- gallery cyber        the named screens and themes
import { findBrowser } from '@corvelane/desktop/find-browser';
import { mkdirSync } from 'node:fs';
import { chromium, type Page } from 'playwright-core';
import { buildGallery, serveGallery } from '../e2e/gallery-server.ts';

interface Screen {
  open(page: Page, theme: string): Promise<unknown>;
  /** The element that scrolls, for a picture as high as all it holds. */
  whole?: string;
}

await buildGallery();
const gallery = await serveGallery();

const screens: Record<string, Screen> = {
  gallery: { open: (page, theme) => page.goto(`${gallery.address}#${theme}`), whole: 'cvl-gallery' },
};
const plainThemes: Record<string, string> = { light: 'daylight', dark: 'night' };

const words = process.argv.slice(2);
const named = words.filter((word) => Object.hasOwn(screens, word));
const themes = words.filter((word) => !named.includes(word));

mkdirSync('shots', { recursive: true });
const browser = await chromium.launch({ executablePath: findBrowser() });
try {
  for (const theme of themes.length ? themes : Object.keys(plainThemes)) {
    for (const name of named.length ? named : Object.keys(screens)) {
      await shoot(name, screens[name]!, theme);
    }
  }
} finally {
  await browser.close();
  gallery.close();
}

async function shoot(name: string, screen: Screen, theme: string): Promise<void> {
  const page = await browser.newPage({ viewport: { width: 1280, height: 840 }, deviceScaleFactor: 2 });
  await screen.open(page, plainThemes[theme] ?? theme);
  await page.waitForLoadState('networkidle');
  for (let height = 0, known = -1; screen.whole && height !== known;) {
    known = height;
    height = await page.locator(screen.whole).evaluate((element) => element.scrollHeight);
    await page.setViewportSize({ width: 1280, height });
  }
  await showStates(page);
  const path = `shots/${name}-${theme}.png`;
  await page.screenshot({ path, animations: 'disabled' });
  console.log(path);
  await page.close();
}

/** Draws elements in the state that their `data-shown` names, as if the pointer or the focus were there. */
async function showStates(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page);
  await session.send('DOM.enable');
  await session.send('CSS.enable');
  const { root } = await session.send('DOM.getDocument');
  const { nodeIds } = await session.send('DOM.querySelectorAll', { nodeId: root.nodeId, selector: '[data-shown]' });
  const states = await page
    .locator('[data-shown]')
    .evaluateAll((all) => all.map((one) => one.getAttribute('data-shown')!));
  for (const [index, nodeId] of nodeIds.entries()) {
    await session.send('CSS.forcePseudoState', { nodeId, forcedPseudoClasses: states[index]!.split(' ') });
  }
}
