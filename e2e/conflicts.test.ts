/*
 * Drives the app's page while a cloud that the tests can write to and make fail runs beside it.
 * What a test does in the page is checked in three places: on the page, in the files of the app's
 * workspace, and in the contents of the cloud workspace. All tests share one app, one page and one
 * cloud, so their order matters: the second connects the folder to Studio, the third needs that
 * connection to make a conflict, and the fourth ends it. Errors thrown in the page gather in one
 * list, which is checked after each test.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Bridge } from '@corvelane/shared/bridge';
import type { Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { askEngine } from './ask-engine.ts';
import { barriers } from './barriers.ts';
import { openApp, type RunningApp } from './running-app.ts';
import { STAND_LAYOUT } from './sample-canvas.ts';
import { type CloudWorkspace, startCloud, type StandInCloud } from './stand-ins/cloud/cloud.ts';

// A folder joins a workspace that has some of its pages already. Each test goes on where the one before it ended.

declare const corvelane: Pick<Bridge, 'account'>;

const folder = mkdtempSync(join(tmpdir(), 'corvelane-conflicts-'));
let cloud: StandInCloud;
let studio: CloudWorkspace;
let app: RunningApp;
let page: Page;
const problems: string[] = [];

beforeAll(async () => {
  cloud = await startCloud();
  // These four paths are the ones that later need attention, because the folder holds other text
  // under the same names. The canvas keeps the first two elements of the layout, so it is still a
  // canvas that can be drawn, but not the same one.
  const content = {
    'Data/Budget.csv': 'Item,Cost\nLamps,9\n',
    'Data/Roadmap.md': '# Roadmap\nWinter: sleep.\n',
    'Data/Weekly notes.md': 'Theirs.\n',
    'Data/Launch/Stand layout.excalidraw': JSON.stringify({
      ...JSON.parse(STAND_LAYOUT),
      elements: JSON.parse(STAND_LAYOUT).elements.slice(0, 2),
    }),
  };
  studio = await cloud.workspace({ content });
  await cloud.workspace({ name: 'Archive' });
  // The two addresses come after the spread, so they win should the browser's variables hold the
  // same names.
  const env = { ...cloud.browser.env, CORVELANE_CLOUD_API: cloud.address, CORVELANE_CLOUD_SITE: cloud.site };
  app = await openApp({ folder, env });
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
  await page.evaluate(() => corvelane.account.signIn());
});
afterAll(async () => {
  // When `beforeAll` fails halfway, `app` or `cloud` is still undefined; the `?.` lets the rest of
  // the cleanup run. The folder goes last, after the app that works in it has closed, and removal
  // is tried again if a file is still busy.
  await app?.close();
  await cloud?.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});
// `splice(0)` empties the list while reading it, so an error fails the test in which it came and
// not the ones after it.
afterEach(() => expect(problems.splice(0)).toEqual([]));

/**
 * Names must match exactly, since some contain others: "Keep both" and "Keep both…", "Connect" and
 * "Connect Studio". The default for `within` is read at each call, by which time `beforeAll` has
 * set `page`.
 */
const button = (name: string, within: Page | Locator = page): Locator =>
  within.getByRole('button', { name, exact: true });
const dialog = (name: string): Locator => page.getByRole('dialog', { name, exact: true });
/**
 * An entry of the log is named by its path below `Data`, as in "Launch/Stand layout.excalidraw",
 * while the dialog that it opens has just the file's name.
 */
const item = (name: string): Locator => dialog('Activity log').getByRole('listitem', { name, exact: true });
const stored = (name: string): string => readFileSync(join(app.workspace, 'Data', name), 'utf8');
const inCloud = (name: string): string => String(studio.contents().get(`Data/${name}`));

async function openSection(name: string): Promise<void> {
  await page.evaluate(() => (location.hash = '#/settings'));
  await button(name, page.getByRole('navigation', { name: 'Settings' })).click();
}

test('a workspace is renamed and deleted in the cloud, and a refusal stands beside it', async () => {
  await openSection('Workspaces');
  await button('Rename in cloud: Archive').click();
  await page.getByRole('textbox', { name: 'Name' }).fill('Attic');
  await page.keyboard.press('Enter');
  await button('Rename in cloud: Attic').waitFor();

  // Set after the rename and never lifted here: the first removal fails, the second goes through.
  // The test thus relies on the trouble striking a single request. The failed removal must leave
  // the row in place, or `remove` would find no button the second time.
  cloud.trouble('DELETE /api/workspaces/*', { drop: 'before' });
  const remove = async (): Promise<void> => {
    await button('Delete from cloud: Attic').click();
    await button('Delete', dialog('Delete Attic from the cloud?')).click();
  };
  await remove();
  await page.getByText('Corvelane Cloud cannot be reached.').waitFor();
  await remove();
  await button('Rename in cloud: Attic').waitFor({ state: 'detached' });
});

