/*
 * Drives the real app through its page, against a cloud played on this machine, from a folder that
 * is only local to one whose tasks and conversations run in the cloud. The setup puts an agent of
 * the same name, with different contents, on both sides, which gives the tests a conflict to
 * settle. App, page, cloud and folder are shared, so a test can't run without those before it: the
 * first one signs in, and the later ones build on that. Results are checked on the page and also
 * in the cloud itself. Errors that the page throws are gathered on the side and fail the test in
 * which they came up.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Bridge } from '@corvelane/shared/bridge';
import type { Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { barriers } from './barriers.ts';
import { openApp, type RunningApp } from './running-app.ts';
import { startCloud, type StandInCloud } from './stand-ins/cloud/cloud.ts';

// A person lets their folder follow the cloud. Each test goes on where the one before it ended.

declare const corvelane: Pick<Bridge, 'account' | 'cloud'>;

const folder = mkdtempSync(join(tmpdir(), 'corvelane-sync-'));
let cloud: StandInCloud;
let app: RunningApp;
let page: Page;
const problems: string[] = [];

beforeAll(async () => {
  cloud = await startCloud();
  // Scout exists here and in the cloud with different contents, and Quill only here. The second
  // test needs both cases.
  await cloud.personalFolder(cloud.mara).write('Agents/Scout.md', 'from elsewhere\n');
  const agents = join(folder, 'personal/Agents');
  mkdirSync(agents, { recursive: true });
  writeFileSync(join(agents, 'Scout.md'), 'from here\n');
  writeFileSync(join(agents, 'Quill.md'), 'writes\n');
  const env = { ...cloud.browser.env, CORVELANE_CLOUD_API: cloud.address, CORVELANE_CLOUD_SITE: cloud.site };
  app = await openApp({ folder, env });
  page = app.page;
  // Listens from here on, after the app has opened.
  page.on('pageerror', (error) => problems.push(error.message));
});
afterAll(async () => {
  // The setup may have failed before either was there, hence the question marks. The app goes
  // first, while its cloud still answers, and the folder last, when nothing should be writing to
  // it; the retries help where a file is still held.
  await app?.close();
  await cloud?.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});
// Taking the errors out while comparing keeps one test's error from failing the next test as well.
afterEach(() => expect(problems.splice(0)).toEqual([]));

/**
 * The page is looked up at each call, as it doesn't exist yet when this line is read. A name given
 * as a string must match in full; for a pattern "exact" has no effect.
 */
const button = (name: string | RegExp, within: Page | Locator = page): Locator =>
  within.getByRole('button', { name, exact: true });
const settings = (): Locator => page.locator('cvl-sync-settings');
/**
 * Runs inside the page, where the app's bridge is a global, and hands back just the names, since a
 * result has to be serialized on its way out.
 */
const inTheCloud = async (): Promise<string[]> =>
  (await page.evaluate(() => corvelane.cloud.workspaces())).map(({ name }) => name);

test('a folder says what goes up, and stays as it was when that is not wanted', async () => {
  await page.evaluate(() => (location.hash = '#/settings'));
  await button('Sync', page.getByRole('navigation', { name: 'Settings' })).click();
  await settings().getByText('Only on this device.').waitFor();
  // Signing in comes first, and the folder goes on from there.
  await button('Sync this workspace', settings()).click();
  const dialog = page.getByRole('dialog', { name: 'Sync Acme' });
  await dialog.getByText(/pages.* will upload/).waitFor();
  expect(await barriers(page, 'cvl-dialog-frame')).toEqual([]);
  await button('Cancel', dialog).click();
  await dialog.waitFor({ state: 'detached' });
  // Cancelling must leave no workspace behind in the cloud, and the settings have to say the same.
  await expect.poll(inTheCloud).toEqual([]);
  await settings().getByText('Only on this device.').waitFor();
});

