import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { barriers } from './barriers.ts';
import { type ChatApp, openChatApp } from './chat-app.ts';
import { writeSampleTemplates } from './sample-templates.ts';
import { startCloud, type StandInCloud } from './stand-ins/cloud/cloud.ts';

// A person finds a template, reads what it does, and installs it.

const templates = mkdtempSync(join(tmpdir(), 'corvelane-templates-'));
const problems: string[] = [];
let cloud: StandInCloud;
let app: ChatApp;
let page: Page;

beforeAll(async () => {
  writeSampleTemplates(templates);
  cloud = await startCloud({ templates });
  // The addresses are known only once the cloud runs. On a shared name, the values spread in last
  // win.
  const env = { CORVELANE_CLOUD_API: cloud.address, CORVELANE_CLOUD_SITE: cloud.site, ...cloud.browser.env };
  app = await openChatApp({ env, replies: [{ text: 'The prices are in.' }] });
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
});
afterAll(async () => {
  // The app goes before the cloud it talks to, and the check on errors comes last so that a
  // failure does not skip the cleanup.
  await app?.close();
  await cloud?.close();
  rmSync(templates, { recursive: true, force: true });
  expect(problems).toEqual([]);
});

/**
 * The default for `within` is worked out at each call, so it is the page opened in the setup.
 * Where several buttons share a name, the first is taken.
 */
const press = (name: string, within: Page | Locator = page): Promise<void> =>
  within.getByRole('button', { name, exact: true }).first().click();
const onDisk = (path: string): string => join(app.workspace, path);

test('a template is found, read, installed in two goes, and opens at its first page', async () => {
  await press('Explore all');
  await page.getByRole('region', { name: 'Featured' }).getByText('Fair season').waitFor();
  expect(await barriers(page, 'cvl-templates')).toEqual([]);
  const search = page.getByRole('textbox', { name: 'Search templates' });
  await search.fill('lanterns');
  await page.getByText('No template matches.').waitFor();
  await search.fill('supplier');
  // The click accepts exactly one match, so the search must have left a single card.
  await page.locator('cvl-template-card').getByRole('button').click();
  await page.getByText('Know what your parts cost before you order them.').waitFor();
  expect(await barriers(page, 'cvl-template-page')).toEqual([]);

  await press('Install');
  const dialog = page.getByRole('dialog', { name: 'Install Supplier watch' });
  const folder = dialog.getByLabel('Folder');
  // The slash makes the name invalid, so Next must stay on this step and give the reason.
  await folder.fill('Shop/Prices');
  await press('Next', dialog);
  await dialog.getByText('Use a plain folder name, without slashes.').waitFor();
  await folder.fill('Our prices');
  // Becomes two list items, Oak and Linen: the blank line falls away and the spaces around Linen
  // are trimmed.
  await dialog.getByLabel('Which parts do you buy?').fill('Oak\n\n Linen ');
  await press('Next', dialog);
  await dialog.getByText('Our prices/Parts.md').waitFor();
  // Switching the task off does not leave it out: its file is still expected on disk at the end.
  await dialog.getByRole('switch', { name: 'Compare three offers' }).uncheck();
  expect(await barriers(page, 'cvl-template-install-dialog')).toEqual([]);

  // Tasks cannot be written while their folder is a file.
  writeFileSync(onDisk('Team/Tasks'), '');
  await press('Install', dialog);
  await dialog.getByText(/^Installed \d+ of \d+\.$/).waitFor();
  await dialog.getByRole('button', { name: 'Connect Gmail' }).waitFor();
  await page.getByText('Installed in part, version 1.0.2').first().waitFor();
  // The file has to go before the second attempt, or the folder for the tasks could not be made.
  rmSync(onDisk('Team/Tasks'));
  await press('Reinstall', dialog);
  // What the first attempt already wrote is kept, and the second fills in the rest.
  await dialog.getByText('Keeps yours').first().waitFor();
  await press('Install', dialog);
  await dialog.waitFor({ state: 'detached' });

  await page.locator('.cm-content').getByText('Checks every Monday what your parts cost now.').waitFor();
  // Focus may settle after the text appears, so it is polled until it rests in the editor.
  await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe('Text');
  expect(readFileSync(onDisk('Data/Our prices/Parts.md'), 'utf8')).toContain('- Oak\n- Linen');
  expect(existsSync(onDisk('Team/Tasks/Compare three offers.md'))).toBe(true);
  await page.evaluate(() => (location.hash = '#/template/supplier-watch'));
  await page.getByText('Installed, version 1.0.2').first().waitFor();
});

test('a template in a folder of this computer is installed from there', async () => {
  await press('Back to Templates');
  await press('Install from a folder');
  // The spaces around the path must not matter, and its last part becomes the proposed folder
  // name.
  await page.getByLabel('Template folder').fill(`local: ${templates}/a-tidy-desk `);
  await press('Preview');
  const dialog = page.getByRole('dialog', { name: 'Install a template' });
  expect(await dialog.getByLabel('Folder').inputValue()).toBe('a-tidy-desk');
  await press('Next', dialog);
  // The dialog bears another title after Next, so it is looked up afresh under the template's
  // name.
  await press('Install', page.getByRole('dialog', { name: 'Install A tidy desk' }));
  await page.locator('.cm-content').getByText('Five pages that show').waitFor();
});
