// Looking around in a workspace: beside a page, by words, tags and links, and in the trash.
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openApp, type RunningApp } from './running-app.ts';

/**
 * Two tests lean on these values. The facts test swaps the tag press for launch and types 15 over
 * the due value of 14, and the tag test expects press to be on exactly one page.
 */
const PRESS_KIT = '---\ntags: [press]\ndue: 14\nwriters: ["[[Launch plan]]", Priya]\n---\n# Press kit\nDusk dims.\n';

/** The first showing of a screen reads its code. */
const PATIENCE = { timeout: 20_000 };

/**
 * One running application serves all the tests here, so what a test leaves in the workspace stays
 * for the next: a renamed Shop page, a rewritten Roadmap, an emptied trash.
 */
let app: RunningApp;
let page: Page;

// The height matters later: the history test takes a changed line as visible when it starts above
// 800 pixels, which fits a window of 840.
beforeAll(async () => {
  app = await openApp();
  page = app.page;
  await page.setViewportSize({ width: 1280, height: 840 });
});
// If openApp failed, app is still undefined, and the question mark keeps the clean-up from hiding
// that first error behind one of its own.
afterAll(() => app?.close());

// Written straight to the disk while the application runs. Without it the tag test would find the
// tag press gone, because the facts test removes it from this page.
beforeEach(() => write('Launch/Press kit.md', PRESS_KIT));

const file = (path: string): string => join(app.workspace, 'Data', path);
const read = (path: string): string => readFileSync(file(path), 'utf8');
const write = (path: string, text: string): void => writeFileSync(file(path), text);
/**
 * Changes the hash inside the loaded window, so nothing is reloaded. The promise settles when the
 * hash is set, not when the screen is drawn, so callers wait for something on the new screen.
 */
const go = (address: string): Promise<unknown> => page.evaluate((hash) => (location.hash = hash), `#/${address}`);
/**
 * The slash must be encoded for the path to stay one part of the address: Launch/Press kit.md
 * becomes #/page/Launch%2FPress%20kit.md.
 */
const open = (path: string): Promise<unknown> => go(`page/${encodeURIComponent(path)}`);
const panel = (): Locator => page.locator('.cvl-right-panel');

/**
 * The toggle would close a panel that is already open, so its pressed state is read first and it
 * is clicked only when that says false.
 */
async function showPanel(tab: string): Promise<void> {
  const toggle = page.getByRole('button', { name: 'Toggle right panel' });
  if ((await toggle.getAttribute('aria-pressed')) === 'false') await toggle.click();
  await panel().getByRole('tab', { name: tab }).click();
}

test('the outline leads to a heading', async () => {
  await open('Launch/Launch plan.md');
  await showPanel('Outline');
  await panel().getByRole('button', { name: 'Opening morning', exact: true }).press('Enter');
  // Runs in the window. The selection is anchored in a text node, which has no closest(), hence
  // the step to its parent. While there is no selection the result is undefined, and the poll
  // tries again.
  const cursorLine = () => getSelection()?.anchorNode?.parentElement?.closest('.cm-line')?.textContent;
  await expect.poll(() => page.evaluate(cursorLine), PATIENCE).toContain('Opening morning');
});

test('facts are edited where they stand, and belong to their page', async () => {
  await open('Launch/Press kit.md');
  await showPanel('Info');
  await panel().getByText('Backlinks (1)').waitFor();
  await panel().getByLabel('Add tag').fill('#launch');
  await panel().getByLabel('Add tag').press('Enter');
  await panel().getByText('#launch').waitFor();
  await panel().getByRole('button', { name: 'Remove tag press' }).click();
  // YAML may write the list in brackets or with dashes, and both pass: "tags: [launch]" as well as
  // "tags:" followed by "- launch". The # that was typed is not stored.
  await expect.poll(() => read('Launch/Press kit.md'), PATIENCE).toMatch(/tags:\s*(?:\[launch\]|\n?\s*- launch)\n/);

  // Another page comes while a value is being typed.
  await panel().getByRole('textbox', { name: 'due' }).fill('15');
  // Enter was not pressed after 15, so leaving the page has to store the value, and in the page
  // where it was typed.
  await open('Launch/Shop page.md');
  await expect.poll(() => read('Launch/Press kit.md'), PATIENCE).toContain('due: 15\n');
  // The panel must have changed to the new page before its file is read, or the check for a stray
  // due would come too early to mean anything.
  await panel().getByText('No properties yet.').waitFor();
  expect(read('Launch/Shop page.md')).not.toContain('due');

  await panel().getByLabel('Page name').fill('Shop window');
  await panel().getByLabel('Page name').press('Enter');
  await panel().getByText('Launch/Shop window.md').waitFor();
  // The rename has to move the file: a copy would leave the old path in place and give [true,
  // true].
  expect([existsSync(file('Launch/Shop page.md')), existsSync(file('Launch/Shop window.md'))]).toEqual([false, true]);
});