test('what the person made here comes into their account once they want it', async () => {
  const dialog = page.getByRole('dialog', { name: 'Bring your local agents and skills into your account?' });
  // It waited for the other question.
  await dialog.getByText('Your account has an agent with this name.').waitFor();
  expect(await barriers(page, 'cvl-dialog-frame')).toEqual([]);
  // Putting the question off must not lose it: the same dialog has to open again from the
  // settings.
  await button('Not now', dialog).click();
  await button('Add to account', settings()).click();
  // Scout needs a choice because both sides have one. Quill has no counterpart, so it goes up
  // without being asked about.
  await dialog.getByRole('combobox', { name: 'What to do with Scout' }).click();
  await page.getByRole('option', { name: 'Use the local version' }).click();
  await button('Add to account', dialog).click();
  await settings().getByText('Synced with your account.').waitFor();
  // Read after the page says that it is synced; before that the files might still be on their way.
  const own = cloud.personalFolder(cloud.mara).contents();
  expect(own.get('Agents/Scout.md')).toContain('from here');
  expect(own.get('Agents/Quill.md')).toContain('writes');
});

test('a folder that is being connected keeps its dialog, and follows its workspace then', async () => {
  await expect.poll(() => button('Sync this workspace', settings()).isEnabled()).toBe(true);
  await button('Sync this workspace', settings()).click();
  const dialog = page.getByRole('dialog', { name: 'Sync Acme' });
  await button('Start syncing', dialog).click();
  // Pressed right after the start, this must not call the connecting off: the workspace still has
  // to turn up in the cloud.
  await page.keyboard.press('Escape');
  await settings().getByText('Running on this device.').waitFor();
  await dialog.waitFor({ state: 'detached' });
  expect(await inTheCloud()).toEqual(['Acme']);
  await button('Synced').waitFor();
  expect(await barriers(page, 'cvl-sync-settings')).toEqual([]);
});

test('a task is handed to the cloud, runs there, and is taken back', async () => {
  await page.evaluate(() => (location.hash = '#/task/new'));
  const task = page.locator('cvl-task-page');
  await task.getByLabel('Name').fill('Water the plants');
  await task.getByRole('radio', { name: 'Recurring' }).check();
  // A locator searches again at each use, so this one still works after the page has changed with
  // a save.
  const inCloud = task.getByRole('switch', { name: /Run in the cloud/ });
  await inCloud.check();
  await button('Save', task).click();
  // Saving alone doesn't hand the task over; the person has to approve it first.
  const question = page.getByRole('dialog', { name: 'Run Water the plants in the cloud?' });
  await question.getByText('Runs on Corvelane AI.').waitFor();
  await button('Approve', question).click();
  // Either text will do, since the cloud may or may not have taken over by the time the page is
  // read.
  await task
    .locator('.cvl-task-head')
    .getByText(/Runs in the cloud|until the cloud takes over/)
    .waitFor();
  expect(await inCloud.isChecked()).toBe(true);
  expect(await barriers(page, 'cvl-task-page')).toEqual([]);

  // The way back goes without a question: saving is enough.
  await inCloud.uncheck();
  await button('Save', task).click();
  await task.getByText('Runs on this device').waitFor();
  await expect.poll(() => inCloud.isChecked()).toBe(false);
});

test('a conversation is moved to the cloud, and its answer comes here', async () => {
  // Set before the message is sent, so that the run finds its answer waiting.
  cloud.nextRun({ text: 'The plants are well.' });
  await page.evaluate(() => (location.hash = '#/tasks'));
  await button('Toggle right panel').click();
  const chat = page.locator('cvl-agent-panel');
  await button('Connectors', chat).click();
  await page.getByRole('menuitemradio', { name: 'Cloud' }).click();
  await chat.getByRole('textbox', { name: 'Message' }).click();
  await page.keyboard.type('How are the plants?');
  await page.keyboard.press('Enter');
  await chat.getByText('The plants are well.', { exact: true }).waitFor();
  // The menu is opened again to see that the choice outlasted the sending, and closed afterwards.
  await button('Connectors', chat).click();
  expect(await page.getByRole('menuitemradio', { name: 'Cloud' }).isChecked()).toBe(true);
  await page.keyboard.press('Escape');
});
