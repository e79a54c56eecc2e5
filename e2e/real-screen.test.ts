/*
 * Sends keys and clicks through xdotool to the application's window on a display of its own, and
 * compares what arrives in the page, in the files and in the list of windows. The tests share one
 * application and one display and depend on their order: the second types into the page that the
 * first opened, and the third begins with the Russian layout that the first set. Without the
 * programs for such a display, nothing is started and the tests are skipped.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { XDisplay } from '@corvelane/desktop/system/x-display';
import type { Locator } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { hasRealScreen, openRealScreen, type RealScreen } from './real-screen.ts';
import { openApp, type RunningApp } from './running-app.ts';

// With real keys on a real display: much of what the browser does with them never happens without one.

const RIGHT = 3;
let screen: RealScreen;
let app: RunningApp;
beforeAll(async () => {
  if (!hasRealScreen) return;
  screen = await openRealScreen('1366x768');
  app = await openApp({ env: screen.env, onScreen: true });
});
afterAll(async () => {
  // The application goes first, while the display that it draws on still exists.
  await app?.close();
  await screen?.close();
});

const onDisk = (path: string): string => readFileSync(join(app.workspace, 'Data', path), 'utf8');

/** Presses a button of the mouse on something in the page. */
async function click(target: Locator, button = 1): Promise<void> {
  // A target that still moves would be somewhere else by the time the mouse arrives.
  await (await target.elementHandle())!.waitForElementState('stable');
  const { x, y, width, height } = (await target.boundingBox())!;
  // The box is measured from the page's corner but the mouse from the screen's, so the window's
  // position is added. With the window at 43, a target at 100 that is 50 wide is clicked at 43 +
  // 100 + 25 = 168.
  const [left, top] = await app.page.evaluate(() => [screenX, screenY] as const);
  const place = [left + x + width / 2, top + y + height / 2].map((side) => String(Math.round(side)));
  await screen.hands('mousemove', ...place, 'click', String(button));
}

test.runIf(hasRealScreen)('the window fits on a small screen, and the keys of a Russian keyboard work', async () => {
  const { page } = app;
  const box = () => page.evaluate(() => [screenX, screenY, screenX + outerWidth, screenY + outerHeight]);
  // The window is 1280 wide, with 43 left free on either side of the 1366, and its lower edge lies
  // on that of the screen, at 768.
  await expect.poll(box).toEqual([43, 40, 1323, 768]);
  const display = (await XDisplay.open(screen.env))!;
  const search = () => screen.hands('search', '--onlyvisible', '--name', '^Corvelane$');
  // A search that finds nothing fails, so it is repeated for up to 20 seconds. It has to find a
  // single window: two lines would not make a number.
  const shown = Number(await vi.waitFor(search, 20_000));
  // The property begins with the width of its first icon.
  const iconWidth = async () => (await display.read(shown, '_NET_WM_ICON', 1))?.value.readUInt32LE();
  await expect.poll(iconWidth).toBe(192);
  display.close();

  await page.evaluate(() => (location.hash = '#/page/Roadmap.md'));
  const line = page.locator('.cm-content').getByText('Spring: Dusk.');
  await line.waitFor();
  await click(line);
  await page.locator('.cm-editor.cm-focused').waitFor();
  await screen.layout('ru');
  // `press` sends letters by the number of their key: "a" is 38 and "c" is 52 + 2 = 54. The same
  // keys are pressed in any layout, though they now write Cyrillic letters.
  await screen.press('ctrl+a', 'ctrl+c', 'ctrl+End', 'ctrl+v');
  const text = '# Roadmap\nSpring: Dusk. Autumn: Dawn.\n';
  await expect.poll(() => onDisk('Roadmap.md')).toBe(text.repeat(2));

  await screen.press('ctrl+a');
  await click(line.first(), RIGHT);
  // The clipboard held one copy of the text until now. Four copies in the file need a paste of
  // both, so the second entry of the menu must have copied the new selection; the old clipboard
  // would give three.
  await screen.press('Down', 'Down', 'Return', 'ctrl+End', 'ctrl+v');
  await expect.poll(() => onDisk('Roadmap.md')).toBe(text.repeat(4));
});

test.runIf(hasRealScreen)('the pages that a link can lead to lie over a message, not under it', async () => {
  const { page } = app;
  const text = page.locator('.cm-content');
  await page.getByRole('button', { name: 'More actions' }).press('Control+s');
  const message = page.getByRole('status').filter({ hasText: 'Already saved.' });
  await message.hover(); // it stays for as long
  // Focus rather than a click, so that the mouse stays on the message and keeps it open.
  await text.focus();
  await page.keyboard.press('Control+Home');
  await page.keyboard.type(`${'Far to the right '.repeat(4)}[[`);
  await page.getByRole('option').first().waitFor();
  const { x, y, width, height } = (await message.boundingBox())!;
  const place = { x: x + width / 2, y: y + height - 4 };
  // `elementFromPoint` gives what lies on top at that point, 4 pixels above the message's lower
  // edge. If the message covered the list, `closest` would find nothing.
  const isList = (): Promise<boolean> =>
    page.evaluate((at) => !!document.elementFromPoint(at.x, at.y)?.closest('.cm-tooltip-autocomplete'), place);
  await expect.poll(isList).toBe(true);
});

test.runIf(hasRealScreen)(
  'a dialog and a question keep the keys to themselves, and the browser gets none',
  async () => {
    const { page } = app;
    await screen.press('ctrl+shift+f');
    const search = page.getByRole('dialog', { name: 'Search' });
    await search.waitFor();
    await screen.press('ctrl+n', 'ctrl+w', 'ctrl+t', 'ctrl+shift+Delete');
    await screen.layout('us');
    await screen.hands('type', 'dusk');
    await expect.poll(() => search.getByRole('combobox').inputValue()).toBe('dusk');
    // None of the four shortcuts above may have opened another window or closed this one.
    expect(await screen.windows()).toEqual(['Corvelane']);
    await screen.press('Escape');

    await search.waitFor({ state: 'hidden' });
    await screen.press('ctrl+k');
    await page.getByRole('dialog', { name: 'Command palette' }).waitFor();
    await screen.hands('type', 'import a vault');
    await screen.press('Return');
    const choose = page.getByRole('button', { name: 'Choose folder or .zip…' });
    await choose.waitFor();
    await click(choose);
    // The second click must not open a second chooser; the list below has just one. Its title
    // comes first because it has the keyboard.
    await click(choose);
    const asking = ['Choose a folder or Notion export', 'Corvelane'];
    await expect.poll(() => screen.windows()).toEqual(asking);
    await screen.press('ctrl+n', 'ctrl+t', 'ctrl+h', 'F5');
    await click(page.getByRole('button', { name: 'Trash' }));
    await expect.poll(() => screen.windows()).toEqual(asking);
    await screen.press('Escape');
    await expect.poll(() => screen.windows()).toEqual(['Corvelane']);
    // The button is still there, so the click on "Trash" during the question didn't lead away from
    // this page.
    await choose.waitFor();
  },
);
