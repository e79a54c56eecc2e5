import type { Browser, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import type { EditorOptions } from '../src/renderer/editor/options.ts';
import { launchBrowser, openEditorPage } from './editor-page.ts';

let browser: Browser;
let page: Page;
const problems: string[] = [];

beforeAll(async () => {
  browser = await launchBrowser();
  page = await openEditorPage(browser);
  page.setDefaultTimeout(5000);
  page.on('pageerror', (error) => problems.push(error.message));
});
afterAll(() => browser?.close());
afterEach(() => expect(problems.splice(0)).toEqual([]));

/** Opens an editor with the cursor where "|" stands in its text. */
async function open(marked = '|', options: Partial<EditorOptions> = {}): Promise<void> {
  await page.evaluate(
    ([text, anchor, more]) => {
      globalThis.editor?.destroy();
      globalThis.editor = createEditor({ parent: document.querySelector('main')!, initialText: text, ...more });
      if (anchor < 0) return;
      editor.view.dispatch({ selection: { anchor } });
      editor.view.focus();
    },
    [marked.replace('|', ''), marked.indexOf('|'), options] as const,
  );
}
/** The text, with "|" for the cursor. */
const text = (): Promise<string> =>
  page.evaluate(() => {
    const { doc, selection } = editor.view.state;
    return `${doc.sliceString(0, selection.main.head)}|${doc.sliceString(selection.main.head)}`;
  });
const press = async (...keys: string[]): Promise<void> => {
  for (const key of keys) await page.keyboard.press(key);
};

/* ---------- completions ---------- */

const list = () => page.locator('.cm-tooltip-autocomplete li');
async function complete(typed: string, choice: string): Promise<void> {
  await page.keyboard.type(typed);
  await list().filter({ hasText: choice }).first().click();
}

test.each([
  ['  |', '/code', 'Code block', '  ```|\n\n```'],
  ['|', '/flow', 'Mermaid diagram', '```mermaid\nflowchart TD\n  |\n```'],
  ['|', '/', 'Heading 2', '## |'],
  ['|', ':lock', ':unlock:', '🔓|'],
])('in "%s", "%s" offers %s', async (start, typed, choice, result) => {
  await open(start);
  await complete(typed, choice);
  expect(await text()).toBe(result);
  await press('Control+z');
  expect(await text()).toBe(start.replace('|', `${typed}|`));
});

test('the list follows what is typed, and Enter takes its first entry', async () => {
  await open();
  await page.keyboard.type('/');
  await expect.poll(() => list().count()).toBe(19);
  await page.keyboard.type('h');
  await expect
    .poll(() => page.locator('.cm-completionLabel').allTextContents())
    .toEqual(['Heading 1', 'Heading 2', 'Heading 3', 'Task list', 'Divider', 'Math block', 'Mermaid diagram', 'Image']);
  await page.keyboard.type('r');
  await expect.poll(() => list().count()).toBe(1);
  await press('Enter');
  expect(await text()).toBe('---\n|');
});

test.each(['and |', '```\n|\n```'])('a slash in "%s" is a slash', async (start) => {
  await open(start);
  await page.keyboard.type('/');
  await page.waitForTimeout(250);
  expect(await list().count()).toBe(0);
});

test('a time at the end of a line stays a time', async () => {
  await open();
  await page.keyboard.type('Lunch at 10:00');
  await list().waitFor();
  await page.waitForTimeout(100); // a list that just opened leaves the keys to the text
  await press('Enter');
  expect(await text()).toBe('Lunch at 10:00\n|');
});
