/*
 * Works the editor of a served gallery page as a reader would, through its toolbars, menus, hover
 * buttons and keys, and checks what the page then shows. One server, one browser and one page
 * serve all the tests, and the page is loaded anew before each, so edits don't carry over. The
 * locator helpers look the element up again at each use, which matters because the editor redraws
 * its cells and bars. Page and console errors gather in one shared list that has to be empty after
 * each test.
 */
import type { Browser, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { serveGallery } from './gallery-server.ts';
import { launchBrowser } from './launch-browser.ts';

let gallery: Awaited<ReturnType<typeof serveGallery>>;
let browser: Browser;
let page: Page;
const failures: string[] = [];

beforeAll(async () => {
  gallery = await serveGallery();
  browser = await launchBrowser();
  page = await browser.newPage({ viewport: { width: 1280, height: 840 }, locale: 'en-US', reducedMotion: 'reduce' });
  page.on('pageerror', (error) => failures.push(error.message));
  page.on('console', (message) => message.type() === 'error' && failures.push(message.text()));
});
afterAll(async () => {
  // The optional calls let this run when the setup failed before there was a browser or a gallery.
  await browser?.close();
  gallery?.close();
});
beforeEach(async () => {
  await page.goto(gallery.address);
  await editor().waitFor({ timeout: 30_000 });
});
// Taking the entries out while comparing them keeps one test's errors from failing the next one
// too.
afterEach(() => expect(failures.splice(0)).toEqual([]));

const editor = () => page.locator('cvl-gallery-editor');
const cell = (name: string) => editor().getByRole('cell', { name, exact: true });
const button = (name: string) => editor().getByRole('button', { name, exact: true });
const line = (words: string) => editor().locator('.cm-line', { hasText: words });
/**
 * A button or field answers with its label, a cell without one with its text.
 */
const focused = (): Promise<string | null> =>
  page.evaluate(() => document.activeElement!.ariaLabel ?? document.activeElement!.textContent);
const keys = async (...names: string[]): Promise<void> => {
  for (const name of names) await page.keyboard.press(name);
};
const header = (): Promise<string[]> => editor().getByRole('columnheader').allInnerTexts();

test('the bar of a table offers what its cell allows, by keyboard too', async () => {
  await editor().getByRole('columnheader', { name: 'Channel' }).click();
  // Disabled buttons are left out, which is how the limits of a cell show: the first column is not
  // offered a move to the left.
  const offered = () =>
    editor()
      .getByRole('toolbar', { name: 'Table' })
      .locator('button:enabled')
      .evaluateAll((all) => all.map(({ ariaLabel }) => ariaLabel));
  await expect
    .poll(offered)
    .toEqual([
      'Insert a row below this one',
      'Insert a column to the left',
      'Insert a column to the right',
      'Move this column right',
      'Delete this column',
      'Align this column left',
      'Center this column',
      'Align this column right',
      'Edit as Markdown',
      'Delete the whole table',
    ]);
  // Alt+F10 goes to the first enabled button, and three steps right lead from "Insert a row below
  // this one" to "Move this column right".
  await keys('Alt+F10', 'ArrowRight', 'ArrowRight', 'ArrowRight', 'Enter');
  await expect.poll(header).toEqual(['Who', 'Channel', 'When', 'Cost']);
  await expect.poll(focused).toBe('Channel');
  await button('Center this column').click();
  await expect.poll(() => button('Center this column').getAttribute('aria-pressed')).toBe('true');
  await button('Center this column').click();
  await expect.poll(() => button('Center this column').getAttribute('aria-pressed')).toBe('false');
  // One undo each for the move, the centering and its removal.
  await keys('Control+z', 'Control+z', 'Control+z');
  await expect.poll(header).toEqual(['Channel', 'Who', 'When', 'Cost']);

  await button('Edit as Markdown').click();
  await line('| Channel | Who |').waitFor();
  // The table is drawn again once the cursor has left its source, and the next step needs its
  // cells.
  await keys('ArrowUp');
  await cell('Mara').hover();
  await button('Delete the whole table').click();
  await cell('Mara').waitFor({ state: 'detached' });
});

test('a selection is formatted and coloured above it', async () => {
  // The point lies within the first word, so the double click selects "Dusk".
  await line('Dusk goes').dblclick({ position: { x: 20, y: 12 } });
  await keys('Alt+F10', 'ArrowRight', 'Enter');
  await editor().locator('.cvl-emphasis', { hasText: 'Dusk' }).waitFor();
  await expect.poll(() => button('Italic').getAttribute('aria-pressed')).toBe('true');
  await button('Highlight').click();
  await page.getByRole('menuitemradio', { name: 'Red' }).click();
  await editor().locator('.cvl-highlight-red').waitFor();
  await button('Highlight').click();
  await expect.poll(() => page.getByRole('menuitemradio', { checked: true }).innerText()).toBe('Red');
  await page.getByRole('menuitem', { name: 'Remove highlight' }).click();
  await editor().locator('.cvl-highlight-red').waitFor({ state: 'detached' });
});

test('a link is pointed elsewhere and taken off, in a cell as well', async () => {
  await cell('Newsletter').click();
  await keys('End');
  await page.keyboard.type(' [[Press kit]]');
  // One step back from the end puts the cursor inside the link, which brings up its buttons.
  await keys('ArrowLeft');
  await button('Edit').click();
  await expect.poll(focused).toBe('Link address');
  // Nothing is cleared first: the old address has to be selected when the field opens, or "Shop
  // page" would be added to "Press kit".
  await page.keyboard.type('Shop page');
  await keys('Enter');
  await expect.poll(focused).toBe('Newsletter [[Shop page]]');
  await button('Edit').click();
  await expect.poll(focused).toBe('Link address');
  // Escape gives the focus back to the cell and leaves the address as it was.
  await keys('Escape');
  await expect.poll(focused).toBe('Newsletter [[Shop page]]');
  await button('Unlink').click();
  await cell('Newsletter Shop page').waitFor();
});

test('a heading gives a link to itself, and a block its source', async () => {
  await line('Launch plan').hover();
  await editor().getByTitle('Copy a link to this heading').first().click();
  await expect.poll(() => editor().getByRole('status').innerText()).toBe('Launch plan');
  await editor().locator('.cvl-math-block').hover();
  await button('Edit this block').last().click();
  await line('$$').waitFor();
});
