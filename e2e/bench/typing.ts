/*
 * Measures how long a key press takes until its frame is drawn, in three Markdown pages of
 * different size and in a bare textarea before each of them. measureTyping installs the watchKeys
 * listener once, and that listener pushes into the global times. keyToPaint replaces the list,
 * types one line and takes the median, so the listener has to be in place before the first round.
 * The textarea's figure travels along as the baseline for the page's figure.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { EditorView } from '@codemirror/view';
import type { Page } from 'playwright-core';
import { openApp, type RunningApp } from '../running-app.ts';
import { type Figure, median } from './figure.ts';

declare global {
  var times: number[];
  var __cvlView: EditorView | undefined;
}

const WORDS = 'the lamp goes on sale and shop opens with light in evening **bold words** `code` [[Press kit]]'.split(
  ' ',
);
/**
 * Steps of 7 through the 17 entries reach each of them, since 7 and 17 share no factor: indexes 0
 * to 3 pick entries 0, 7, 14 and 4. The shift adds one after every 16 words, so the text does not
 * repeat with a period of 17.
 */
const words = (count: number): string =>
  Array.from({ length: count }, (_, index) => WORDS[(index * 7 + (index >> 4)) % WORDS.length]).join(' ');
const section = (number: number): string => `## Section ${number}\n${words(25)}\n\n- item\n- [ ] task`;

/**
 * A section has five lines, so 4,000 of them make the 20,000.
 */
const TEXTS = {
  'an empty page': '',
  '20,000 lines': Array.from({ length: 4000 }, (_, number) => section(number)).join('\n'),
  'a paragraph of 5,000 words': words(5000),
};
const TYPED = 'and so we type a line of text with an even hand';
/**
 * An empty text has no space: indexOf gives -1, and the cursor goes to 0.
 */
const middleOf = (text: string): number => text.indexOf(' ', text.length / 2) + 1;

/** Notes for each key how long after the press the next frame was drawn. */
function watchKeys(): void {
  addEventListener(
    'keydown',
    ({ timeStamp }) => {
      // A frame callback runs before the frame is painted. The message sent from it is handled in
      // a later task, so the clock is read once the rendering work is behind.
      const drawn = new MessageChannel();
      drawn.port1.onmessage = () => times.push(performance.now() - timeStamp);
      requestAnimationFrame(() => drawn.port2.postMessage(null));
    },
    { capture: true },
  );
}

/** Types as fast as a quick person, and out of step with the screen's beat. */
async function keyToPaint(page: Page): Promise<number> {
  await pause(1000);
  await page.evaluate(() => (globalThis.times = []));
  for (const key of TYPED) {
    await page.keyboard.press(key);
    await pause(60 + Math.random() * 50);
  }
  return median(await page.evaluate(() => times));
}

/** The field is empty, since a full one turns slow itself. It lies over the window, which shows no page meanwhile. */
async function inPlainField(page: Page): Promise<number> {
  const field = await page.evaluateHandle(() => {
    const area = document.body.appendChild(document.createElement('textarea'));
    area.style.cssText = 'position: fixed; top: 5vh; width: 44rem; height: 90vh; font: 16px/1.6 sans-serif';
    area.focus();
    return area;
  });
  const ms = await keyToPaint(page);
  await field.evaluate((area) => area.remove());
  return ms;
}

async function inPage({ page, workspace }: RunningApp, name: string, text: string): Promise<number> {
  await page.getByRole('treeitem', { name, exact: true }).click();
  // While there is no view the left side is undefined, which differs from 0 too, so even the empty
  // page waits for its editor.
  await page.waitForFunction((length) => globalThis.__cvlView?.state.doc.length === length, text.length);
  await page.evaluate((anchor) => {
    __cvlView!.focus();
    __cvlView!.dispatch({ selection: { anchor }, scrollIntoView: true });
  }, middleOf(text));
  const ms = await keyToPaint(page);
  // Waits up to 100 times 100 ms for the save, so that a figure counts only if the typed line
  // really reached the file.
  for (let waited = 0; !readFileSync(fileOf(workspace, name), 'utf8').includes(TYPED); waited++) {
    if (waited === 100) throw new Error(`What was typed in ${name} did not reach its file.`);
    await pause(100);
  }
  return ms;
}

const fileOf = (workspace: string, name: string): string => join(workspace, 'Data', `${name}.md`);

/** How long a key takes until its letter is on screen, in the application's window: in a page, and in a plain field. */
export async function measureTyping(open: () => Promise<RunningApp> = openApp): Promise<Figure[]> {
  const app = await open();
  try {
    const { page, workspace } = app;
    for (const [name, text] of Object.entries(TEXTS)) writeFileSync(fileOf(workspace, name), text);
    await page.setViewportSize({ width: 1280, height: 840 });
    await page.evaluate(watchKeys);
    const figures: Figure[] = [];
    for (const [name, text] of Object.entries(TEXTS)) {
      await page.evaluate(() => (location.hash = '#/trash'));
      const bareMs = await inPlainField(page);
      figures.push({ name: `a key in ${name}`, ms: await inPage(app, name, text), bareMs, target: { moreMs: 10 } });
    }
    return figures;
  } finally {
    await app.close();
  }
}
