/*
 * Installs sample plugins into the app and checks what they add to it: views, commands, menu
 * entries, completions, a chat command and changes to typed text. `useIt` walks through the
 * additions of the reading list between its installation and its removal. The tests share one
 * window and workspace, so those that open the right panel close it again. `open` goes to a page
 * by the address hash, and `press` works a control by keyboard. Errors thrown in the page are
 * gathered and checked after the app has closed.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { barriers } from './barriers.ts';
import { type ChatApp, openChatApp } from './chat-app.ts';
import { installPlugin, READING_LIST, writeEcho, writeReading, writeSlowPlugin } from './sample-plugins.ts';

// A person installs the sample plugin, uses what it adds, and removes it, mostly by keyboard.

const problems: string[] = [];
let app: ChatApp;
let page: Page;

beforeAll(async () => {
  app = await openChatApp();
  // The workspace folder is known only once the app is open, so the files are added to it while it
  // runs.
  writeReading(app.workspace);
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
});
afterAll(async () => {
  await app?.close();
  expect(problems).toEqual([]);
});

const button = (name: string, within: Page | Locator = page): Locator =>
  within.getByRole('button', { name, exact: true });
const press = async (control: Locator, key = 'Enter'): Promise<void> => {
  // Focus and key instead of a click show that the control can be worked by keyboard.
  await control.focus();
  await page.keyboard.press(key);
};

const text = (): Locator => page.locator('cvl-editor-island .cm-content');
/** Answers all that the page says then. */
const typeArrow = async (): Promise<string | null> => {
  await page.keyboard.type('-> ');
  return text().textContent();
};
/**
 * The path is encoded whole, so its slashes do not split the route: `Reading/Papers.bib` becomes
 * `Reading%2FPapers.bib`.
 */
const open = (path: string) => page.evaluate((hash) => (location.hash = hash), `#/page/${encodeURIComponent(path)}`);

/** Everything stands where it is looked for. */
async function useIt(): Promise<void> {
  await open('Reading/Papers.bib');
  // The locator looks the frame up at each use, so it still works after the view has been swapped
  // for text and back.
  const frame = page.frameLocator('iframe[title=Library]');
  await frame.getByText('1 book in this file').waitFor();
  await press(button('Open as text'));
  await page.getByText('title = {On lamps}').waitFor();
  await press(button('Library'));
  await frame.getByText('3 books on your shelf').waitFor();
  expect(await barriers(page)).toEqual([]);

  await page.keyboard.press('Control+k');
  await page.keyboard.type('open the reading');
  // Enter runs the active row, so the list has to have caught up with the typing first.
  await page.getByRole('option', { name: /Open the reading list/ }).waitFor();
  await page.keyboard.press('Enter');
  await text().getByText('Dune').waitFor();
  await page.getByRole('contentinfo').getByText('3 to read', { exact: true }).waitFor();
  await button('Sum up this page').waitFor();

  await text().click();
  // Each try of the poll below adds one more `-> ` at the end, so earlier ones may stay as they
  // were typed.
  await page.keyboard.press('Control+End');
  // Its script starts with the first editor.
  await expect.poll(typeArrow).toContain('→');

  await press(button('Toggle right panel'));
  // The chat takes the keys as soon as it is there.
  await page.getByRole('textbox', { name: 'Message' }).and(page.locator(':focus')).waitFor();
  await press(page.getByRole('tab', { name: 'Reading list' }));
  await page.frameLocator('iframe[title="Reading list"]').getByText('Dune').waitFor();
  expect(await barriers(page)).toEqual([]);
  await press(button('Toggle right panel'));
}