test('what both have is compared, kept, replaced or saved beside', async () => {
  await openSection('Sync');
  await button('Connect to an existing cloud workspace…').click();
  await button('Connect Studio').click();
  await button('Connect', dialog('Connect to Studio')).click();
  // One for each path in `content`. The steps below settle them one by one, each in another way,
  // until none is left.
  await page.getByText('4 items need attention.', { exact: true }).first().waitFor();
  await button('Review').click();
  expect(await barriers(page, 'cvl-dialog-frame')).toEqual([]);

  await button('Compare', item('Roadmap.md')).click();
  await dialog('Compare').getByText('Winter: sleep.').waitFor();
  await page.keyboard.press('Escape');
  // The folder's text stays as it is, so it can be read as soon as the entry is gone. The cloud
  // receives it in its own time and has to be polled.
  await button('Keep my version', item('Roadmap.md')).click();
  await item('Roadmap.md').waitFor({ state: 'detached' });
  expect(stored('Roadmap.md')).toContain('Autumn: Dawn.');
  await expect.poll(() => inCloud('Roadmap.md')).toContain('Autumn: Dawn.');

  await button('Compare', item('Budget.csv')).click();
  await button('Keep both…', dialog('Budget.csv')).click();
  // The name that the dialog offers is confirmed unchanged first, to see it refused as taken.
  // After that the cloud's text (Lamps,9) stands in Budget.csv and the folder's own (Lamps,18500)
  // under the new name.
  await button('Keep both', dialog('Keep both')).click();
  await dialog('Keep both').getByText('Something else in that folder already has the name.').waitFor();
  await dialog('Keep both').getByLabel('Name').fill('Budget of mine.csv');
  await page.keyboard.press('Enter');
  await dialog('Budget.csv').waitFor({ state: 'detached' });
  expect([stored('Budget.csv'), stored('Budget of mine.csv')]).toEqual([
    'Item,Cost\nLamps,9\n',
    'Item,Cost\nLamps,18500\nStand,1850\n',
  ]);

  const layout = 'Launch/Stand layout.excalidraw';
  await button('Compare', item(layout)).click();
  for (const version of ['Your version', 'In the folder now']) {
    await dialog('Stand layout.excalidraw').getByRole('img', { name: version }).waitFor();
  }
  // Keeping the other version gives up the folder's own, so a second dialog has to confirm it,
  // both from the comparison and from the log.
  await button('Keep the other version', dialog('Stand layout.excalidraw')).click();
  await button('Delete my version', dialog('Delete your version?')).click();
  await item(layout).waitFor({ state: 'detached' });

  await button('Keep the other version', item('Weekly notes.md')).click();
  await button('Delete my version', dialog('Delete your version?')).click();
  await page.getByText('Nothing needs your attention.').waitFor();
  expect(stored('Weekly notes.md')).toBe('Theirs.\n');
  await page.keyboard.press('Escape');
});

test('a file that changed on two devices waits for the person, who may put theirs back', async () => {
  // With the sync paused, both sides change before either hears of the other. Without the pause
  // the first write could travel across and the second would simply follow it, with no conflict.
  await askEngine(page, 'cloud.pause', {});
  writeFileSync(join(app.workspace, 'Data/Budget.csv'), 'mine\n');
  await studio.write('Data/Budget.csv', 'theirs\n');
  await askEngine(page, 'cloud.resume', {});
  await button('Review').click();
  await item('Budget.csv').getByText('Changed on two devices at the same time.').waitFor();
  // While the conflict waits, the cloud's text already stands in the folder. "Keep my version"
  // therefore has to bring back text that the file no longer holds, and then send it to the cloud.
  expect(stored('Budget.csv')).toBe('theirs\n');
  await button('Keep my version', item('Budget.csv')).click();
  await page.getByText('Nothing needs your attention.').waitFor();
  expect(stored('Budget.csv')).toBe('mine\n');
  await expect.poll(() => inCloud('Budget.csv')).toBe('mine\n');
});

test('whoever may only read a workspace sees so, and writes nothing that would be refused', async () => {
  const content = { 'Data/Roadmap.md': 'Theirs to write.\n' };
  const { id: workspaceId } = await cloud.workspace({ name: 'Theirs', roles: { mara: 'viewer' }, content });
  // Closes what the test before left open. The folder must also be disconnected from Studio before
  // it can be offered another workspace.
  await page.keyboard.press('Escape');
  await askEngine(page, 'cloud.disconnect', {});
  await button('Connect to an existing cloud workspace…').click();
  await button('Connect Theirs').click();
  await dialog('Connect to Theirs').getByText('nothing from this folder can go there').waitFor();
  expect(await button('Connect', dialog('Connect to Theirs')).isDisabled()).toBe(true);
  await button('Cancel', dialog('Connect to Theirs')).click();
  await page.keyboard.press('Escape');

  // As a folder that lost the right to write.
  await askEngine(page, 'cloud.connect', { workspaceId, name: 'Theirs' });
  // The dialog keeps its Connect button disabled for a viewer, so the engine had to be told to
  // connect directly. This is how the state comes about in which a connected folder may not write.
  await page.getByRole('button', { name: /Read only$/ }).waitFor();
  await page.evaluate(() => (location.hash = '#/page/Roadmap.md'));
  await page.getByText('You can only read this workspace.', { exact: true }).waitFor();
  // The attribute is text, hence 'false' in quotes. It is polled because the editor may turn
  // read-only a moment after the notice shows.
  await expect.poll(() => page.locator('.cm-content').getAttribute('contenteditable')).toBe('false');
});
