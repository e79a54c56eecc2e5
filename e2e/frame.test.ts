/*
 * Tests what surrounds the pages: the command palette, the header, the side panels, the focus, and
 * what happens when the engine dies. One application serves all the tests, and they share its
 * state, so the order counts: the way back from the graph, for instance, leads to the Tasks screen
 * that the test before it opened. An Escape before each test closes what the last one may have
 * left open. Text is checked on the disk as well as in the window.
 */
import { readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { Bridge } from '@corvelane/shared/bridge';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openApp, type RunningApp } from './running-app.ts';

declare const corvelane: Bridge;

let app: RunningApp;
/**
 * A function, like the two below it, because app is not set until beforeAll has run.
 */
const button = (name: string) => app.page.getByRole('button', { name, exact: true });
const palette = () => app.page.getByRole('dialog', { name: 'Command palette' });
const editor = () => app.page.locator('.cm-content');
const onDisk = (path: string): string => readFileSync(join(app.workspace, 'Data', path), 'utf8');
const patient = { timeout: 20_000 };

beforeAll(async () => {
  app = await openApp();
});
afterAll(() => app?.close());
beforeEach(() => app.page.keyboard.press('Escape'));

/**
 * Relies on the first line of a page holding its file name: for Launch/Press kit.md it waits for
 * "Press kit".
 */
const openPage = async (name: string): Promise<void> => {
  await app.page.evaluate((path) => (location.hash = `#/page/${encodeURIComponent(path)}`), name);
  // Until then the page before it takes the keys.
  await editor().locator('.cm-line').first().getByText(basename(name, '.md')).waitFor();
};

test('a few letters find a command, and Enter runs it', async () => {
  const { keyboard } = app.page;
  await keyboard.press('Control+k');
  await palette().waitFor();
  await keyboard.type('go tas');
  await keyboard.press('Enter');
  await app.page.getByRole('tablist', { name: 'Task views' }).waitFor();
  expect(await palette().count()).toBe(0);

  // With nothing typed, the command that was just run has to stand first. The same keys pressed
  // again close the palette.
  await keyboard.press('Control+p');
  await expect.poll(() => palette().getByRole('option').first().textContent()).toContain('Go to Tasks');
  await keyboard.press('Control+p');
  await expect.poll(() => palette().count()).toBe(0);
});

test('the palette comes back when it is asked for before the window has drawn its going', async () => {
  await app.page.keyboard.press('Control+k');
  await palette().getByRole('combobox').fill('go');
  await app.page.evaluate(() => {
    // Both keys are sent within one call into the window, which leaves no time to draw in between.
    // The focused element is looked up for each key anew, as Escape may move the focus.
    for (const key of [{ key: 'Escape' }, { key: 'k', ctrlKey: true }])
      document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { ...key, bubbles: true, cancelable: true }));
  });
  // An empty field shows that the palette was opened afresh, since "go" had been typed into the
  // old one.
  expect(await palette().getByRole('combobox').inputValue()).toBe('');
});

test('keys that come faster than the palette reach it, and not the page', async () => {
  await openPage('Roadmap.md');
  await editor().click();
  const before = onDisk('Roadmap.md');
  const { keyboard } = app.page;
  // Control is held by hand, so that the k and the letters after it can all be sent in one go.
  await keyboard.down('Control');
  const keys = ['g', 'o', 'x', 'Backspace', 'Space', 't', 'a', 's', 'Enter'];
  // No key waits for the one before it to be handled. The x is taken back by Backspace, so "go
  // tas" remains, and a key that is lost or out of order would spoil the search.
  await Promise.all([keyboard.press('k'), keyboard.up('Control'), ...keys.map((key) => keyboard.press(key))]);
  await app.page.getByRole('tablist', { name: 'Task views' }).waitFor();
  expect(onDisk('Roadmap.md')).toBe(before);
});

