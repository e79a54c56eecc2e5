import type { Page } from 'playwright-core';
import { openEditorPage } from '../editor-page.ts';
import { launchBrowser } from '../launch-browser.ts';
import type { Figure } from './figure.ts';

declare global {
  var times: number[];
}

const WORDS = 'the lamp goes on sale and shop opens with light in evening **bold words** `code` [[Press kit]]'.split(
  ' ',
);
const words = (count: number): string =>
  Array.from({ length: count }, (_, index) => WORDS[(index * 7 + (index >> 4)) % WORDS.length]).join(' ');
const section = (number: number): string => `## Section ${number}\n${words(25)}\n\n- item\n- [ ] task`;

const TEXTS = {
  'an empty page': '',
  '20,000 lines': Array.from({ length: 4000 }, (_, number) => section(number)).join('\n'),
  'a paragraph of 5,000 words': words(5000),
};
const KEYS = 80;

/** Puts the cursor into the middle of a text, and times what is typed there. */
async function keyToPaint(page: Page, text: string, inEditor: boolean): Promise<number> {
  await page.evaluate(
    ([content, editing]) => {
      const parent = document.querySelector('main')!;
      parent.replaceChildren();
      const middle = content.indexOf(' ', content.length / 2) + 1;
      if (editing) {
        globalThis.editor = createEditor({ parent, initialText: content });
        editor.view.focus();
        editor.view.dispatch({ selection: { anchor: middle }, scrollIntoView: true });
      } else {
        const field = document.createElement('textarea');
        Object.assign(field.style, { width: '44rem', height: '90vh', font: '16px/1.6 sans-serif' });
        field.value = content;
        parent.append(field);
        field.focus();
        field.setSelectionRange(middle, middle);
      }
    },
    [text, inEditor] as const,
  );
  await page.waitForTimeout(1500);
  await page.evaluate(() => (globalThis.times = []));
  for (let key = 0; key < KEYS; key++) {
    await page.keyboard.press('abcdefgh '[key % 9]!);
    await page.waitForFunction((count) => times.length > count, key, { polling: 20 });
  }
  return page.evaluate(() => times.toSorted((a, b) => a - b)[times.length >> 1]!);
}

/** Notes for each key when the frame after it was drawn. */
function watchKeys(): void {
  document.addEventListener(
    'keydown',
    () => {
      const start = performance.now();
      const drawn = new MessageChannel();
      drawn.port1.onmessage = () => times.push(performance.now() - start);
      requestAnimationFrame(() => drawn.port2.postMessage(null));
    },
    { capture: true },
  );
}

/** How long a key takes until its letter is on screen, in the page editor and in a plain field with the same text. */
export async function measureTyping(): Promise<Figure[]> {
  const browser = await launchBrowser();
  try {
    const page = await openEditorPage(browser);
    await page.evaluate(watchKeys);
    const figures: Figure[] = [];
    for (const [name, text] of Object.entries(TEXTS)) {
      const bareMs = await keyToPaint(page, text, false);
      const ms = await keyToPaint(page, text, true);
      figures.push({ name: `a key in ${name}`, ms, bareMs, target: { moreMs: 10 } });
    }
    return figures;
  } finally {
    await browser.close();
  }
}
