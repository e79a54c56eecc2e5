/*
 * Types into the app as a writer would and compares the panes with the Markdown files on disk. The
 * tests share one folder and one window, and panes, tabs and text left by one are the starting
 * point of the next. Along the way they kill the engine, change or delete files behind the app's
 * back, move the workspace and restart the app. Place 0 is the left pane and place 1 the right
 * one, until a pane closes and the other moves up to place 0.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { openApp, type RunningApp } from './running-app.ts';

// A morning with a few pages. Each test goes on where the one before it ended.

const folder = mkdtempSync(join(tmpdir(), 'corvelane-writing-'));
const problems: string[] = [];
let app: RunningApp;
let page: Page;

/**
 * Also called in the middle of a test to open the same folder again. It replaces `app` and `page`,
 * which is why the helpers below are functions that read `page` when called.
 */
async function start(): Promise<void> {
  app = await openApp({ folder });
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
}
beforeAll(start);
afterAll(async () => {
  await app?.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});
afterEach(() => expect(problems.splice(0)).toEqual([]));

/**
 * For whatever has to pass through the engine or the disk, which can take longer than a change in
 * the window.
 */
const PATIENCE = { timeout: 20_000 };
const roadmap = join(folder, 'Acme/Data/Roadmap.md');
const plan = join(folder, 'Acme/Data/Launch/Launch plan.md');
const onDisk = (): string => readFileSync(roadmap, 'utf8');
const pane = (place: number): Locator => page.locator('cvl-editor-island').nth(place);
const text = (place: number): Locator => pane(place).locator('.cm-content');
const inTree = (name: string): Locator => page.getByRole('treeitem', { name, exact: true });
/**
 * Lists the tabs of all panes in document order, such as "Weekly notes, pinned (open)" for a
 * pinned tab that is selected.
 */
const tabs = (): Promise<string[]> =>
  page
    .getByRole('tab')
    .evaluateAll((all) => all.map((tab) => `${tab.ariaLabel}${tab.ariaSelected === 'true' ? ' (open)' : ''}`));

const format = (place: number, name: string): Locator =>
  pane(place).getByRole('toolbar', { name: 'Formatting' }).getByRole('button', { name });

async function writeAtEnd(place: number, words: string): Promise<void> {
  // The click gives the pane the focus; without it the keys would go wherever the cursor was.
  await text(place).click();
  await page.keyboard.press('Control+End');
  await page.keyboard.type(words);
}
async function fromMenu(place: number, item: string): Promise<void> {
  await pane(place).getByRole('button', { name: 'More actions' }).click();
  // Looked up in the whole page and not in the pane, so it does not matter where the menu is
  // drawn.
  await page.getByRole('menuitem', { name: item }).click();
}

test('what is written is in the file', async () => {
  await inTree('Roadmap').click();
  await writeAtEnd(0, 'Winter: Noon.');
  // Selects from the end of the line back to its start, so Bold puts its marks around the whole
  // new line.
  await page.keyboard.press('Shift+Home');
  await format(0, 'Bold').click();
  // The whole file is compared, which also shows that the lines above were left as they were.
  await expect.poll(onDisk, PATIENCE).toBe('# Roadmap\nSpring: Dusk. Autumn: Dawn.\n**Winter: Noon.**');
  await expect.poll(() => format(0, 'Bold').getAttribute('aria-pressed')).toBe('true');
});

test('two panes with one page are one text, and the new pane has the cursor', async () => {
  await fromMenu(0, 'Open to the right');
  await text(1).waitFor();
  await expect.poll(() => text(1).evaluate((element) => element === document.activeElement)).toBe(true);
  // There is no click before these keys: they reach the new pane because it has the focus.
  await page.keyboard.press('Control+End');
  await page.keyboard.type('\nThen we rest.');
  await expect.poll(() => text(0).innerText()).toContain('Then we rest.');
});

test('a page shown as source is one text with the page beside it', async () => {
  await pane(0).getByRole('button', { name: 'More actions' }).click();
  // This entry is a radio item, which `fromMenu` would not find.
  await page.getByRole('menuitemradio', { name: 'Source' }).click();
  await expect.poll(() => text(0).innerText()).toContain('**Winter: Noon.**');
  await pane(0).getByRole('button', { name: 'Current view: Editing. Click to read' }).click();
  await expect.poll(() => format(0, 'Bold').isDisabled()).toBe(true);
  // The marks seen in the source a moment ago are gone once the pane is for reading.
  await expect.poll(() => text(0).innerText()).not.toContain('**');
});

test('nothing is lost when the engine dies while somebody writes', async () => {
  // Written in the right pane, because the left one was switched to reading by the test before.
  await writeAtEnd(1, ' Nobody');
  endEngine();
  // The sentence is split by the kill: " Nobody" is typed while the engine lives, the rest when it
  // is gone. Both halves must be in the file after reopening.
  await page.keyboard.type(' saw it fall.');
  await reopen();
  await expect.poll(onDisk, PATIENCE).toContain('Then we rest. Nobody saw it fall.');
  await expect.poll(() => text(0).innerText()).toContain('Nobody saw it fall.');
});