test('the header leads to screens and back, and shows what is open', async () => {
  await button('Graph view').click();
  await expect.poll(() => button('Graph view').getAttribute('aria-pressed')).toBe('true');
  await button('Back').click();
  await app.page.getByRole('tablist', { name: 'Task views' }).waitFor();
  await openPage('Launch/Press kit.md');
  const title = app.page.locator('cvl-title');
  await expect.poll(() => title.innerText()).toMatch(/^Acme\s*›\s*Launch\s*›\s*Press kit$/);
  await title.getByRole('button', { name: 'Acme' }).click();
  await expect.poll(() => title.innerText()).toBe('Acme');
});

test('the panels are as wide as their dividers say, also by keyboard', async () => {
  const sidebar = app.page.getByRole('complementary', { name: 'Sidebar' });
  // Rounded, because the browser may lay the panel out at fractions of a pixel.
  const width = async (): Promise<number> => Math.round((await sidebar.boundingBox())!.width);
  const before = await width();
  await app.page.getByRole('separator', { name: 'Width of the sidebar' }).focus();
  await app.page.keyboard.press('ArrowRight');
  // One press of the arrow key moves the divider by 16 pixels. The same width must return after
  // the sidebar was hidden and shown again.
  await expect.poll(width).toBe(before + 16);
  await app.page.keyboard.press('Control+\\');
  await expect.poll(() => sidebar.count()).toBe(0);
  await button('Toggle sidebar').click();
  await expect.poll(width).toBe(before + 16);
});

test('Tab leads through a page with a table, and the bar over a selection stays behind', async () => {
  await openPage('Launch/Launch plan.md');
  await editor().getByRole('cell', { name: 'Priya' }).waitFor();
  const { keyboard } = app.page;
  await editor().focus();
  await keyboard.press('Escape');
  const hasLeft = () => button('Trash').evaluate((trash) => trash === document.activeElement);
  // Looks before each press and stops when Trash has the focus. Twelve is the limit, so a table
  // that holds on to Tab fails the test and does not hang it.
  for (let presses = 0; presses < 12 && !(await hasLeft()); presses++) await keyboard.press('Tab');
  expect(await hasLeft()).toBe(true);

  await editor().focus();
  await keyboard.press('Control+a');
  const bubble = app.page.getByRole('toolbar', { name: 'Format selection' });
  await bubble.waitFor();
  // The text stays selected, but the focus is gone from the editor, and the bar has to go with it.
  await button('Trash').focus();
  await bubble.waitFor({ state: 'hidden' });
});

test('what is typed is in the file soon, and nothing is lost when the engine is', async () => {
  await openPage('Roadmap.md');
  await editor().click();
  await app.page.keyboard.press('Control+End');
  await app.page.keyboard.type('Winter: rest.');
  // Nothing has asked for saving here, so the text must reach the file by itself.
  await expect.poll(() => onDisk('Roadmap.md'), patient).toContain('Winter: rest.');

  const { processes } = await app.page.evaluate(() => corvelane.machineResources());
  process.kill(processes.find(({ kind }) => kind === 'engine')!.pid, 'SIGKILL');
  const toast = app.page.getByRole('alert').filter({ hasText: 'The workspace engine stopped.' });
  await toast.waitFor();
  // Moves the focus out of the editor. Saving and searching then both meet the dead engine, and
  // still there must be one toast and not one for each attempt.
  await button('Home').focus();
  await app.page.keyboard.press('Control+s');
  await app.page.keyboard.press('Control+Shift+F');
  const search = app.page.getByRole('dialog', { name: 'Search' });
  await search.getByRole('combobox').fill('linen');
  await search.getByText('The workspace engine stopped.').waitFor();
  await app.page.keyboard.press('Escape');
  await expect.poll(() => toast.count()).toBe(1);
  // Typed while the engine is gone. The file gets these words after the workspace is reopened, so
  // the window has to keep them until then.
  await editor().click();
  await app.page.keyboard.press('Control+End');
  await app.page.keyboard.type(' And read.');
  await toast.getByRole('button', { name: 'Reopen workspace' }).click();
  await expect.poll(() => onDisk('Roadmap.md'), patient).toContain('Winter: rest. And read.');
});
