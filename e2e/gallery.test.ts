/*
 * Drives a served gallery of the interface in one browser page and checks accessibility, colours,
 * scrolling and tab widths there. The server, browser and page live for the whole run, so the
 * tests start with `open`, which drops what the test before has left. State is read through
 * `expect.poll` where the page settles some time after an action.
 */
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { BUILT_IN_THEMES } from '../src/renderer/app/theme/built-in-themes.ts';
import { barriers } from './barriers.ts';
import { serveGallery } from './gallery-server.ts';
import { launchBrowser } from './launch-browser.ts';

let gallery: Awaited<ReturnType<typeof serveGallery>>;
let browser: Browser;
let page: Page;

beforeAll(async () => {
  gallery = await serveGallery();
  browser = await launchBrowser();
  page = await browser.newPage({ viewport: { width: 1280, height: 840 }, reducedMotion: 'reduce' });
});
afterAll(async () => {
  await browser?.close();
  gallery?.close();
});

/**
 * Going to an address that differs in its hash alone keeps the document, so the reload is what
 * gives the test a fresh page in the theme asked for.
 */
const open = async (theme: string) => {
  await page.goto(`${gallery.address}#${theme}`);
  await page.reload();
  await page.getByRole('heading', { name: 'Conversation' }).waitFor();
};

test.each(['daylight', 'night'])('everyone can use the kit in %s', async (theme) => {
  await open(theme);
  // The editor's controls get their names only once they are drawn.
  await expect.poll(() => barriers(page), { timeout: 40_000 }).toEqual([]);
});

test('text stands out in every theme', async () => {
  await open('daylight');
  for (const { label } of BUILT_IN_THEMES) {
    const link = page.getByRole('link', { name: label, exact: true });
    await link.click();
    // The theme has to be in force before colours are measured, or the contrast of the one before
    // would be checked under this label.
    await expect.poll(() => link.getAttribute('aria-current')).toBe('true');
    expect(await barriers(page, undefined, ['color-contrast']), label).toEqual([]);
  }
});

test('a growing text is followed until the person scrolls up, and again from its end', async () => {
  await open('daylight');
  const log = page.getByRole('log');
  const grow = async (): Promise<void> => {
    // `nth` counts from zero: with 3 lines there, `nth(3)` is the new one.
    const lines = await log.locator('p').count();
    await page.getByRole('button', { name: 'Add a line' }).click();
    await log.locator('p').nth(lines).waitFor();
  };
  const fromEnd = () => log.evaluate((box) => Math.round(box.scrollHeight - box.scrollTop - box.clientHeight));
  for (let line = 0; line < 8; line++) await grow();
  await expect.poll(fromEnd).toBe(0);

  await log.hover();
  await page.mouse.wheel(0, -60);
  await page.getByText('Stays where it is').waitFor();
  await grow();
  // 60 pixels scrolled up and 20 of the new line below.
  await expect.poll(fromEnd).toBe(80);

  await log.evaluate((box) => box.scrollTo(0, box.scrollHeight));
  await page.getByText('Follows the end').waitFor();
  await grow();
  await expect.poll(fromEnd).toBe(0);
});

test('tabs lose their words when they no longer fit, not before', async () => {
  await open('daylight');
  const strip = page.getByRole('tablist', { name: 'Right panel' });
  const full = await strip.evaluate((element) => {
    element.style.width = 'max-content';
    return Math.ceil(element.getBoundingClientRect().width);
  });
  // `missing` is how many pixels the strip falls short: at a full width of 400, `collapsed(3)`
  // sets 397.
  const collapsed = (missing: number) =>
    strip.evaluate(async (element, width) => {
      element.style.width = `${width}px`;
      // The observer of the strip's size reports before the second frame.
      for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
      return element.dataset['collapsed'] === 'true';
    }, full - missing);
  // `full` is rounded up, so one pixel less can be mere rounding and has to keep the words.
  expect([await collapsed(1), await collapsed(3)]).toEqual([false, true]);
  await page.getByRole('tab', { name: 'History' }).click();
  expect([await collapsed(3), await collapsed(0)]).toEqual([true, false]);
});
