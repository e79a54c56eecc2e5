/*
 * Plays the first start of the application as a newcomer would, each time on a fresh device with
 * its own home folder and a scripted model that answers "Nice to meet you." The tests go through
 * the setup screens by button, by keyboard, across a reload and past a killed engine, and then use
 * the workspace that results. Besides the window they check the disk, where the settings in the
 * chosen folder show what was really kept. The device outlives a single run, so an application can
 * be closed and started again on the same data.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Bridge } from '@corvelane/shared/bridge';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { barriers } from './barriers.ts';
import { heading, type NewDevice, newDevice, press } from './first-start.ts';
import { writeSampleTemplates } from './sample-templates.ts';
import { startCloud } from './stand-ins/cloud/cloud.ts';

/**
 * Exists in the window and not in the test's own process, so it can be used just inside functions
 * handed to page.evaluate.
 */
declare const corvelane: Bridge;

let device: NewDevice;
// A new device for each test, because a first start can happen only once on the same data.
beforeEach(async () => void (device = await newDevice([{ text: 'Nice to meet you.' }])));
afterEach(() => device.close());

/**
 * Reads the file anew at each call, so a test sees what is on the disk at that moment. It throws
 * while the workspace has no settings yet.
 */
const settingsOf = (workspace: string) => JSON.parse(readFileSync(join(workspace, '.corvelane/settings.json'), 'utf8'));

test('a newcomer has a folder and an agent that answers, and the next start goes straight there', async () => {
  const first = await device.start();
  const { page } = first;
  await press(page, 'Get started');
  const folder = page.getByRole('textbox', { name: 'Folder' });
  await expect.poll(() => folder.inputValue()).toBe(join(device.home, 'Documents/Corvelane'));

  // A bare name is refused with an alert, since it does not say where the folder lies. The same
  // name behind ~/ is accepted and ends up in the device's home.
  await folder.fill('Notes');
  await press(page, 'Use this folder');
  await page.getByRole('alert').getByText('full path').waitFor();
  await folder.fill('~/Notes');
  await press(page, 'Use this folder');
  const workspace = join(device.home, 'Notes');

  // The spaces around the name are typed on purpose: the settings must hold "Mara" without them.
  await page.getByRole('textbox', { name: 'Your name' }).fill(' Mara ');
  await page.keyboard.press('Enter');
  await heading(page, 'One folder for everything you know');
  // Read once, without polling: the name has to be on the disk by the time the next screen shows.
  expect(settingsOf(workspace).profile.name).toBe('Mara');
  for (const next of ['Your AI team', 'Hand over work', 'How would you like to start?']) {
    await press(page, 'Next');
    await heading(page, next);
  }
  await page.locator('[data-start=empty]').click();
  await press(page, 'Skip for now');

  await page.getByRole('tab', { name: 'Your own key' }).click();
  await page.getByRole('button', { name: 'OpenAI' }).click();
  // The device's provider-urls.json leads openai to the scripted model, which is where the reply
  // below comes from.
  await page.getByLabel('OpenAI API key').fill('scripted');
  await press(page, 'Open my workspace');
  await page.getByRole('heading', { name: /Mara/ }).waitFor();
  expect(settingsOf(workspace).ai.defaultModel).toMatch(/^openai:/);
  await page.getByRole('textbox', { name: 'Message' }).click();
  await page.keyboard.type('Hello');
  await page.keyboard.press('Enter');
  await page.getByText('Nice to meet you.', { exact: true }).waitFor();
  // Closed before the second start, because both runs work on the same device folder.
  await first.close();

  // Notes that somebody put beside the workspace are offered while it is empty.
  writeFileSync(join(workspace, 'Lamps.md'), 'Oak and linen.');
  const again = await device.start();
  // The greeting with the name appears without any setup screen in between, which shows that the
  // first run was remembered.
  await again.page.getByRole('heading', { name: /Mara/ }).waitFor();
  await press(again.page, 'Bring them in');
  await again.page.getByRole('treeitem', { name: 'Lamps' }).waitFor();
});

