/*
 * Writes one skill by hand and installs another from a folder, checking the form against the files
 * in the workspace. Both tests share one chat app, and the second begins on the page where the
 * first one ends. The first follows a draft through a reload, a save, a change made on disk and a
 * second save, which has to join both sides. Page errors are collected over the whole run and
 * checked once at the end.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type ChatApp, keptForms, openChatApp } from './chat-app.ts';

// Skills as a person writes them, and as they come from elsewhere.

let app: ChatApp;
let page: Page;
const elsewhere = mkdtempSync(join(tmpdir(), 'corvelane-skills-'));
const problems: string[] = [];

beforeAll(async () => {
  app = await openChatApp();
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
});
afterAll(async () => {
  await app?.close();
  rmSync(elsewhere, { recursive: true, force: true });
  // Comes after the cleaning up, so a page error does not leave the app running or the folder
  // behind.
  expect(problems).toEqual([]);
});

const onDisk = (path: string): string => join(app.workspace, 'Team/Skills', path);
const button = (name: string): Locator => page.getByRole('button', { name, exact: true });
/**
 * The content lives in memory, so an upload needs no file on disk.
 */
const file = (name: string, text: string) => ({ name, mimeType: 'text/plain', buffer: Buffer.from(text) });

test('a skill is written with its files, and goes on while others change it', async () => {
  await button('Team').click();
  await page.getByRole('tab', { name: 'Skills' }).click();
  await button('New skill').click();
  await page.getByLabel('Name', { exact: true }).fill('Compare offers!');
  // The key follows from the name: small letters, a hyphen for the space and no exclamation mark.
  await expect.poll(() => page.getByLabel('Key', { exact: true }).inputValue()).toBe('compare-offers');
  await page.getByLabel('Description', { exact: true }).fill('Puts offers side by side.');
  // Two files are offered and one is turned away: SKILL.md is written from the form itself, and an
  // attached one would compete with it. Prices.csv stays.
  await page
    .locator('cvl-form-file-list input[type=file]')
    .setInputFiles([file('SKILL.md', 'x'), file('Prices.csv', 'a,1')]);
  await page.getByText('SKILL.md is the skill’s own page.').waitFor();
  await page.locator('cvl-skill-detail .cm-content').click();
  await page.keyboard.type('Name the best first.');
  // The draft has to be kept before the reload, or the reload would throw it away.
  await expect.poll(() => keptForms(app)).toContain('Name the best first.');
  await page.reload();
  // The attached file has to survive the reload as well, although nothing has been saved to the
  // skill folder yet.
  await page.getByText('Prices.csv').waitFor();
  await button('Create skill').click();
  await page.getByText('Saved to the skill folder.').waitFor();
  expect(readFileSync(onDisk('compare-offers/Prices.csv'), 'utf8')).toBe('a,1');
  const saved = readFileSync(onDisk('compare-offers/SKILL.md'), 'utf8');
  expect(saved).toContain('Name the best first.');

  await page.getByLabel('Name', { exact: true }).fill('Weigh offers');
  // The form now holds a new name that is not saved, while the file gets another description and
  // one more line. The two sides touch different parts, so both can be kept.
  writeFileSync(onDisk('compare-offers/SKILL.md'), saved.replace('side by side', 'in one table') + 'Then say why.\n');
  await page.getByText('Then say why.').waitFor();
  // The new line has been taken in by now, and the name typed before must still stand.
  expect(await page.getByLabel('Name', { exact: true }).inputValue()).toBe('Weigh offers');
  await button('Remove Prices.csv').click();
  await button('Save').click();
  await page.getByText('Saved to the skill folder.').waitFor();
  const merged = readFileSync(onDisk('compare-offers/SKILL.md'), 'utf8');
  // One phrase from the form and two from disk: if either side simply overwrote the other, at
  // least one would be missing.
  for (const words of ['Weigh offers', 'in one table', 'Then say why.']) expect(merged).toContain(words);
  // Removing the file in the form takes effect on disk with the save.
  expect(() => readFileSync(onDisk('compare-offers/Prices.csv'))).toThrow('ENOENT');
});

test('a skill from a folder is read before it is installed', async () => {
  // The skill links to a file in a subfolder, which tests both the reading before the install and
  // the copying of nested files.
  mkdirSync(join(elsewhere, 'grill/notes'), { recursive: true });
  writeFileSync(
    join(elsewhere, 'grill/SKILL.md'),
    '---\nname: Grill\ndescription: Asks until nothing is assumed.\n---\nStart with [the questions](notes/questions.md).\n',
  );
  writeFileSync(join(elsewhere, 'grill/notes/questions.md'), 'What if it rains?\n');
  await button('Back to Skills').click();
  await button('Import').click();
  await page.getByLabel('Find a skill').fill(`local:${elsewhere}`);
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('button', { name: 'Grill', exact: true }).click();
  // The relative link has to open inside the dialog, read from the source folder, as nothing is
  // installed at this point.
  await dialog.getByRole('link', { name: 'the questions' }).click();
  await dialog.getByText('What if it rains?').waitFor();
  await dialog.getByRole('button', { name: 'Install', exact: true }).click();
  await page.getByText('Installed 1 skill.').waitFor();
  await page.getByRole('button', { name: /^Grill/ }).waitFor();
  expect(readFileSync(onDisk('grill/notes/questions.md'), 'utf8')).toContain('What if it rains?');
});