test('a text that changed on disk meanwhile is kept until somebody chooses', async () => {
  // With the engine gone, neither the typed words nor the change on disk is dealt with yet, so the
  // two meet on reopening.
  endEngine();
  await writeAtEnd(1, ' Mine.');
  writeFileSync(roadmap, 'Theirs.');
  await reopen();
  await pane(1).getByRole('button', { name: 'Keep mine (replaces the file on disk)' }).click(PATIENCE);
  await expect.poll(onDisk, PATIENCE).toContain('Nobody saw it fall. Mine.');
});

test('the window comes back as it was left', async () => {
  await inTree('Weekly notes').click({ modifiers: ['Control'] });
  await pane(1).getByRole('tab', { name: 'Weekly notes' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Pin Weekly notes' }).click();
  const widthNow = async (): Promise<number> => (await pane(0).boundingBox())!.width;
  const half = await widthNow();
  await page.getByRole('separator', { name: 'Resize Roadmap and Weekly notes panes' }).press('ArrowRight');
  // The first entry is the left pane; the other two are the right pane, where the pinned tab
  // stands before Roadmap although it was opened later.
  const left = ['Roadmap (open)', 'Weekly notes, pinned (open)', 'Roadmap'];
  await expect.poll(tabs).toEqual(left);
  await expect.poll(widthNow).toBeGreaterThan(half);
  // Read after the poll saw the pane grow, so this is the new width and not `half`.
  const width = await widthNow();

  await app.close();
  await start();
  await text(1).waitFor();
  await expect.poll(tabs).toEqual(left);
  // With zero digits, `toBeCloseTo` allows a difference of less than half a pixel.
  await expect.poll(widthNow).toBeCloseTo(width, 0);
  await expect.poll(() => text(1).innerText()).toContain('The samples arrived.');
});

test('a tab shows the place in its page that it showed before', async () => {
  await inTree('Launch plan').click({ modifiers: ['Control'] });
  await expect.poll(() => text(1).innerText()).toContain('Launch plan');
  await text(1).click();
  await page.keyboard.press('Control+End');
  const inView = () =>
    page.getByText('What we measure').evaluate((heading) => heading.getBoundingClientRect().bottom < innerHeight);
  await expect.poll(inView).toBe(true);
  await pane(1).getByRole('tab', { name: 'Weekly notes' }).click();
  // The other page must really be showing before the way back; otherwise the last check could pass
  // on the view from before.
  await expect.poll(() => text(1).innerText()).toContain('The samples arrived.');
  await pane(1).getByRole('tab', { name: 'Launch plan' }).click();
  await expect.poll(inView).toBe(true);
  await fromMenu(1, 'Find…');
  // Combined with `:focus`, this waits until the search field has the cursor and not merely until
  // it is visible.
  await pane(1).getByRole('textbox', { name: 'Find' }).and(page.locator(':focus')).waitFor();
});

test('a page that another program deletes makes room for the next one', async () => {
  await text(0).click();
  rmSync(roadmap);
  // Roadmap was the left pane's one tab, so that pane goes. The right pane stays with its other
  // tabs and is place 0 from here on.
  await expect.poll(() => page.locator('cvl-editor-island').count(), PATIENCE).toBe(1);
  await expect.poll(() => page.evaluate(() => location.hash)).toBe('#/page/Launch%2FLaunch%20plan.md');
});

test('a page that goes while somebody writes in it stays with its text', async () => {
  await writeAtEnd(0, ' Still');
  rmSync(plan);
  // Typed after the file is gone, so there is text that exists nowhere but in the window. That is
  // what keeps this page open, unlike Roadmap above.
  await page.keyboard.type(' here.');
  await page.getByRole('button', { name: 'Keep mine (recreates the file)' }).click(PATIENCE);
  // Gives `false` while the file is missing, so the poll goes on until the page is written again.
  await expect.poll(() => existsSync(plan) && readFileSync(plan, 'utf8'), PATIENCE).toContain(' Still here.');
});

test('what is written while the workspace is away is in it when it is back', async () => {
  const workspace = join(folder, 'Acme');
  const elsewhere = join(folder, 'Elsewhere');
  renameSync(workspace, elsewhere);
  await writeAtEnd(0, ' Far away.');
  await page.getByText('The folder “Acme” is not where it was. Your text').waitFor(PATIENCE);
  // Writing in the meantime must not create a new folder at the old path, where the real one has
  // to return.
  expect(existsSync(workspace)).toBe(false);
  renameSync(elsewhere, workspace);
  await expect.poll(() => readFileSync(plan, 'utf8'), PATIENCE).toContain(' Still here. Far away.');
  await expect.poll(() => page.getByRole('button', { name: 'Choose folder' }).count()).toBe(0);
});

function endEngine(): void {
  // `-P` limits the search to children of this app, so engines of other running apps are left
  // alone. `pgrep` exits with an error when nothing matches, and `execFileSync` then throws.
  const [engine] = execFileSync('pgrep', ['-f', '-P', String(app.pid), 'corvelane-engine'], { encoding: 'utf8' }).split(
    '\n',
  );
  // SIGKILL cannot be caught, so the engine gets no chance to save anything on its way out.
  process.kill(Number(engine), 'SIGKILL');
}

/** Until it is open: only then can anything reach the disk. */
async function reopen(): Promise<void> {
  const again = page.getByRole('button', { name: 'Reopen workspace' });
  await again.click();
  await again.waitFor({ state: 'hidden', timeout: 30_000 });
}