test('a newcomer keeps their notes, begins with a template, and is answered by a server of their own', async () => {
  const templates = mkdtempSync(join(tmpdir(), 'corvelane-templates-'));
  writeSampleTemplates(templates);
  const cloud = await startCloud({ templates });
  // Registered as soon as the cloud runs, so both are cleared away even when a later step fails.
  // The server goes first, as it was given this folder to work with.
  onTestFinished(async () => {
    await cloud.close();
    rmSync(templates, { recursive: true });
  });
  const folder = join(device.home, 'Notes');
  // One note lies in a folder of its own, so the count of 2 pages below is right only if
  // subfolders are searched as well.
  mkdirSync(join(folder, 'Ideas'), { recursive: true });
  writeFileSync(join(folder, 'Lamps.md'), 'Oak and [[Linen]].');
  writeFileSync(join(folder, 'Ideas/Linen.md'), 'From the mill.');

  const { page } = await device.start({ CORVELANE_CLOUD_API: cloud.address });
  await press(page, 'Get started');
  await page.getByRole('textbox', { name: 'Folder' }).fill(folder);
  await press(page, 'Use this folder');
  await page.getByText('This folder holds 2 pages already.').waitFor();
  await press(page, 'Bring them in');
  await page.getByText('Imported 2 pages').waitFor();
  await press(page, 'Next');
  // Four steps: from the name to the first screen of the tour, through its second and third, and
  // on to the choice of how to start.
  for (let tour = 0; tour < 4; tour += 1) await press(page, 'Next');

  await page.locator('[data-start=template]').click();
  await heading(page, 'Pick a template');
  await page.locator('[data-template=supplier-watch]').first().click();
  await press(page, 'Next');
  await page.getByLabel('Which parts do you buy?').fill('Oak');
  await press(page, 'Next');
  await page.getByText('Nothing is ever replaced.').waitFor();
  // Looked at here, on the plan of the template, while the setup still shows it.
  expect(await barriers(page)).toEqual([]);
  await press(page, 'Next');
  await press(page, 'Skip for now');
  await press(page, 'Open my workspace');
  await page.locator('.cm-content').getByText('Checks every Monday what your parts cost now.').waitFor();
  // The imported note has to be there beside the page that the template made.
  await page.getByRole('tree').getByText('Lamps').waitFor();

  await page.evaluate(() => (location.hash = '#/settings'));
  await press(page, 'AI providers');
  const card = page.getByRole('article', { name: 'Custom endpoint' });
  await card.getByRole('textbox', { name: 'Endpoint' }).fill('localhost:2');
  await page.keyboard.press('Enter');
  await card.getByText('http://localhost:2/v1 cannot be used: nothing answers there.').waitFor();
  await card.getByText('Not working').waitFor();
  // Again just host and port, so the scripted model is reached only if the rest of the address is
  // filled in.
  await card.getByRole('textbox', { name: 'Endpoint' }).fill(new URL(device.models.baseUrl).host);
  await page.keyboard.press('Enter');
  await card.getByText('Answered with custom:scripted.').waitFor();
  await card.getByText('Connected', { exact: true }).waitFor();
  await page.evaluate(() => (location.hash = '#/'));
  await page.getByRole('textbox', { name: 'Message' }).click();
  await page.keyboard.type('Hello');
  await page.keyboard.press('Enter');
  await page.getByText('Nice to meet you.', { exact: true }).waitFor();
});

