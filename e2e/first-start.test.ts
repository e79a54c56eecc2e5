import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Bridge } from '@corvelane/shared/bridge';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { heading, type NewDevice, newDevice, press } from './first-start.ts';

declare const corvelane: Bridge;

let device: NewDevice;
beforeEach(async () => void (device = await newDevice([{ text: 'Nice to meet you.' }])));
afterEach(() => device.close());

const settingsOf = (workspace: string) => JSON.parse(readFileSync(join(workspace, '.corvelane/settings.json'), 'utf8'));

test('a newcomer has a folder and an agent that answers, and the next start goes straight there', async () => {
  const first = await device.start();
  const { page } = first;
  await press(page, 'Get started');
  const folder = page.getByRole('textbox', { name: 'Folder' });
  await expect.poll(() => folder.inputValue()).toBe(join(device.home, 'Documents/Corvelane'));

  await folder.fill('Notes');
  await press(page, 'Use this folder');
  await page.getByRole('alert').getByText('full path').waitFor();
  await folder.fill('~/Notes');
  await press(page, 'Use this folder');
  const workspace = join(device.home, 'Notes');

  await page.getByRole('textbox', { name: 'Your name' }).fill(' Mara ');
  await page.keyboard.press('Enter');
  await heading(page, 'One folder for everything you know');
  expect(settingsOf(workspace).profile.name).toBe('Mara');
  for (const next of ['Your AI team', 'Hand over work', 'How would you like to start?']) {
    await press(page, 'Next');
    await heading(page, next);
  }
  await page.locator('[data-start=empty]').click();
  await press(page, 'Skip for now');

  await page.getByRole('tab', { name: 'Your own key' }).click();
  await page.getByRole('button', { name: 'OpenAI' }).click();
  await page.getByLabel('OpenAI API key').fill('scripted');
  await press(page, 'Open my workspace');
  await page.getByRole('heading', { name: /Mara/ }).waitFor();
  expect(settingsOf(workspace).ai.defaultModel).toMatch(/^openai:/);
  await page.getByRole('textbox', { name: 'Message' }).click();
  await page.keyboard.type('Hello');
  await page.keyboard.press('Enter');
  await page.getByText('Nice to meet you.', { exact: true }).waitFor();
  await first.close();

  const again = await device.start();
  await again.page.getByRole('heading', { name: /Mara/ }).waitFor();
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

  await page.reload();
  await press(page, 'Get started');
  await expect.poll(() => folder.inputValue()).toBe(workspace);
  await press(page, 'Use this folder');
  await expect.poll(() => name.inputValue()).toBe('Mara');

  const { processes } = await page.evaluate(() => corvelane.machineResources());
  process.kill(processes.find(({ kind }) => kind === 'engine')!.pid, 'SIGKILL');
  await expect.poll(() => app.log()).toContain('engine worker exited');
  await name.fill('Mara Dusk');
  await press(page, 'Next');
  await heading(page, 'One folder for everything you know');
  expect(settingsOf(workspace).profile.name).toBe('Mara Dusk');

  await press(page, 'Skip setup');
  await page.getByRole('heading', { name: /Mara Dusk/ }).waitFor();
  expect(existsSync(join(device.home, 'Documents/Corvelane'))).toBe(false);
});

test('each step takes the keys where it asks, Enter leads on, and the name is in the history', async () => {
  const { page } = await device.start();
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
  await enterOn('button', 'With my notes');
  await enterOn('button', 'Skip for now');
  await heading(page, 'Create a free account');
  await page.keyboard.press('Tab');
  await enterOn('button', 'Skip for now');
  await enterOn('button', 'Open my workspace');
  await page.getByRole('heading', { name: /, Imre\./ }).waitFor();

  await page.keyboard.press('Control+n');
  await enterOn('textbox', 'Page name', 'Ideas');
  await enterOn('textbox', 'Text', 'Oak and linen.');
  await press(page, 'Toggle right panel');
  await page.getByRole('tab', { name: 'History' }).click();
  await page.locator('.cvl-right-panel').getByRole('option').first().waitFor();
  expect(await page.getByRole('option').filter({ hasNotText: 'Imre' }).count()).toBe(0);
});
