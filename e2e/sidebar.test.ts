/*
 * Works the sidebar tree of one running app by keyboard, mouse and drag, and checks the rows, the
 * focus, the messages and the files below `Data`. The small helpers find a row, a message or the
 * name field and press keys in order. Because the workspace is shared, each test builds on files
 * that earlier ones made or moved: Tuesday is created in one, moved in the next and asked about in
 * a later one. Page errors are gathered and must be none after each test.
 */
import { existsSync, mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { openApp, type RunningApp } from './running-app.ts';

// Files and folders as somebody keeps them in order. Each test goes on where the one before it ended.

let app: RunningApp;
let page: Page;
const problems: string[] = [];

beforeAll(async () => {
  app = await openApp();
  page = app.page;
  page.on('pageerror', (error) => problems.push(error.message));
  // `row` is declared further down. That works because the hook runs after the whole module has
  // been evaluated.
  await row('Launch').waitFor();
});
afterAll(() => app?.close());
afterEach(() => expect(problems.splice(0)).toEqual([]));

const PATIENCE = { timeout: 20_000 };
/**
 * The match is exact, so a row whose name merely contains the word is not found.
 */
const row = (name: string): Locator => page.getByRole('treeitem', { name, exact: true });
const onDisk = (path: string): boolean => existsSync(join(app.workspace, 'Data', path));
/**
 * Matches a part of the message, so "added" is enough where the rest of the wording does not
 * matter.
 */
const toast = (text: string): Locator => page.locator('.cvl-toast', { hasText: text });
/**
 * Looks inside the tree, where a name is typed, and so leaves out text fields elsewhere in the
 * window.
 */
const field = (): Locator => page.getByRole('tree').getByRole('textbox');
const keys = async (...names: string[]): Promise<void> => {
  for (const name of names) await page.keyboard.press(name);
};
/**
 * When nothing has the focus, the active element is the body. Its text is that of the whole page,
 * so a lost focus fails the comparison with a row's name.
 */
const focused = (): Promise<string | undefined> => page.evaluate(() => document.activeElement?.textContent?.trim());
async function fromMenu(name: string, item: string): Promise<void> {
  await row(name).click({ button: 'right' });
  await page.getByRole('menuitem', { name: item, exact: true }).click();
}

test('the tree is walked, folded and searched by keyboard', async () => {
  await row('Launch').focus();
  // The first press unfolds Launch and the second steps to its first child. Below, the same two
  // steps are taken back with ArrowLeft.
  await keys('ArrowRight', 'ArrowRight');
  await expect.poll(focused).toBe('First letters');
  await keys('ArrowLeft', 'ArrowLeft');
  await expect.poll(() => row('First letters').count()).toBe(0);
  // Both letters count together: "sh" has to lead to Shop page, not to the next row for each
  // letter.
  await page.keyboard.type('sh');
  await expect.poll(focused).toBe('Shop page');
  await keys('Enter');
  await expect.poll(() => row('Shop page').getAttribute('aria-current'), PATIENCE).toBe('page');
  await keys('Home', 'ArrowLeft', 'ArrowRight');
  await expect.poll(() => row('Shop page').count()).toBe(1);

  // It comes whole, since a key finds only what is there.
  const trees = join(app.workspace, '..', 'Trees');
  mkdirSync(trees);
  // 101 pages: Quince, 50 named Pear and 50 named Rowan. By name Quince falls between the two
  // groups, so it lies in the middle of a long list.
  for (const name of ['Quince', ...Array.from({ length: 50 }, (_, at) => [`Pear ${at}`, `Rowan ${at}`]).flat()]) {
    writeFileSync(join(trees, `${name}.md`), '');
  }
  renameSync(trees, join(app.workspace, 'Data/Trees'));
  await row('Trees').waitFor();
  // The test does not unfold Trees first, so the key itself has to lead to a page within it.
  await keys('q');
  // The focus stays where it went when the rows around it are drawn.
  await row('Rowan 0').waitFor();
  expect(await focused()).toBe('Quince');
  // Back to the folder, fold it, and go to the first row, so that the tests after this one do not
  // start inside the long list.
  await keys('ArrowLeft', 'ArrowLeft', 'Home');
});

test('looking at a name changes nothing, and another name moves the file', async () => {
  await fromMenu('Stand layout', 'Rename');
  await field().waitFor();
  // A click elsewhere leaves the name field without a change. The next step finds the row under
  // its old name.
  await page.getByRole('button', { name: 'Home', exact: true }).click();
  await field().waitFor({ state: 'detached' });
  await row('Stand layout').focus();
  await keys('F2');
  // The dot is the point of this name: ".2" must not be taken for the file's extension, which
  // stays ".excalidraw".
  await field().fill('Stand v1.2');
  await keys('Enter');
  await expect.poll(focused, PATIENCE).toBe('Stand v1.2');
  // Both are checked, since a copy under the new name would also make the first one true.
  expect([onDisk('Launch/Stand v1.2.excalidraw'), onDisk('Launch/Stand layout.excalidraw')]).toEqual([true, false]);
  await keys('F2');
  await field().fill('Another');
  // Escape drops what was typed and has to give the focus back to the row.
  await keys('Escape');
  await expect.poll(focused).toBe('Stand v1.2');
  // Neither leaving the field, nor renaming, nor giving up is worth a message.
  await expect.poll(() => page.locator('.cvl-toast').count()).toBe(0);
});

test('a new page is made in its folder and opened, and a name that is taken is refused', async () => {
  await fromMenu('Notes', 'New page here');
  await field().fill('Tuesday');
  await keys('Enter');
  // Typed straight after Enter with no wait for the editor. The check for "Call Ada today" below
  // fails if these early keys get lost.
  await page.keyboard.type('Call Ada');
  await expect.poll(() => row('Tuesday').getAttribute('aria-current'), PATIENCE).toBe('page');
  expect(onDisk('Notes/Tuesday.md')).toBe(true);
  // Whoever names a page goes on writing in it.
  await expect.poll(() => page.locator('.cm-editor.cm-focused').count(), PATIENCE).toBe(1);
  await page.keyboard.type(' today');
  await page.locator('.cm-content').getByText('Call Ada today', { exact: true }).waitFor();
  await fromMenu('Tuesday', 'Rename');
  // Notes already has a page called Monday, so this name must be refused and the file must stay
  // where it is.
  await field().fill('Monday');
  await keys('Enter');
  await toast('“Monday” already exists there.').waitFor();
  expect(onDisk('Notes/Tuesday.md')).toBe(true);
});

test('rows move into the folders that they are dropped on, or that are found by name', async () => {
  await row('Tuesday').dragTo(row('Product'));
  // Undoing is itself a move, back to Notes, and brings a message of its own.
  await toast('Moved to Product.').getByRole('button', { name: 'Undo' }).click();
  // Then the tree shows it there, too.
  await toast('Moved to Notes.').waitFor();
  expect(onDisk('Notes/Tuesday.md')).toBe(true);
  // Unlike the first drag this one is kept. Later tests expect Tuesday in Suppliers.
  await row('Tuesday').dragTo(row('Suppliers'));
  await expect.poll(() => onDisk('Suppliers/Tuesday.md'), PATIENCE).toBe(true);
  await row('Reviewers').focus();
  await keys('Control+Shift+M');
  // The missing letter is deliberate: "prodct" still has to find Product, and Enter takes it.
  await page.getByRole('combobox', { name: 'Move “Reviewers” to…' }).fill('prodct');
  await keys('Enter');
  await toast('Moved to Product.').waitFor();
  // Looking for a page inside shows that the folder moved with its content.
  expect(onDisk('Product/Reviewers/Shortlist.md')).toBe(true);
});

test('files and folders dropped from outside are copied from where they lie', async () => {
  const outside = join(app.workspace, '..', 'outside');
  mkdirSync(join(outside, 'Trip'), { recursive: true });
  writeFileSync(join(outside, 'Trip/Packing.md'), '# Packing\n');
  writeFileSync(join(outside, 'map.txt'), 'north');
  const { x, y, width, height } = (await row('Lamp').boundingBox())!;
  // The drag is sent through the browser's debugging protocol, which accepts real paths on disk.
  // Mouse moves within the page cannot bring files from outside.
  const session = await page.context().newCDPSession(page);
  const drag = (type: 'dragEnter' | 'dragOver' | 'drop') =>
    session.send('Input.dispatchDragEvent', {
      type,
      x: x + width / 2,
      y: y + height / 2,
      data: { items: [], files: [join(outside, 'Trip'), join(outside, 'map.txt')], dragOperationsMask: 1 },
    });
  // One whole try, from entering to the files on disk, which the poll below repeats until it
  // succeeds.
  const dropped = async (): Promise<boolean> => {
    await drag('dragEnter');
    await drag('dragOver');
    // Over a page its folder takes them.
    await expect.poll(() => row('Product').getAttribute('data-drop')).toBe('true');
    await drag('drop');
    // The message is closed and seen to go, so that a further try cannot mistake it for its own.
    await toast('added').getByRole('button', { name: 'Dismiss' }).click();
    await toast('added').waitFor({ state: 'detached' });
    return onDisk('Product/map.txt') && onDisk('Product/Trip/Packing.md');
  };
  // Nobody drops as fast as a test, and the shell may not be ready to tell the paths.
  await expect.poll(dropped, PATIENCE).toBe(true);
  await row('Packing').waitFor();
});

test('a folder comes back from the trash with all that it held', async () => {
  await row('Product').focus();
  await keys('Delete');
  await page.getByRole('dialog').getByRole('button', { name: 'Move to trash' }).click();
  await toast('Moved “Product” to the trash.').getByRole('button', { name: 'Undo' }).click();
  await expect.poll(() => row('Product').getAttribute('aria-current'), PATIENCE).toBe('page');
  // Keeps the paths that are missing, so a failure names them. Besides Lamp these are map.txt and
  // Reviewers, which earlier tests brought into Product.
  expect(['Lamp.md', 'map.txt', 'Reviewers/Shortlist.md'].filter((path) => !onDisk(`Product/${path}`))).toEqual([]);
});

test('a question before deleting says whether it can be undone', async () => {
  await row('Linen').focus();
  // The focus stays with its page when another one arrives above it.
  writeFileSync(join(app.workspace, 'Data/Suppliers/Brass.md'), '# Brass\n');
  await row('Brass').waitFor();
  expect(await focused()).toBe('Linen');
  await keys('Delete');
  // A locator looks anew at each use, so this one serves for both questions.
  const question = page.getByRole('dialog');
  await question.getByText('You can restore it from the trash.').waitFor();
  await question.getByRole('button', { name: 'Move to trash' }).click();
  // With Linen gone the focus passes to the next row in Suppliers, so the following Delete is
  // about Tuesday.
  await expect.poll(focused, PATIENCE).toBe('Tuesday');

  const settings = join(app.workspace, '.corvelane/settings.json');
  // Changed in the file while the app runs. The next question has to follow the new setting
  // without a restart.
  writeFileSync(settings, JSON.stringify({ schemaVersion: 2, files: { deleteBehaviour: 'permanent' } }));
  await keys('Delete');
  await question.getByRole('heading', { name: 'Delete the page “Tuesday” for good?' }).waitFor();
  await question.getByText('This cannot be undone.').waitFor();
  await question.getByRole('button', { name: 'Cancel' }).click();
  await expect.poll(focused).toBe('Tuesday');
  // Linen was confirmed and is gone, while Tuesday was cancelled and is still there.
  expect([onDisk('Suppliers/Linen.md'), onDisk('Suppliers/Tuesday.md')]).toEqual([false, true]);
});

test('a folder lists what it holds below its own page, and follows changes made elsewhere', async () => {
  await row('Notes').click();
  const folder = page.locator('cvl-folder-view');
  // Monday is the one page left here, since Tuesday was moved to Suppliers by an earlier test.
  await folder.getByText('1 item', { exact: true }).waitFor();
  await folder.getByRole('button', { name: 'Create page' }).click();
  await folder.locator('.cm-content').waitFor();
  writeFileSync(join(app.workspace, 'Data/Notes/Sunday.md'), 'Rest.');
  // Monday and Sunday make 2, so the folder's own page, made just above, does not count as an
  // item.
  await folder.getByText('2 items').waitFor();
  await row('Sunday').waitFor();
  // A page that arrives from elsewhere must not take the window away from the folder being looked
  // at.
  expect(await row('Notes').getAttribute('aria-current')).toBe('page');
  await folder.getByRole('button', { name: 'Sunday' }).click();
  await expect.poll(() => row('Sunday').getAttribute('aria-current'), PATIENCE).toBe('page');
});