test('neither a reload nor the end of the engine on the way loses the folder or leaves nowhere to go', async () => {
  const app = await device.start();
  const { page } = app;
  await press(page, 'Get started');
  const folder = page.getByRole('textbox', { name: 'Folder' });
  const name = page.getByRole('textbox', { name: 'Your name' });
  const workspace = join(device.home, 'Chosen');
  await folder.fill(workspace);
  await press(page, 'Use this folder');
  await name.fill('Mara');
  await press(page, 'Next');
  await heading(page, 'One folder for everything you know');

  // The reload leads back to the welcome screen, but the folder and the name given before must
  // stand in their fields again.
  await page.reload();
  await press(page, 'Get started');
  await expect.poll(() => folder.inputValue()).toBe(workspace);
  await press(page, 'Use this folder');
  await expect.poll(() => name.inputValue()).toBe('Mara');

  const { processes } = await page.evaluate(() => corvelane.machineResources());
  // SIGKILL cannot be caught, so the engine gets no chance to save or to say goodbye.
  process.kill(processes.find(({ kind }) => kind === 'engine')!.pid, 'SIGKILL');
  // Waits until the application has noticed the loss, so that the next step is taken after it and
  // not before.
  await expect.poll(() => app.log()).toContain('engine worker exited');
  await name.fill('Mara Dusk');
  await press(page, 'Next');
  await heading(page, 'One folder for everything you know');
  // The new name was entered after the engine had died, and still has to reach the settings file.
  expect(settingsOf(workspace).profile.name).toBe('Mara Dusk');

  await press(page, 'Skip setup');
  await page.getByRole('heading', { name: /Mara Dusk/ }).waitFor();
  // The message field must have the focus by itself, as nothing has clicked it.
  await page.getByRole('textbox', { name: 'Message' }).and(page.locator(':focus')).waitFor();
  // The suggested folder must not be created when another one was chosen.
  expect(existsSync(join(device.home, 'Documents/Corvelane'))).toBe(false);
});

test('each step takes the keys where it asks, Enter leads on, and the name is in the history', async () => {
  const { page } = await device.start();
  // Waits until the named control has the focus and never clicks it, so a screen that puts the
  // focus elsewhere fails by timeout. Nothing clears a field first: the text is typed as a person
  // would on arriving there.
  const enterOn = async (role: 'button' | 'textbox', name: string, text?: string): Promise<void> => {
    await page.getByRole(role, { name }).and(page.locator(':focus')).waitFor();
    if (text) await page.keyboard.type(text);
    await page.keyboard.press('Enter');
  };
  await enterOn('button', 'Get started');
  await enterOn('textbox', 'Folder', '~/Notes');
  await enterOn('textbox', 'Your name', 'Imre');
  for (const title of ['One folder for everything you know', 'Your AI team', 'Hand over work']) {
    await heading(page, title);
    await enterOn('button', 'Next');
  }
  await page.getByRole('button', { name: 'From a template' }).and(page.locator(':focus')).waitFor();
  // The template choice has the focus on arrival, and one Tab has to lead to the choice beside it.
  await page.keyboard.press('Tab');
  await enterOn('button', 'With my notes');
  await enterOn('button', 'Skip for now');
  await heading(page, 'Create a free account');
  await page.keyboard.press('Tab');
  await enterOn('button', 'Skip for now');
  await enterOn('button', 'Open my workspace');
  await page.getByRole('heading', { name: /, Imre\./ }).waitFor();

  await page.keyboard.press('Control+n');
  await enterOn('textbox', 'Page name', 'Ideas');
  // Nobody waits for the first editor, which takes a while to come.
  await page.keyboard.type('Oak and linen.');
  await page.locator('.cm-content:focus').getByText('Oak and linen.', { exact: true }).waitFor();
  await press(page, 'Toggle right panel');
  await page.getByRole('tab', { name: 'History' }).click();
  // An empty list would also hold no entry without the name, so one entry must be there before the
  // count means anything.
  await page.locator('.cvl-right-panel').getByRole('option').first().waitFor();
  expect(await page.getByRole('option').filter({ hasNotText: 'Imre' }).count()).toBe(0);

  await page.keyboard.press('Control+k');
  // The line break at the end is typed as Enter, which runs the command.
  await page.keyboard.type('new canvas\n');
  await enterOn('textbox', 'Canvas name', 'Stand');
  await page.locator('.excalidraw:focus').waitFor();
});
