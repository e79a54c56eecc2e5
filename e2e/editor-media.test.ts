/*
 * Checks how pictures, embedded pages and link cards are drawn, selected, resized and edited in an
 * editor page. Requests for pictures are answered here and not by a network, and those with "slow"
 * in their address wait until the test calls deliver, so a test can look at the page before and
 * after an arrival. Each open replaces the editor, empties the list of opened addresses and holds
 * slow pictures back again. What the editor asks for or follows is written to that list in the
 * page.
 */
import type { Browser, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { openEditorPage } from './editor-page.ts';
import { launchBrowser } from './launch-browser.ts';

declare global {
  var opened: string[];
}

/**
 * The ending "invalid" is reserved and leads nowhere, so a request that missed the route below
 * would fail.
 */
const PICTURES = 'https://pictures.invalid/';
let browser: Browser;
let page: Page;
const problems: string[] = [];
/** Pictures named "slow…" come when this is called. */
let deliver: () => void;
let delivery: Promise<void>;

beforeAll(async () => {
  browser = await launchBrowser();
  page = await openEditorPage(browser);
  page.on('pageerror', (error) => problems.push(error.message));
  await page.route(`${PICTURES}**`, async (route) => {
    const url = route.request().url();
    if (url.includes('slow')) await delivery;
    // What is not an SVG is answered with a web page, which can't be drawn as a picture. This
    // stands for missing files and for addresses that lead to pages.
    if (!url.includes('.svg')) return route.fulfill({ contentType: 'text/html', body: '<title>Lamps</title>' });
    // The fixed size gives the natural width of 400 that the tests expect.
    const body =
      '<svg xmlns="http://www.w3.org/2000/svg" width="400" height="300"><rect width="400" height="300"/></svg>';
    return route.fulfill({ contentType: 'image/svg+xml', body });
  });
});
afterAll(() => browser?.close());
afterEach(() => expect(problems.splice(0)).toEqual([]));

/** The cursor starts at the end. */
async function open(initialText: string, readOnly = false): Promise<void> {
  // A promise runs its function at once, so deliver is set before the new editor can ask for a
  // picture.
  delivery = new Promise((resolve) => (deliver = resolve));
  await page.evaluate(
    ([text, pictures, forReading]) => {
      globalThis.editor?.destroy();
      globalThis.opened = [];
      globalThis.editor = createEditor({
        parent: document.querySelector('main')!,
        initialText: text,
        readOnly: forReading,
        resolveImage: (source) => pictures + source,
        // Only "Plan" exists; null for another target means that there is no such page.
        resolveEmbed: async (target) => (target === 'Plan' ? '---\na: b\n---\n\nFirst the [lamp](lamp.md)' : null),
        async resolveLinkMeta(url) {
          // The word "asked" tells a lookup for a card from a link that was followed.
          opened.push(`asked ${url}`);
          return { title: 'All lamps', description: null, siteName: 'Shop', image: null };
        },
        onLinkClick: (url) => opened.push(url),
        onWikiLinkClick: (target) => opened.push(target),
      });
      editor.view.dispatch({ selection: { anchor: editor.view.state.doc.length }, scrollIntoView: true });
      editor.view.focus();
    },
    [initialText, PICTURES, readOnly] as const,
  );
}
const text = (): Promise<string> => page.evaluate(() => editor.view.state.doc.toString());
const keys = async (...names: string[]): Promise<void> => {
  for (const name of names) await page.keyboard.press(name);
};
const picture = () => page.locator('.cvl-image img');
const width = () => picture().evaluate((image) => image.getBoundingClientRect().width);
const cursorTop = () => page.evaluate(() => editor.view.coordsAtPos(editor.view.state.selection.main.head)!.top);
const TEXT = 'Before\n\n![The lamp](lamp.svg)\n\nAfter';

test('a pressed picture is what keys act on, and one step brings it back', async () => {
  await open(TEXT);
  await picture().click();
  await keys('Delete');
  // Only the picture's own text goes; the two line breaks on either side stay.
  expect(await text()).toBe('Before\n\n\n\nAfter');
  await keys('Control+z');
  expect(await text()).toBe(TEXT);
});

test('a picture is resized by its handle, with the pointer and by keyboard', async () => {
  await open(TEXT);
  await picture().click();
  const handle = page.getByRole('slider');
  // Measured once for both drags, which works because the first leaves the picture as it is.
  const { x, y } = (await handle.boundingBox())!;
  const drag = async (by: number): Promise<void> => {
    await handle.hover();
    await page.mouse.down();
    await page.mouse.move(x + 6 + by, y + 6, { steps: 3 });
    await page.mouse.up();
  };
  // A press without a move must not write a width into the text.
  await drag(0);
  expect(await text()).toBe(TEXT);
  // 400 less 100 gives 300, which is written behind the description as "lamp|300".
  await drag(-100);
  expect(await text()).toBe(TEXT.replace('lamp]', 'lamp|300]'));
  expect(await width()).toBe(300);
  // Two presses widen the picture from 300 to 320.
  await handle.press('ArrowRight');
  await handle.press('ArrowRight');
  expect(await text()).toBe(TEXT.replace('lamp]', 'lamp|320]'));
  // Three undos cover the drag and the two presses.
  await keys('Escape', 'Control+z', 'Control+z', 'Control+z');
  expect(await text()).toBe(TEXT);
});

test('keys select a picture and lead to its source, which shows until the cursor leaves it', async () => {
  await open(TEXT);
  // Two steps down lead from "Before" over the blank line to the picture, Shift with the arrow
  // selects it, and Tab goes on to its button.
  await keys('Control+Home', 'ArrowDown', 'ArrowDown', 'Shift+ArrowRight', 'Tab');
  await page.getByRole('button', { name: 'Edit as markdown' }).press('Enter');
  expect(await picture().count()).toBe(0);
  // The cursor starts before the source, so two steps pass "![" and the words land in the
  // description.
  await keys('ArrowRight', 'ArrowRight');
  await page.keyboard.type('My: ');
  expect(await text()).toBe(TEXT.replace('[', '[My: '));
  await keys('Control+End');
  await page.getByText('My: The lamp').waitFor();
  expect(await picture().count()).toBe(1);
});

test('a picture that arrives late does not move the line that somebody writes', async () => {
  // The picture stands above the written line, so its arrival would push that line down if the
  // scroll position did not make up for it.
  await open(`${'Line\n\n'.repeat(30)}![](slow-first.svg)\n\nWriting`);
  const before = await cursorTop();
  deliver();
  await expect.poll(width).toBe(400);
  // Zero digits allow a difference of less than half a pixel.
  await expect.poll(cursorTop).toBeCloseTo(before, 0);
});

test('a picture that was shown before has its place before it arrives', async () => {
  const show = (): Promise<void> => open('![](slow-again.svg)\n\nAfter');
  await show();
  deliver();
  await expect.poll(width).toBe(400);
  // Opening again holds the same picture back once more, yet it must already take up 400 pixels
  // before deliver is called.
  await show();
  const before = await cursorTop();
  expect(await width()).toBe(400);
  deliver();
  await expect.poll(() => picture().evaluate((image: HTMLImageElement) => image.complete)).toBe(true);
  expect(await cursorTop()).toBe(before);
});

test('an address that is no picture becomes a card for the page that it leads to', async () => {
  const card = page.getByRole('link', { name: 'All lamps' });
  // The list is emptied by each open. The first round expects a lookup and the click, the second
  // the click alone, as the answer is kept from one editor to the next.
  for (const asked of [[`asked ${PICTURES}lamps`], []]) {
    await open(`![](${PICTURES}lamps)\n\nEnd`);
    await card.click();
    expect(await page.evaluate(() => opened)).toEqual([...asked, `${PICTURES}lamps`]);
  }
  // The card joins the title with the site's name and the host taken from the address.
  expect(await card.textContent()).toBe('All lampsShop · pictures.invalid');
});

test('what is missing says so', async () => {
  // One case each for a picture, a media file and a page. The first names its description, the
  // second its full address.
  await open('![The lamp](gone.png)\n\n![[gone.mp4]]\n\n![[Nowhere]]\n\nEnd');
  await page.getByText('Missing image: The lamp').click();
  await page.getByRole('button', { name: 'Edit as markdown' }).click();
  await page.getByText('![The lamp](gone.png)').waitFor();
  await page.getByText(`Missing media: ${PICTURES}gone.mp4`).waitFor();
  await page.getByText('This page does not exist yet.').waitFor();
});

test('an embedded page is read and followed, and keys in it change nothing', async () => {
  const source = '![[Plan]]\n\nEnd';
  await open(source);
  await page.getByText('First the').waitFor();
  await page.getByRole('button', { name: 'Plan' }).press('Enter');
  await page.getByRole('link', { name: 'lamp' }).press('Enter');
  // A press in the embedded text must not put the cursor where Backspace, Enter or a letter would
  // change the page around it.
  await page.getByText('First the').click();
  await keys('Backspace', 'Enter', 'x');
  expect(await page.evaluate(() => opened)).toEqual(['Plan', 'lamp.md']);
  expect(await text()).toBe(source);
});

test('a page for reading has pictures that cannot be changed', async () => {
  await open(TEXT, true);
  await picture().click();
  expect(await page.locator('.cvl-image-selected').count()).toBe(0);
});