test('an earlier version comes back, as a change of its own', async () => {
  await open('Roadmap.md');
  // What another program changes is recorded while the page is open.
  await page.locator('.cm-content', { hasText: 'Autumn: Dawn' }).waitFor();
  await showPanel('History');
  // The newest change stands first, so first() is the latest one and last() the oldest.
  const changes = panel().getByRole('option');
  // 200 lines of 280 characters each push the line that differs far below the visible part of the
  // panel.
  const long = `# Roadmap\n${`${'Later. '.repeat(40)}\n`.repeat(200)}`;
  write('Roadmap.md', `${long}Spring: Dusk.\n`);
  // The first write must be recorded before the second one follows, so that the two are counted as
  // separate changes.
  await expect.poll(() => changes.count(), PATIENCE).toBe(1);
  write('Roadmap.md', `${long}Spring: nothing.\nSummer: nothing.\n`);
  await expect.poll(() => changes.count(), PATIENCE).toBe(2);
  // The first one is still chosen.
  expect(await changes.last().getAttribute('aria-selected')).toBe('true');
  await changes.last().press('ArrowUp');
  // What changed is in sight, however far down it is.
  const summer = panel().locator('.cvl-diff ins', { hasText: 'Summer: nothing' });
  // A missing box gives undefined, which fails the comparison, so the poll goes on until the line
  // is both drawn and scrolled into view.
  await expect.poll(async () => (await summer.boundingBox())?.y).toBeLessThan(800);
  await page.keyboard.press('ArrowDown');
  await panel().locator('.cvl-diff del', { hasText: 'Autumn: Dawn' }).waitFor();
  await panel().getByRole('button', { name: 'Restore' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Restore' }).click();
  await expect.poll(() => changes.count(), PATIENCE).toBe(3);
  expect(read('Roadmap.md')).toBe(`${long}Spring: Dusk.\n`);
  // The newest entry is now the restore itself. Undoing it brings back the text from before, with
  // Spring: nothing and Summer: nothing.
  await changes.first().click();
  await panel().getByRole('button', { name: 'Undo' }).click();
  await expect.poll(() => read('Roadmap.md'), PATIENCE).toBe(`${long}Spring: nothing.\nSummer: nothing.\n`);
});

test('the search finds a page by what it says, and opens it by keyboard', async () => {
  // The list comes under a pointer that rests, and does not mind it.
  await page.mouse.move(400, 295);
  await page.keyboard.press('Control+Shift+F');
  const dialog = page.getByRole('dialog', { name: 'Search' });
  // Letter by letter, the list might change once more while it is being read.
  await dialog.getByRole('combobox', { name: 'Search' }).fill('linen');
  await dialog.getByRole('option', { name: 'Linen Suppliers/Linen.md' }).waitFor();
  const second = dialog.getByRole('option').nth(1);
  const path = await second.locator('.cvl-meta').innerText();
  await page.keyboard.press('ArrowDown');
  // The preview shows the path of the chosen result. Waiting for it makes sure that ArrowDown has
  // taken effect before Enter opens a page.
  await dialog.locator('cvl-result-preview').getByText(path).waitFor();
  await page.keyboard.press('Enter');
  await dialog.waitFor({ state: 'detached' });
  await expect.poll(() => decodeURIComponent(page.url()), PATIENCE).toContain(path);
});

test('a tag lists its pages, and the graph leads to them by keyboard', async () => {
  await go('tags');
  await page.getByRole('button', { name: '#press 1' }).click();
  await page.getByRole('button', { name: 'Press kit Launch' }).waitFor();

  await go('graph');
  const graph = page.locator('cvl-graph');
  await graph.locator('canvas').focus();
  // The key is pressed again on each try, since an early press may find no page to go to. It ends
  // when the text under the canvas has a part such as "3 links" between two dots.
  await expect
    .poll(async () => {
      await page.keyboard.press('ArrowRight');
      return graph.locator('p').innerText();
    }, PATIENCE)
    .toMatch(/ · \d+ links? · /);
  // The page's name is what stands before the first dot. No key is pressed between this reading
  // and Enter, so it is the page that opens.
  const [name = ''] = (await graph.locator('p').innerText()).split(' · ');
  await page.keyboard.press('Enter');
  await page.locator('.cvl-crumbs b', { hasText: name }).waitFor();
});

test('what was deleted can be restored, or deleted for good', async () => {
  for (const name of ['Monday', 'Linen']) {
    await open(name === 'Monday' ? 'Notes/Monday.md' : 'Suppliers/Linen.md');
    // The command acts on the open page, so the page has to be there before the palette is called.
    await page.locator('.cvl-crumbs b', { hasText: name }).waitFor();
    await page.keyboard.press('Control+k');
    await page.keyboard.type('Move the open page to the trash');
    await page.keyboard.press('Enter');
    await page.getByRole('dialog').getByRole('button', { name: 'Move to trash' }).click();
    await expect.poll(() => page.url(), PATIENCE).not.toContain(name);
  }
  await go('trash');
  await page.getByRole('button', { name: 'Restore Monday' }).click();
  await page.getByText('Restored to Notes/Monday.md').waitFor();
  expect(read('Notes/Monday.md')).toContain('printer');

  await go('trash');
  await page.getByRole('button', { name: 'Empty trash' }).click();
  // Two pages were deleted and one restored, so a count of 1 also shows that Monday has left the
  // trash.
  await page.getByRole('dialog').getByText('Delete 1 item for good?').waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Delete for good' }).click();
  await page.getByText('The trash is empty.').waitFor();
});
