/*
 * Edits Markdown tables through their cells and compares the resulting text to the letter. Each
 * test opens a fresh editor in one shared browser page, goes into a cell by mouse or keys, and
 * then looks at the document, the drawn rows or the focused cell. What is typed in a cell may
 * reach the document later than the keystroke, so tests leave the cell or poll before they rely on
 * the text. Uncaught errors and console errors gather in a list that is checked and emptied after
 * each test.
 */
import type { Browser, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { openEditorPage } from './editor-page.ts';
import { launchBrowser } from './launch-browser.ts';

let browser: Browser;
let page: Page;
const problems: string[] = [];

beforeAll(async () => {
  browser = await launchBrowser();
  page = await openEditorPage(browser);
  page.on('pageerror', (error) => problems.push(error.message));
  page.on('console', (message) => message.type() === 'error' && problems.push(message.text()));
});
afterAll(() => browser?.close());
afterEach(() => expect(problems.splice(0)).toEqual([]));

/**
 * Written without blanks around the cells, so that a table which was laid out anew differs from it
 * even if no word changed.
 */
const TABLE = '|Channel|Cost|\n|---|--:|\n|Newsletter|€0|\n|Fair|€1,850|';
const TEXT = `Before\n\n${TABLE}\n\nAfter`;

const open = (initialText = TEXT): Promise<void> =>
  page.evaluate((given) => {
    globalThis.editor?.destroy();
    globalThis.editor = createEditor({ parent: document.querySelector('main')!, initialText: given });
  }, initialText);
const text = (): Promise<string> => page.evaluate(() => editor.view.state.doc.toString());
/**
 * Finds body cells only, since a header cell has the role of a column header.
 */
const cell = (name: string) => page.locator('.cvl-table').getByRole('cell', { name, exact: true });
const keys = async (...names: string[]): Promise<void> => {
  for (const name of names) await page.keyboard.press(name);
};
const focused = (): Promise<string | null> => page.evaluate(() => document.activeElement!.textContent);
const type = (words: string): Promise<void> => page.keyboard.type(words);

/** The page's text with its only table as rows of cells. */
const rows = (): Promise<string[]> =>
  page
    .locator('.cvl-table tr')
    .evaluateAll((all) => all.map((row) => [...row.children].map((cell) => cell.textContent).join(' ')));

test('a table that was only visited stays as it was', async () => {
  await open();
  await cell('Fair').click();
  // These keys move through the cells without writing, so the compact source must not be tidied
  // up.
  await keys('ArrowUp', 'Tab', 'Shift+Tab', 'End', 'ArrowRight', 'Enter');
  expect(await text()).toBe(TEXT);
});

// A line right below a Markdown table would become one of its rows, so text below needs a blank
// line between. The second case has none and gains one. Above the table a plain new line is
// enough, as the third case shows.
test.each([
  [['Enter'], TEXT, `Before\n\n${TABLE}\n\nMore\nAfter`],
  [['Enter'], TABLE, `${TABLE}\n\nMore`],
  [['ArrowUp', 'ArrowUp'], TABLE, `More\n${TABLE}`],
])('what is written after %j leads out of a table stays out of it', async (out, before, after) => {
  await open(before);
  await cell('Newsletter').click();
  await keys(...out);
  await type('More');
  expect(await text()).toBe(after);
  // Header and two body rows: "More" has not become a fourth.
  expect((await rows()).length).toBe(3);
});

test('a press beside a table goes to the next cell, one below it to the text there', async () => {
  await open();
  const { x, y, width, height } = (await page.locator('.cvl-table').boundingBox())!;
  // 24 pixels above the lower edge is beside the last row, so the press goes to that row's last
  // cell.
  await page.mouse.click(x + width + 8, y + height - 24);
  expect(await focused()).toBe('€1,850');
  // Two pixels inside the lower edge already counts as below the table.
  await page.mouse.click(x + width / 2, y + height - 2);
  await type('More');
  expect(await text()).toBe(`Before\n\n${TABLE}\n\nMore\nAfter`);
});

test('a changed cell lays out its table, and one step back takes it away', async () => {
  await open();
  await cell('Fair').click();
  await keys('End');
  // A typed pipe has to be escaped in the text, or it would split the cell in two.
  await type(' | London');
  await keys('Enter');
  const changed = TEXT.replace(
    TABLE,
    '| Channel | Cost |\n| --- | ---: |\n| Newsletter | €0 |\n| Fair \\| London | €1,850 |',
  );
  expect(await text()).toBe(changed);
  // The new words and the new layout go back together in one step.
  await keys('Control+z');
  expect(await text()).toBe(TEXT);
  await keys('Control+Shift+Z');
  expect(await text()).toBe(changed);
});

test('keys lead through the cells and out of the table', async () => {
  await open();
  await page.evaluate(() => editor.view.focus());
  // A new editor has its cursor at the start, so the first step reaches the blank line and the
  // second the first header cell.
  await keys('ArrowDown', 'ArrowDown');
  expect(await focused()).toBe('Channel');
  await keys('ArrowDown', 'ArrowDown', 'Tab');
  expect(await focused()).toBe('€1,850');
  // Tab in the last cell adds a row and goes to its first cell.
  await keys('Tab');
  await type('Shop');
  expect(await rows()).toEqual(['Channel Cost', 'Newsletter €0', 'Fair €1,850', 'Shop ']);
  // One undo for the word and one for the row. The focused row is then gone, and the focus has to
  // go to a cell that still exists.
  await keys('Control+z', 'Control+z');
  expect(await rows()).toEqual(['Channel Cost', 'Newsletter €0', 'Fair €1,850']);
  expect(await text()).toBe(TEXT);
  expect(await focused()).toBe('Fair');
  await keys('ArrowDown', 'ArrowDown');
  await type('X');
  expect(await text()).toBe(TEXT.replace('After', 'XAfter'));
  await keys('ArrowUp', 'ArrowUp');
  expect(await focused()).toBe('Fair');
  // From within a cell, Control+Home goes to the start of the whole text, where the selection
  // takes the "B" of "Before".
  await keys('Control+Home', 'Shift+ArrowRight');
  expect(await page.evaluate(() => getSelection()!.toString())).toBe('B');
  await cell('Newsletter').click();
  // Escape leads out below the table from any cell and, like Enter, starts a new line there.
  await keys('Home', 'ArrowLeft', 'ArrowLeft', 'Escape');
  await type('Y');
  expect(await text()).toBe(TEXT.replace('After', 'XAfter').replace('\n\nX', '\n\nY\nX'));
});

test('what is typed stays when the table changes elsewhere', async () => {
  await open();
  await cell('Fair').click();
  await keys('End');
  await type('s');
  // The change comes from outside while "s" may still be in the cell alone. It moves the row of
  // "Fair" down by one, and the edit has to follow its row.
  await page.evaluate(() => {
    const at = editor.view.state.doc.toString().indexOf('|Newsletter');
    editor.view.dispatch({ changes: { from: at, insert: '|Shop|€5|\n' } });
  });
  await type(' in May');
  expect(await focused()).toBe('Fairs in May');
  await keys('Enter');
  expect(await rows()).toEqual(['Channel Cost', 'Shop €5', 'Newsletter €0', 'Fairs in May €1,850']);
});

// The functions run inside the page, so they may use its globals but nothing from this file.
// Position 8 is the start of the table, behind "Before" and two line breaks.
test.each([
  ['the editor ends', () => editor.destroy()],
  ['the page shows as source', () => editor.setSourceMode(true)],
  ['the page is closed for writing', () => editor.setReadOnly(true)],
  [
    'the table is deleted elsewhere',
    () => editor.view.dispatch({ changes: { from: 8, to: editor.view.state.doc.length - 7 } }),
  ],
  ['it scrolls far away', () => editor.view.scrollDOM.scrollTo(0, 1e6)],
  ['there is a pause', () => {}],
  ['the window closes', () => void window.dispatchEvent(new Event('pagehide'))],
])('what is typed reaches the text when %s', async (_name, end) => {
  // The 500 paragraphs make the page long enough for the table to scroll out of the part that is
  // drawn.
  await open(`${TEXT}${'\n\nMore'.repeat(500)}`);
  await page.evaluate(() => {
    globalThis.editor.destroy();
    document.title = '';
    // A destroyed view still holds its last state, so the text can be taken over from it.
    const initialText = editor.view.state.doc.toString();
    // The title outlives the editor, so it can be read even in the case that destroys it. It turns
    // line breaks into blanks, which is why a single cell is looked for.
    const onChange = (changed: string): void => void (document.title = changed);
    globalThis.editor = createEditor({ parent: document.querySelector('main')!, initialText, onChange });
  });
  await cell('Fair').click();
  await keys('End');
  await type(' in May');
  await page.evaluate(end);
  await expect.poll(() => page.title()).toContain('| Fair in May |');
});

test('copied cells are laid over the table, which scrolls instead of breaking words', async () => {
  await open();
  await cell('Fair').click();
  const pasted = (words: string): Promise<void> =>
    page.evaluate((plain) => {
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/plain', plain);
      // The event goes to the focused element, as a real paste would.
      const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
      document.activeElement!.dispatchEvent(event);
    }, words);
  // Two rows of three cells are laid from "Fair" on: the table gains a column and a row, and the
  // closing line break adds no further one.
  await pasted('Fairs\t€5\tMay\nShop\t€7\tJune\n');
  expect(await rows()).toEqual(['Channel Cost ', 'Newsletter €0 ', 'Fairs €5 May', 'Shop €7 June']);
  expect(await focused()).toBe('June');
  await pasted(Array.from({ length: 12 }, () => 'internationalisation').join('\t'));
  const word = page.locator('.cvl-table td', { hasText: 'internationalisation' }).first();
  // A cell this low holds its long word on one line.
  expect((await word.boundingBox())!.height).toBeLessThan(50);
  await keys('Control+z', 'Control+z');
  expect(await text()).toBe(TEXT);
});

test('formats the text of a cell', async () => {
  await open();
  await cell('Fair').dblclick();
  // Selects the text of the cell and not that of the document.
  await keys('Control+a');
  await page.evaluate(() => runCommand(editor.view, 'bold'));
  expect(await focused()).toBe('**Fair**');
  // The selection still covers the word inside the marks, so typing replaces "Fair" and keeps the
  // asterisks.
  await type('Fairs');
  expect(await focused()).toBe('**Fairs**');
  // A heading has no place in a cell, so the command reports that it did nothing.
  expect(await page.evaluate(() => runCommand(editor.view, 'h1'))).toBe(false);
  // One undo takes back both the marks and the new word.
  await page.evaluate(() => runCommand(editor.view, 'undo'));
  expect(await text()).toBe(TEXT);
});

test('a new table is ready to be filled', async () => {
  await open('Text');
  await page.evaluate(() => runCommand(editor.view, 'table'));
  // The cursor is in the first header cell at once, without a click.
  await type('Name');
  await keys('Escape');
  await type('On');
  expect(await text()).toBe('Text\n\n| Name |   |   |\n| --- | --- | --- |\n|   |   |   |\n|   |   |   |\n\nOn\n');
});
