/*
 * Works the parts of the interface kit in a served gallery, mostly by keyboard, and checks where
 * the focus goes and what the parts report. One browser page serves the whole run but is loaded
 * anew before each test, so the tests do not build on one another. `keys` sends to whatever has
 * the focus, `focused` tells what that is, and `said` reads the line a section prints about the
 * last choice. Assertions poll because focus and text may move after the key press. An uncaught
 * error or a console error fails the test it happened in.
 */
import type { Browser, Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { barriers } from './barriers.ts';
import { serveGallery } from './gallery-server.ts';
import { launchBrowser } from './launch-browser.ts';

let gallery: Awaited<ReturnType<typeof serveGallery>>;
let browser: Browser;
let page: Page;
/**
 * The listeners look up this variable at each error, so the new array from `beforeEach` takes over
 * without new listeners.
 */
let failures: string[];

beforeAll(async () => {
  gallery = await serveGallery();
  browser = await launchBrowser();
  // The fixed locale gives dates the form the calendar test looks for, such as Apr 13, 2026.
  page = await browser.newPage({ viewport: { width: 1280, height: 840 }, locale: 'en-US', reducedMotion: 'reduce' });
  page.on('pageerror', (error) => failures.push(error.message));
  page.on('console', (message) => message.type() === 'error' && failures.push(message.text()));
});

afterAll(async () => {
  await browser?.close();
  gallery?.close();
});

beforeEach(async () => {
  failures = [];
  await page.goto(gallery.address);
  await section('Rows').waitFor({ timeout: 30_000 });
});

afterEach(() => expect(failures).toEqual([]));

const section = (title: string): Locator =>
  page.locator('section', { has: page.getByRole('heading', { name: title, exact: true, level: 2 }) });
const button = (name: string): Locator => page.getByRole('button', { name, exact: true });
const keys = async (...names: string[]): Promise<void> => {
  for (const name of names) await page.keyboard.press(name);
};
/** The accessible name of what has the focus. */
const focused = (): Promise<string | null> =>
  page.evaluate(
    () => document.activeElement?.ariaLabel || document.activeElement?.textContent?.trim().replace(/\s+/g, ' ') || null,
  );
/**
 * A section may print more than one output, and this reads its first. The command list prints to
 * the last one of Choosing and is read there directly.
 */
const said = (title: string): Promise<string> => section(title).locator('output').first().innerText();

const expectAccessible = async (within: string): Promise<void> => expect(await barriers(page, within)).toEqual([]);

test('a menu opens, finds its items by letter and gives the focus back', async () => {
  await button('File menu').focus();
  await keys('Enter');
  await expect.poll(focused).toContain('Rename');
  await expectAccessible('[role=menu]');
  await keys('m');
  await expect.poll(focused).toContain('Move to…');
  await keys('ArrowDown', 'Enter'); // Duplicate is not to be had
  await expect.poll(() => said('Floating')).toBe('Nothing chosen');
  // Enter on the unavailable item must leave the menu open, with nothing chosen, for Escape to
  // close.
  await keys('Escape');
  await expect.poll(focused).toBe('File menu');
  // ArrowDown on the closed button opens the menu as Enter does, with the first item in focus.
  await keys('ArrowDown', 'Enter');
  await expect.poll(() => said('Floating')).toBe('Rename');
  await expect.poll(focused).toBe('File menu');
});

test('submenus, ticks and choices answer to the keyboard', async () => {
  await button('Application menu').focus();
  // Enter opens the menu, ArrowDown goes to View and ArrowRight enters its submenu.
  await keys('Enter', 'ArrowDown', 'ArrowRight');
  const sidebar = page.getByRole('menuitemcheckbox', { name: 'Sidebar' });
  await expect.poll(() => sidebar.getAttribute('aria-checked')).toBe('true');
  await expect.poll(focused).toContain('Sidebar');
  await keys('ArrowLeft');
  await expect.poll(focused).toBe('View');
  // Enter on a submenu item closes both levels, so the focus ends on the button and not on View.
  await keys('ArrowRight', 'ArrowDown', 'ArrowDown', 'Enter');
  await expect.poll(focused).toBe('Application menu');
  await keys('Enter', 'End', 'ArrowUp', 'ArrowRight');
  await expect.poll(() => page.getByRole('menuitemradio', { checked: true }).innerText()).toContain('Source');
});

test('the menu key opens a context menu, and the focus returns to where it was', async () => {
  await button('Right click here').focus();
  await keys('Shift+F10');
  await page.getByRole('menu').waitFor();
  await keys('Escape');
  await page.getByRole('menu').waitFor({ state: 'detached' });
  await expect.poll(focused).toBe('Right click here');
});

test('a question from a menu keeps the focus until it is answered', async () => {
  await button('File menu').focus();
  // End jumps to the last item, the one that asks. Cancel has the focus first, so a second Enter
  // would refuse.
  await keys('Enter', 'End', 'Enter');
  const dialog = page.getByRole('dialog', { name: 'Move “Launch plan” to the trash?' });
  await dialog.waitFor();
  await expect.poll(focused).toBe('Cancel');
  await expectAccessible('[role=dialog]');
  // Three Tabs lead back to Cancel and not out of the dialog to the page behind.
  await keys('Tab', 'Tab', 'Tab');
  await expect.poll(focused).toBe('Cancel');
  // Escape counts as a No. The menu item that asked is gone by then, so the focus goes to the
  // button of its menu.
  await keys('Escape');
  await dialog.waitFor({ state: 'detached' });
  await expect.poll(() => said('Floating')).toBe('No');
  await expect.poll(focused).toBe('File menu');

  await button('Question').press('Enter');
  await expect.poll(focused).toBe('Restore');
  await keys('Enter');
  await expect.poll(() => said('Floating')).toBe('Yes');

  // The answer carries the tick even when the question is refused.
  await button('Delete…').press('Enter');
  await page.getByLabel('Delete its files too').check();
  await button('Cancel').click();
  await expect.poll(() => said('Floating')).toBe('{"confirmed":false,"checked":true}');
});

test('Escape closes one layer at a time', async () => {
  await button('Form').press('Enter');
  const dialog = page.getByRole('dialog', { name: 'New workspace' });
  await button('Create…').press('Enter');
  await page.getByRole('menu').waitFor();
  await keys('Escape');
  await page.getByRole('menu').waitFor({ state: 'detached' });
  // Checked after the menu has gone, since the same Escape could have taken the dialog with it.
  await expect.poll(() => dialog.isVisible()).toBe(true);
  await keys('Escape');
  await dialog.waitFor({ state: 'detached' });
  await expect.poll(focused).toBe('Form');
});

test('a popover holds the focus and returns it', async () => {
  await button('Context window').press('Enter');
  await page.getByRole('dialog', { name: 'Context window' }).waitFor();
  await expect.poll(focused).toBe('Summarize earlier messages');
  await expectAccessible('[role=dialog]');
  await keys('Tab');
  await expect.poll(focused).toBe('Summarize earlier messages');
  await keys('Escape');
  await expect.poll(focused).toBe('Context window');
  await button('Context window').click();
  await button('Success').click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
});

test('a tooltip names an icon button and shows on keyboard focus', async () => {
  await button('Inbox, 3 waiting').focus();
  await keys('Shift+Tab');
  await expect.poll(focused).toBe('Search');
  const tooltip = page.locator('cvl-tooltip');
  await expect.poll(() => tooltip.innerText()).toContain('⌘⇧F');
  await keys('Escape');
  await tooltip.waitFor({ state: 'detached' });
  await expect.poll(() => button('Inbox, 3 waiting').getAttribute('aria-description')).toBe('Inbox');
});

test('no more than three toasts show, and their buttons are reached from anywhere', async () => {
  await button('Failure').click();
  // One failure and three successes make four, one more than may show. After one is dismissed the
  // failure must be on view: it may not be lost to the newer ones.
  for (let i = 0; i < 3; i++) await button('Success').click();
  const toasts = page.locator('.cvl-toast');
  await expect.poll(() => toasts.count()).toBe(3);
  const region = page.getByRole('region', { name: 'Notifications' });
  await region.getByRole('button', { name: 'Dismiss' }).first().click();
  await expect.poll(() => region.getByRole('alert').innerText()).toContain('The workspace engine stopped.');
  // Alt+T takes the focus to the notifications from wherever it is; two Tabs on is the button that
  // prints Reopened.
  await keys('Alt+t', 'Tab', 'Tab', 'Enter');
  await expect.poll(() => said('Floating')).toBe('Reopened');
});

test('a select is worked by keys alone', async () => {
  const model = page.getByRole('combobox', { name: 'Model' });
  await model.focus();
  await keys('ArrowDown', 'ArrowDown');
  await expectAccessible('[role=listbox]');
  await keys('Enter');
  // The dot belongs to the check: `m3` alone would match `m3s` as well.
  await expect.poll(() => said('Choosing')).toContain('m3 ·');
  await page.keyboard.type('loc');
  await keys('Enter');
  await expect.poll(() => said('Choosing')).toContain('local ·');
  await keys('ArrowUp', 'ArrowUp', 'Enter'); // over the one that is not to be had
  await expect.poll(() => said('Choosing')).toContain('m3s ·');
  await keys('ArrowDown', 'Escape');
  await expect.poll(() => model.getAttribute('aria-expanded')).toBe('false');
});

test('a combobox offers what fits and takes what is new', async () => {
  const folder = page.getByRole('combobox', { name: 'Folder' });
  await folder.focus();
  await page.keyboard.type('lau');
  await expect.poll(() => page.getByRole('listbox', { name: 'Folders' }).getByRole('option').count()).toBe(2);
  await keys('ArrowDown', 'ArrowDown', 'Enter');
  await expect.poll(() => folder.inputValue()).toBe('Launch/Reviewers');
  await expect.poll(() => said('Choosing')).toContain('Launch/Reviewers');
  // `fill` replaces the text. No folder is called April, so Enter takes the text itself as a new
  // one.
  await folder.fill('April');
  await page.getByText('Creates a new folder').waitFor();
  await keys('Enter');
  await expect.poll(() => said('Choosing')).toContain('April');
});

test('a day is found by arrows and pages', async () => {
  const date = page.getByLabel('Date', { exact: true });
  await date.press('Enter');
  await expect.poll(focused).toBe('Thursday, March 5, 2026');
  await expectAccessible('[role=dialog]');
  // March 5 goes a month on to April 5, a week on to April 12 and a day on to April 13.
  await keys('PageDown', 'ArrowDown', 'ArrowRight');
  await expect.poll(focused).toBe('Monday, April 13, 2026');
  await keys('Enter');
  await expect.poll(() => date.innerText()).toBe('Apr 13, 2026');
  await expect.poll(() => date.evaluate((element) => element === document.activeElement)).toBe(true);
});

test('a command list ranks as its owner says and runs the active row', async () => {
  const input = page.getByRole('combobox', { name: 'Command' });
  // The focus stays in the input while `aria-activedescendant` names the active row, so `focused`
  // could not tell it. The attribute selector also takes an id that `#` would need escaped.
  const active = async (): Promise<string> =>
    page.locator(`[id="${await input.getAttribute('aria-activedescendant')}"]`).innerText();
  await input.focus();
  await keys('ArrowDown', 'ArrowDown');
  await expect.poll(active).toBe('Go to Team');
  await page.keyboard.type('page');
  await expect.poll(active).toBe('New page');
  await keys('ArrowUp', 'Enter');
  await expect
    .poll(() => section('Choosing').locator('output').last().innerText())
    .toBe('Move the open page to the trash');
  await expectAccessible('[cvlCommand]');
  await input.fill('nowhere');
  await page.getByText('No command matches that.').waitFor();
});

test('tabs pass over what is disabled and show their panel', async () => {
  await page.getByRole('tab', { name: 'List', exact: true }).click();
  await keys('ArrowRight');
  await expect.poll(focused).toBe('Routines');
  // The panel comes with the arrow key, without Enter.
  await page.getByRole('tabpanel', { name: 'Routines' }).waitFor();
  await keys('ArrowRight');
  await expect.poll(focused).toBe('Board');
  await expectAccessible('cvl-gallery-navigation');
});

test('open documents are selected, closed, pinned and moved', async () => {
  const strip = page.getByRole('tablist', { name: 'Open documents' });
  // Cut to nine characters because the label goes on after the title: Launch plan gives `Launch
  // pl`, and Roadmap gives its name, a comma and a space.
  const names = (): Promise<string[]> =>
    strip.getByRole('tab').evaluateAll((tabs) => tabs.map((tab) => tab.getAttribute('aria-label')!.slice(0, 9)));
  await strip.getByRole('tab', { name: 'Launch plan' }).focus();
  await keys('ArrowLeft', 'Backspace'); // a pinned tab stays
  await expect.poll(names).toEqual(['Roadmap, ', 'Launch pl', 'Stand lay', 'Shortlist']);
  await keys('ArrowLeft');
  await expect.poll(focused).toContain('Shortlist');

  await keys('Shift+F10', 'ArrowDown', 'Enter');
  await expect.poll(names).toEqual(['Roadmap, ', 'Launch pl', 'Shortlist', 'Stand lay']);
  // Dropped at the left edge of Roadmap, the tab asks for a place before it. A pinned tab stays
  // first, so the dropped one lands just behind.
  await strip.getByRole('tab', { name: 'Stand layout' }).dragTo(strip.getByRole('tab', { name: 'Roadmap' }), {
    targetPosition: { x: 2, y: 10 },
  });
  await expect.poll(names).toEqual(['Roadmap, ', 'Stand lay', 'Launch pl', 'Shortlist']);
  await page.getByLabel('Unpin Roadmap').click();
  await page.getByLabel('Close Roadmap').click();
  await expect.poll(names).toEqual(['Stand lay', 'Launch pl', 'Shortlist']);
});

test('rows open, change places and keep their columns by keyboard', async () => {
  const rows = section('Rows');
  await rows.getByRole('button', { name: /Shorten the shop page/ }).press('Space');
  await expect.poll(() => said('Rows')).toBe('Shorten the shop page');
  await expect
    .poll(() =>
      rows
        .locator('.cvl-list-meta')
        .first()
        .evaluate((column) => column.clientWidth),
    )
    .toBe(200);

  const steps = (): Promise<string[]> => rows.getByRole('listitem').allInnerTexts();
  await button('Reorder Ask the reviewers').press('ArrowUp');
  await expect.poll(focused).toBe('Reorder Ask the reviewers');
  // These go to whatever has the focus, so they work only if the handle kept it through the move.
  // In a list of three, two moves are enough to reach the top, and the row has to be there after
  // three presses.
  await keys('ArrowUp', 'ArrowUp');
  await expect.poll(steps).toEqual(['Ask the reviewers', 'Collect the letters', 'Write the shortlist']);
  await expectAccessible('cvl-gallery-rows');

  await button('Advanced').press('Enter');
  await page.getByText('What is rarely needed.').waitFor();
  const divider = page.getByRole('separator', { name: 'Width of the sidebar' });
  await divider.press('ArrowRight');
  await expect.poll(() => divider.getAttribute('aria-valuenow')).toBe('216');
});

test('what is settled hands the focus to the next thing', async () => {
  const settling = section('Settling');
  const press = (request: string, name: string) =>
    settling.getByRole('listitem', { name: request }).getByRole('button', { name }).press('Enter');
  await press('Write to the fair', 'Allow');
  // The settled request hands the focus to the next one, so that somebody at the keyboard can go
  // on without looking for their place.
  await expect.poll(focused).toBe('Search the web');
  await expect.poll(() => page.locator('.cdk-live-announcer-element').innerText()).toBe('Write to the fair: allowed.');
  await press('Search the web', 'Refuse…');
  await expect.poll(focused).toBe('Cancel');
  await keys('Tab', 'Enter');
  await expect.poll(focused).toBe('Read the budget');
  await press('Read the budget', 'Allow'); // the last of them leaves its section
  await expect.poll(focused).toBe('Save');

  await button('Save').press('Enter');
  // The button changes its name and is disabled but has to keep the focus; a further Enter does
  // not move it.
  await expect.poll(() => button('Saved').isDisabled()).toBe(true);
  await keys('Enter');
  await expect.poll(focused).toBe('Saved');
  await button('Remove the note').press('Enter');
  await expect.poll(focused).toBe('Change it');
});
