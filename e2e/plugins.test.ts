import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { barriers } from './barriers.ts';
import { type ChatApp, openChatApp } from './chat-app.ts';

// A person installs the sample plugin, uses what it adds, and removes it, by keyboard.

const SAMPLE = join(import.meta.dirname, '../packages/plugin-host/sample/reading-list');
const problems: string[] = [];
let app: ChatApp;
let page: Page;

beforeAll(async () => {
  app = await openChatApp();
  page = app.page;
  page.setDefaultTimeout(20_000);
  page.on('pageerror', (error) => problems.push(error.message));
});
afterAll(async () => {
  await app?.close();
  expect(problems).toEqual([]);
});

const button = (name: string, within: Page | Locator = page): Locator =>
  within.getByRole('button', { name, exact: true });
const press = async (control: Locator, key = 'Enter'): Promise<void> => {
  await control.focus();
  await page.keyboard.press(key);
};

test('a plugin is installed after a true account of what it can do, set up, switched off and removed', async () => {
  await page.evaluate(() => (location.hash = '#/settings'));
  await press(button('Plugins'));
  await page.getByText('No plugins installed yet.').waitFor();
  expect(await barriers(page)).toEqual([]);
  await press(button('Install plugin…'));
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Source').fill(`local:${SAMPLE}`);
  const can = dialog.getByRole('list', { name: 'What it can do' });
  await can.getByText('Can change text as you type').waitFor();
  await can.getByText('Runs a connector as a program on your computer').waitFor();
  expect(await barriers(page)).toEqual([]);
  await press(button('Install', dialog));
  await page.getByText('Installed Reading list.').waitFor();
  const card = page.getByRole('article', { name: 'Reading list' });
  await card.getByText('Enabled', { exact: true }).waitFor();

  await press(button('Settings for Reading list'));
  await page.getByRole('heading', { name: 'Reading list', level: 1 }).waitFor();
  await page.getByText(/of \$\d+ this month/).waitFor();
  await page.getByLabel('Monthly AI limit (USD)').fill('3');
  await page.keyboard.press('Tab');
  await page.getByText('$0 of $3 this month').waitFor();
  expect(await barriers(page)).toEqual([]);

  await press(button('Plugins'));
  await press(card.getByRole('switch'), 'Space');
  await card.getByText('Disabled', { exact: true }).waitFor();
  await press(card.getByRole('switch'), 'Space');
  await card.getByText('Enabled', { exact: true }).waitFor();

  await press(button('Uninstall Reading list'));
  await press(button('Uninstall', dialog));
  await card.waitFor({ state: 'detached' });
  expect(existsSync(join(app.workspace, '.corvelane/plugins/reading-list'))).toBe(false);
});
