/*
 * Opens links in an editor by mouse and keyboard, and edits them through the link popover, the
 * page list and plain typing. The editor runs in a browser page without the rest of the app, so
 * its callbacks write to globals there: followed addresses go to a list, the content of the shown
 * popover to a variable. Each test begins with open, which replaces the editor and resets both.
 * Tests then read the text and the followed links back from the page, and uncaught page errors
 * fail the test in which they occur.
 */
import type { Browser, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import type { LinkPopoverContent } from '../src/renderer/parts/editor/options.ts';
import { openEditorPage } from './editor-page.ts';
import { launchBrowser } from './launch-browser.ts';

/**
 * This is bundled into the page's script, as a test can reach only what is global there. Its
 * import starts from the working directory and not from this folder.
 */
const TYPED_BEFORE = `
  import { pageEditor } from './src/renderer/parts/editor/host/page-editor.ts';
  globalThis.typedBefore = (text) => pageEditor(editor).typeText(text);
`;

declare global {
  var typedBefore: (text: string) => void;
  var followed: string[];
  var popover: LinkPopoverContent | undefined;
}

let browser: Browser;
let page: Page;
const problems: string[] = [];

beforeAll(async () => {
  browser = await launchBrowser();
  page = await openEditorPage(browser, TYPED_BEFORE);
  page.on('pageerror', (error) => problems.push(error.message));
});
afterAll(() => browser?.close());
afterEach(() => expect(problems.splice(0)).toEqual([]));

/** The cursor starts at the end. */
async function open(initialText: string): Promise<void> {
  // The function is sent to the page as source, so the text has to be handed over as an argument
  // and can't be captured.
  await page.evaluate((text) => {
    globalThis.editor?.destroy();
    Object.assign(globalThis, { followed: [], popover: undefined });
    globalThis.editor = createEditor({
      parent: document.querySelector('main')!,
      initialText: text,
      documentList: () => ['Weekly notes.md', 'Plan.md', 'Boards/Plan.excalidraw'],
      onLinkClick: (url) => followed.push(url),
      onWikiLinkClick: (target) => followed.push(`page ${target}`),
      mountLinkPopover(element, content) {
        element.textContent = content.target;
        globalThis.popover = content;
        return () => {
          // A new popover may be mounted before the old one is taken down, so the variable is
          // cleared only if it still holds this content.
          if (popover === content) globalThis.popover = undefined;
        };
      },
    });
    editor.view.dispatch({ selection: { anchor: editor.view.state.doc.length } });
    editor.view.focus();
  }, initialText);
}
const text = (): Promise<string> => page.evaluate(() => editor.view.state.doc.toString());
/**
 * Reading empties the list, so a later check sees only what was followed since.
 */
const takeFollowed = (): Promise<string[]> => page.evaluate(() => followed.splice(0));
const keys = async (...names: string[]): Promise<void> => {
  for (const name of names) await page.keyboard.press(name);
};
const link = (name: string) => page.getByRole('link', { name, exact: true });
const shownPopover = () => page.locator('.cvl-link-popover');

test('links are followed by every button and by keyboard, and the text stays as it was', async () => {
  // The last line keeps the cursor, which starts at the end, away from the links.
  const source = '[the **shop**](https://shop.example) www.example.com [Plan](Plan.md) [[Notes]]\n\nEnd';
  await open(source);
  await link('the shop').click();
  await link('www.example.com').click({ button: 'middle' });
  await link('Notes').click();
  for (const name of ['Plan', 'Notes']) {
    await link(name).focus();
    await keys('Enter');
  }
  const followed = ['https://shop.example', 'https://www.example.com', 'page Notes', 'Plan.md', 'page Notes'];
  expect(await takeFollowed()).toEqual(followed);
  expect(await text()).toBe(source);
});

test('an address that could run or open anything is shown and never followed', async () => {
  await open('[run](javascript:alert(1)) [open](file:///etc/passwd)\n\nEnd');
  for (const name of ['run', 'open']) {
    // Found by its class, because an anchor without an href has no link role.
    const hostile = page.locator('.cvl-link', { hasText: name });
    expect(await hostile.getAttribute('href')).toBeNull();
    await hostile.click();
    await hostile.click({ button: 'right' });
    // The popover's own way to open the link is tried as well, past its buttons.
    await page.evaluate(() => popover!.open());
    // Control+End takes the cursor out of this link before the next one is tried.
    await keys('Alt+Enter', 'Control+End');
  }
  expect(await takeFollowed()).toEqual([]);
});

test('the popover over a link changes where it leads, or takes it off, in one step', async () => {
  await open('See [[Plan|the plan]]');
  await shownPopover().getByText('Plan').waitFor();
  // The blanks around the new target are dropped, and the label "the plan" stays.
  await page.evaluate(() => popover!.setTarget(' Weekly notes '));
  expect(await text()).toBe('See [[Weekly notes|the plan]]');
  // A single undo has to bring the old target back, which following the link then proves.
  await keys('Control+z', 'Alt+Enter');
  expect(await takeFollowed()).toEqual(['page Plan']);

  await page.evaluate(() => popover!.unlink());
  expect(await text()).toBe('See the plan');
  expect(await shownPopover().count()).toBe(0);
  await keys('Control+z');
  expect(await text()).toBe('See [[Plan|the plan]]');
});

test('the popover stays for as long as the cursor is in its link, and goes with the focus', async () => {
  await open('[[Plan]]');
  // The handle keeps hold of the object inside the page, so that it can be compared by identity
  // later. A popover mounted anew would bring another content object.
  const first = await page.evaluateHandle(() => popover);
  await keys('ArrowLeft', 'ArrowLeft', 'ArrowLeft');
  expect(await first.evaluate((content) => content === popover)).toBe(true);
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  await shownPopover().waitFor({ state: 'hidden' });
});

test('pages are linked by the first letters of their name', async () => {
  await open('See ');
  await page.keyboard.type('[[');
  const options = page.getByRole('option');
  // An option's text is its label run together with its file, which tells the two pages called
  // "Plan" apart.
  await expect
    .poll(() => options.allTextContents())
    .toEqual(['Weekly notesWeekly notes.md', 'PlanPlan.md', 'PlanBoards/Plan.excalidraw']);
  await page.keyboard.type('wee');
  await expect.poll(() => options.count()).toBe(1);
  // The list takes no keys in the instant in which it appears, and a key too early would close it.
  await page.waitForTimeout(200);
  await keys('Enter');
  await expect.poll(text).toBe('See [[Weekly notes]]');
  // The full stop shows that the cursor went behind the closing brackets.
  await page.keyboard.type('.');
  expect(await text()).toBe('See [[Weekly notes]].');
});

test('a link that was begun before the editor was there is closed once', async () => {
  await open('');
  // The first bracket goes in through the page editor and the second through the keyboard. The
  // pair still has to be completed, with one set of closing brackets.
  await page.evaluate(() => typedBefore('See ['));
  await page.keyboard.type('[Weekly notes');
  expect(await text()).toBe('See [[Weekly notes]]');
});