test('a plugin is installed after a true account of what it can do, set up, switched off and removed', async () => {
  await page.evaluate(() => (location.hash = '#/settings'));
  await press(button('Plugins'));
  await page.getByText('No plugins installed yet.').waitFor();
  expect(await barriers(page)).toEqual([]);
  await press(button('Install plugin…'));
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Source').fill(`local:${READING_LIST}`);
  const can = dialog.getByRole('list', { name: 'What it can do' });
  await can.getByText('Can change text as you type').waitFor();
  await can.getByText('Runs a connector as a program on your computer').waitFor();
  expect(await barriers(page)).toEqual([]);
  await press(button('Install', dialog));
  await page.getByText('Installed Reading list.').waitFor();
  const card = page.getByRole('article', { name: 'Reading list' });
  await card.getByText('Enabled', { exact: true }).waitFor();

  await useIt();

  await page.evaluate(() => (location.hash = '#/settings'));
  await press(button('Plugins'));
  await card.getByText('It ran as you typed').waitFor();
  await press(button('Settings for Reading list'));
  await page.getByRole('heading', { name: 'Reading list', level: 1 }).waitFor();
  await page.getByText(/of \$\d+ this month/).waitFor();
  await page.getByLabel('Monthly AI limit (USD)').fill('3');
  // Leaving the field is what hands in the new limit.
  await page.keyboard.press('Tab');
  await page.getByText('$0 of $3 this month').waitFor();
  expect(await barriers(page)).toEqual([]);
  // The script that changes typed text hears of it too.
  await press(page.getByLabel('Turn -> into an arrow while I type'), 'Space');
  await open('Reading list.md');
  await text().click();
  await page.keyboard.press('Control+End');
  await expect.poll(typeArrow).toMatch(/(-> ){3}/); // the last one alone might still become an arrow
  await page.evaluate(() => (location.hash = '#/settings'));

  await press(button('Plugins'));
  await press(card.getByRole('switch'), 'Space');
  // Waiting for Disabled keeps the second press from coming before the first has taken effect.
  await card.getByText('Disabled', { exact: true }).waitFor();
  await press(card.getByRole('switch'), 'Space');
  await card.getByText('Enabled', { exact: true }).waitFor();

  await press(button('Uninstall Reading list'));
  await press(button('Uninstall', dialog));
  await card.waitFor({ state: 'detached' });
  // Removal has to take the plugin's folder too, not just its card.
  expect(existsSync(join(app.workspace, '.corvelane/plugins/reading-list'))).toBe(false);
});

test('a plugin is called from every menu, from the chat and by what somebody writes', async () => {
  await installPlugin(page, writeEcho(app.workspace), 'Echo');
  // The plugin answers with the place it was called from, the file concerned and the words given
  // to it. From a menu there are no words, so the last part is empty.
  const said = (text: string) => page.locator('.cvl-toast').getByText(text, { exact: true }).waitFor();
  // Gives back the locator, so a caller can click the entry or press a key on it.
  const choose = (id: string) => page.getByRole('menuitem', { name: `Echo the ${id}` });

  await open('Notes/Monday.md');
  await text().click({ button: 'right' });
  await choose('page').click();
  await said('page / Notes/Monday.md / ');
  await page.getByRole('treeitem', { name: 'Monday', exact: true }).focus();
  await page.keyboard.press('Shift+F10');
  await press(choose('row'));
  await said('row / Notes/Monday.md / ');

  await text().click();
  await page.keyboard.press('Control+End');
  // The line break gives the word a line of its own, where `ech` brings up the completion.
  await page.keyboard.type('\nAn ech');
  await page.getByRole('option', { name: 'echolocation' }).click();
  await text().getByText('An echolocation').waitFor();

  await open('Reading/Notes.txt');
  await page.getByText('On lamps, in short').click({ button: 'right' });
  await choose('file').click();
  await said('file / Reading/Notes.txt / ');

  await press(button('Toggle right panel'));
  await page.getByRole('textbox', { name: 'Message' }).click();
  await page.keyboard.type('/ech');
  await page.getByRole('option', { name: /echo/ }).waitFor();
  // This Enter takes the command from the list; the one after the words sends the message.
  await page.keyboard.press('Enter');
  await page.keyboard.type('hello there');
  await page.keyboard.press('Enter');
  await said('say / Reading/Notes.txt / hello there');
  await press(button('Toggle right panel'));
});

test('what a plugin does to typed text ends, with a word, when it is slow or the window had to be brought back', async () => {
  await installPlugin(page, writeSlowPlugin(app.workspace), 'Slow hands');
  await open('Notes/Monday.md');
  const notice = page.getByText('Slow hands: typing hooks off for this session');
  await text().click();
  await page.keyboard.press('Control+End');
  await expect
    .poll(async () => {
      // Each round types another word, as the hook has to be slow on real typing before it is
      // turned off. `isVisible` answers at once and does not wait, so the poll goes on to the next
      // word.
      await page.keyboard.type('word ');
      return notice.isVisible();
    })
    .toBe(true);
  // What was typed has to stand at the end unchanged, though the hook was slow.
  expect(await text().textContent()).toMatch(/(word )+$/);

  // A hung page is ended and another one takes its place, which is what this does.
  await page.evaluate(() =>
    (globalThis as unknown as { corvelane: { reloadWindow(): void } }).corvelane.reloadWindow(),
  );
  // The old page's notice has to be gone first, or the last wait would be met by it and prove
  // nothing about the new page.
  await notice.waitFor({ state: 'detached' });
  await open('Notes/Monday.md');
  await notice.waitFor();
});
