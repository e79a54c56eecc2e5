import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { closesPage } from '@corvelane/desktop/test/closes-page';
import type { Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { openApp, type RunningApp } from './running-app.ts';
import { type ModelServer, startModelServer } from './stand-ins/model-server.ts';

// What a person sets, by keyboard where that is how they would do it.

let app: RunningApp;
let page: Page;
let models: ModelServer;
/**
 * Made while the module loads and outside the workspace, so that the import test has a source the
 * app does not already hold. afterAll removes it.
 */
const outside = mkdtempSync(join(tmpdir(), 'corvelane-outside-'));
const problems: string[] = [];

beforeAll(async () => {
  models = await startModelServer({ models: [{ id: 'small' }, { id: 'large' }] });
  app = await openApp();
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
});
afterAll(async () => {
  // The `?.` matters when beforeAll fails half way: what was not started is skipped, and the rest
  // is still cleaned up.
  await app?.close();
  await models?.close();
  rmSync(outside, { recursive: true, force: true });
});
// splice(0) takes the errors out while comparing them, so an error fails the test it happened in
// and not the ones after it.
afterEach(() => expect(problems.splice(0)).toEqual([]));

/**
 * Setting the hash moves within the open window without a reload, so what the window holds in
 * memory stays.
 */
const go = (address: string): Promise<string> => page.evaluate((hash) => (location.hash = hash), `#/${address}`);
const button = (within: Page | Locator, name: string): Locator => within.getByRole('button', { name, exact: true });

async function openSection(name: string): Promise<Locator> {
  await go('settings');
  await button(page.getByRole('navigation', { name: 'Settings' }), name).press('Enter');
  // The heading shows that the section is drawn. Without this wait a caller could still act on the
  // section that was open before.
  await page.getByRole('heading', { name, level: 1 }).waitFor();
  return page.locator('cvl-settings');
}

test('theme, text size and line width change the open page at once', async () => {
  // Reads the inline properties of the root element, where a missing one comes back as an empty
  // string rather than an error.
  const look = () =>
    page.evaluate(() => {
      const { dataset, style } = document.documentElement;
      const value = (name: string) => style.getPropertyValue(name);
      return [dataset['theme'], value('--cvl-editor-font-size'), value('--cvl-editor-max-width')];
    });
  const settings = await openSection('Appearance');
  await settings.getByRole('radio', { name: 'Daylight', exact: true }).focus();
  await page.keyboard.press('ArrowUp'); // from the first of the light themes to "Auto"
  await settings.getByRole('radio', { name: /^Auto/, checked: true }).waitFor();
  await settings.getByRole('radio', { name: 'Midnight' }).press('Space');
  await button(settings, 'Larger text').press('Enter');
  await settings.getByRole('combobox', { name: 'Line width' }).press('w');
  await page.keyboard.press('Enter');
  // The attribute carries the kind of theme, "dark", and not the name of the chosen one. Polling
  // gives the page time to apply the three changes.
  await expect.poll(look).toEqual(['dark', '17px', '100%']);

  await go(`page/${encodeURIComponent('Launch/Launch plan.md')}`);
  const text = page.locator('.cm-content');
  await text.waitFor();
  // The computed size proves that the value set on the root reaches the text of an editor opened
  // afterwards.
  expect(await text.evaluate((content) => getComputedStyle(content).fontSize)).toBe('17px');
  const stored = () => JSON.parse(readFileSync(join(app.workspace, '.corvelane/settings.json'), 'utf8')).ui;
  // Both are stored: the chosen theme, "midnight", and its kind, "dark". toMatchObject leaves room
  // for other settings in the file.
  await expect.poll(stored).toMatchObject({ activeTheme: 'midnight', theme: 'dark', editorFontSize: 17 });
});

test('a provider is connected, tried, narrowed down and forgotten', async () => {
  const settings = await openSection('AI providers');
  const card = settings.getByRole('article', { name: 'Custom endpoint' });
  await card.getByLabel('Endpoint').fill(models.baseUrl);
  await page.keyboard.press('Enter');
  await card.getByText('Endpoint saved.').waitFor();

  await button(card, 'Add a key').press('Enter');
  await page.keyboard.type('first key');
  await page.keyboard.press('Enter');
  // Which of the two sentences appears depends on whether the machine offers a keychain, so both
  // count.
  await card.getByText(/^Saved (to the system keychain|for this session only)/).waitFor();
  await card.getByText('2 of 2 models offered').waitFor();
  await button(card, 'Test').press('Enter');
  await card.getByText(/^Answered with custom:/).waitFor();
  // The last request is the one the test just caused, and its header shows that the saved key was
  // really sent.
  expect(models.asked.at(-1)!.headers.authorization).toBe('Bearer first key');

  await button(card, 'Replace the key').press('Enter');
  await page.keyboard.type('second key');
  await page.keyboard.press('Enter');
  // The new key is tried at once.
  await expect.poll(() => models.asked.at(-1)!.headers.authorization).toBe('Bearer second key');
  await card.getByText(/Answered with custom:/).waitFor();

  await button(card, 'Choose Custom endpoint models').press('Enter');
  const dialog = page.getByRole('dialog', { name: 'Custom endpoint models' });
  await dialog.getByRole('switch', { name: 'Offer large' }).press('Space');
  await dialog.getByText('1 of 2 models offered').waitFor();
  await button(dialog, 'Done').press('Enter');
  await card.getByText('1 of 2 models offered').waitFor();
  await settings.getByRole('combobox', { name: 'Model' }).press('ArrowDown');
  // count() does not wait. Once "small" is there the list is drawn, so a count of 0 for "large"
  // means it is left out and not merely late.
  await page.getByRole('option', { name: 'small' }).waitFor();
  expect(await page.getByRole('option', { name: 'large' }).count()).toBe(0);
  await page.keyboard.press('Escape');

  await button(card, 'Remove').press('Enter');
  // The first button only asks. The key is gone after the one in the dialog is pressed.
  await button(page.getByRole('dialog'), 'Remove the key').press('Enter');
  await card.getByText('Key removed.').waitFor();
  await button(card, 'Add a key').waitFor();
});

test('an import tells what it would bring, brings it, and lists what was there', async () => {
  const source = join(outside, 'Old notes');
  // The `.obsidian` folder is what should make the app call this source an Obsidian vault further
  // down.
  mkdirSync(join(source, '.obsidian'), { recursive: true });
  for (const name of ['One', 'Two', 'Three']) writeFileSync(join(source, `${name}.md`), `# ${name}\n`);
  mkdirSync(join(app.workspace, 'Data/Kept'));
  // One of the three names is already taken in the target folder. So 3 pages less 1 leaves the 2
  // that are brought in, and 1 is skipped.
  writeFileSync(join(app.workspace, 'Data/Kept/One.md'), 'Mine\n');

  const settings = await openSection('Import');
  // The listening starts before the key press, since the folder picker opens as a page of its own
  // and its event could otherwise be missed.
  const asked = page.context().waitForEvent('page');
  await button(settings, 'Choose folder or .zip…').press('Enter');
  const box = await asked;
  await box.getByRole('textbox', { name: 'Folder' }).fill(source);
  await box.keyboard.press('Enter');
  // Either text shows that the folder has been read, whether or not the picker lists files.
  await box.getByRole('option', { name: 'One.md' }).or(box.getByText('Nothing to choose here.')).waitFor();
  await closesPage(box, box.getByRole('button', { name: 'Open' }).click());
  await settings.getByText('an Obsidian vault', { exact: true }).waitFor();
  const folder = settings.getByLabel('Import into folder');
  // The suggested name has to arrive first. If "Kept" were filled in earlier, the suggestion could
  // still replace it.
  await expect.poll(() => folder.inputValue()).toBe('Old notes');
  await folder.fill('Kept');
  await settings.getByText('Will bring in 2 pages and 0 files. 1 already exist here and stay untouched.').waitFor();
  await button(settings, 'Import').last().press('Enter');
  await settings.getByText('Imported 2 pages and 0 files.').waitFor();
  await settings.getByRole('button', { name: 'Skipped 1 that already existed' }).press('Enter');
  await settings.getByText('Kept/One.md').waitFor();
  // The skipped page must keep its old content, which differs from the "# One" in the source.
  expect(readFileSync(join(app.workspace, 'Data/Kept/One.md'), 'utf8')).toBe('Mine\n');
});
