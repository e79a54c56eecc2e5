/*
 * Drives a real editor in a browser page and compares its stored text, its drawn lines and its
 * pixel positions with what a person should get. One browser and one page serve the whole run:
 * open swaps in a fresh editor, put places the cursor, and real keys and clicks follow before
 * text, lines, cursor or box read the result. Functions handed to page.evaluate run in the page
 * and share state with each other through its globals, not through variables here. The tests on
 * shared Yjs texts build their editors by hand and start by destroying the one left behind, so
 * they depend on the order in which they are written.
 */
import type { Browser, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import type * as Yjs from 'yjs';
import type { EditorHandle, EditorOptions } from '../src/renderer/parts/editor/options.ts';
import { openEditorPage } from './editor-page.ts';
import { launchBrowser } from './launch-browser.ts';

/**
 * These live in the page, not in the test process. Y is put there by the script given to
 * openEditorPage, and the rest are set by open or by single tests, so they are only meaningful
 * inside page.evaluate.
 */
declare global {
  var Y: typeof Yjs;
  var shared: Yjs.Text;
  var other: EditorHandle;
  var heard: string[];
}

let browser: Browser;
let page: Page;
/**
 * Uncaught errors of the page gather here, since an exception in the browser does not by itself
 * fail a test that runs outside it.
 */
const problems: string[] = [];

beforeAll(async () => {
  browser = await launchBrowser();
  page = await openEditorPage(browser, `import * as Y from 'yjs'; Object.assign(globalThis, { Y });`);
  page.on('pageerror', (error) => problems.push(error.message));
});
// The question mark covers a launch that failed, where browser was never set.
afterAll(() => browser?.close());
// splice empties the list while handing it over, so an error counts against the test during which
// it arrived and is not reported again after the next one.
afterEach(() => expect(problems.splice(0)).toEqual([]));

/**
 * Only options that survive the trip into the page are allowed: arguments of page.evaluate are
 * serialised, so callbacks and DOM nodes have to be made on the other side, as open does.
 */
type PlainOptions = Pick<EditorOptions, 'readOnly' | 'sourceMode' | 'preferences' | 'placeholder'>;

async function open(initialText: string, options: PlainOptions = {}): Promise<void> {
  await page.evaluate(
    ([text, more]) => {
      globalThis.editor?.destroy();
      // Has to come before createEditor, so that anything the callbacks report during creation
      // lands in the new list and nothing from the previous editor remains.
      globalThis.heard = [];
      const parent = document.querySelector('main')!;
      globalThis.editor = createEditor({
        ...more,
        parent,
        initialText: text,
        onFoldsChange: (lines) => heard.push(`folds ${lines.join()}`),
        onFoldingEnabled: () => heard.push('folding on'),
      });
    },
    [initialText, options] as const,
  );
}
/**
 * The whole document with all its signs, including parts that are hidden or not drawn; lines gives
 * only what is in the DOM.
 */
const text = (): Promise<string> => page.evaluate(() => editor.view.state.doc.toString());
const cursor = (): Promise<number> => page.evaluate(() => editor.view.state.selection.main.head);
const put = (anchor: number, head = anchor): Promise<void> =>
  page.evaluate(
    ([from, to]) => {
      // Focus matters as much as the position: marks are shown around the cursor only while the
      // editor has focus, and the keys pressed afterwards have to reach it.
      editor.view.focus();
      editor.view.dispatch({ selection: { anchor: from, head: to } });
    },
    [anchor, head] as const,
  );
/** What the person reads, line by line. */
const lines = (): Promise<string[]> => page.locator('.cm-line').allTextContents();
/**
 * Finds where words are drawn, in whole pixels from the window's corner. It takes the first text
 * node that holds all of them, so words split by markup give null, as do words that are not drawn
 * at the moment.
 */
const box = (words: string) =>
  page.evaluate((wanted) => {
    const walker = document.createTreeWalker(document.querySelector('.cm-content')!, NodeFilter.SHOW_TEXT);
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      const at = node.textContent!.indexOf(wanted);
      if (at < 0) continue;
      const range = document.createRange();
      range.setStart(node, at);
      range.setEnd(node, at + wanted.length);
      const { x, y } = range.getBoundingClientRect();
      return { x: Math.round(x), y: Math.round(y) };
    }
    return null;
  }, words);

/** Until the editor has measured and drawn what it was last told, which takes it a few frames. */
const drawn = (): Promise<void> =>
  page.evaluate(async () => {
    // The resolve function of each promise is itself the frame callback, so every turn of the loop
    // waits for exactly one frame.
    for (let frame = 0; frame < 10; frame++) await new Promise(requestAnimationFrame);
  });

test('marks show where somebody works, and nowhere else', async () => {
  await open('One **bold** word and `code`, ==light== and more');
  expect(await lines()).toEqual(['One bold word and code, light and more']);
  // Offset 12 is just behind the closing signs: "One " fills 0 to 3, the signs and "bold" fill 4
  // to 11. Touching the end is enough to show them, while 13, one blank further, hides them again.
  // The code and the highlight stay drawn throughout.
  await put(12);
  await expect.poll(lines).toEqual(['One **bold** word and code, light and more']);
  await put(13);
  await expect.poll(lines).toEqual(['One bold word and code, light and more']);
  await put(6);
  await page.evaluate(() => editor.view.contentDOM.blur());
  await expect.poll(lines).toEqual(['One bold word and code, light and more']);
  // Brings the focus back first, so that the marks vanish because of the read-only state and not
  // because of the blur before it.
  await put(6);
  await page.evaluate(() => editor.setReadOnly(true));
  await expect.poll(lines).toEqual(['One bold word and code, light and more']);
  await page.evaluate(() => editor.setSourceMode(true));
  await expect.poll(lines).toEqual(['One **bold** word and `code`, ==light== and more']);
  await page.evaluate(() => editor.setSourceMode(false));
  await expect.poll(lines).toEqual(['One bold word and code, light and more']);
  await page.evaluate(() => editor.setReadOnly(false));
  await put(7);
  await expect.poll(lines).toEqual(['One **bold** word and code, light and more']);
});

test.each(['**word**', '`word`', '[word](https://a.example)', '[[word]]', '$word$'])(
  'a full stop stays in the line of %s',
  async (word) => {
    await open(`Before ${word}.`);
    // The formula has to be drawn before anything is measured, as its width decides where the full
    // stop stands.
    if (word.startsWith('$')) await page.locator('.katex-html').waitFor();
    const { x } = (await box('.'))!;
    await page.evaluate((right) => {
      const content = document.querySelector<HTMLElement>('.cm-content')!;
      // Ends the content 3 pixels to the right of the full stop's left edge, too narrow for the
      // sign, so the line has to wrap. A stop that wrapped alone would start at the same x as
      // "Before"; one that takes its word along stays to the right of it.
      content.style.width = `${right + 3 - content.getBoundingClientRect().left}px`;
    }, x);
    expect((await box('.'))!.x).toBeGreaterThan((await box('Before'))!.x);
  },
);

test('escaped signs read as they are meant, and lines run as their letters do', async () => {
  await open('End\n\nsnake\\_case in [a\\_b](https://a.example)\n\n- שלום (עולם).\n- \n\nHello');
  expect((await lines()).slice(2, 3)).toEqual(['snake_case in a_b']);
  // Offset 12 is right behind the escaped underscore: "snake" starts at 5, the backslash is at 10
  // and the underscore at 11. Only this escape shows its backslash; the one inside the link stays
  // hidden.
  await put(12);
  expect((await lines())[2]).toBe('snake\\_case in a_b');
  const direction = (line: number): Promise<string> =>
    page
      .locator('.cm-line')
      .nth(line)
      .evaluate((element) => getComputedStyle(element).direction);
  expect([await direction(2), await direction(4), await direction(5), await direction(7)]).toEqual([
    'ltr',
    'rtl',
    'rtl',
    'ltr',
  ]);
});

test('the keys of the menu that change the text are left to the menu', async () => {
  await open('One **word** more');
  await put(6);
  // dispatchEvent returns false once a handler has called preventDefault, so the filter keeps the
  // keys that no handler claimed.
  const untaken = await page.evaluate(() =>
    ['b', 'i', 'l'].filter((key) =>
      editor.view.contentDOM.dispatchEvent(
        new KeyboardEvent('keydown', { key, ctrlKey: true, bubbles: true, cancelable: true }),
      ),
    ),
  );
  expect(untaken).toEqual(['b', 'i', 'l']);
});

test('all that is found is changed in one go', async () => {
  await open('one lamp, two lamps\n\nlamp');
  await put(0);
  await page.keyboard.press('Control+f');
  await page.keyboard.type('lamp');
  // Selects all three matches at once, so that the typing which follows replaces each of them. The
  // match inside "lamps" counts too and becomes "lights".
  await page.getByRole('button', { name: 'Select all' }).click();
  await page.keyboard.type('light');
  expect(await text()).toBe('one light, two lights\n\nlight');
});

test('the tools for a selection leave the search alone', async () => {
  await open('one lamp, two lamps\n\nlamp');
  await put(0);
  await page.keyboard.press('Control+f');
  await page.keyboard.type('lamp');
  await page.keyboard.press('Enter');
  // Enter selects a match, so from here on there is a selection for which the toolbar could
  // appear. Without this wait the count of zero would prove nothing.
  await expect.poll(() => page.evaluate(() => editor.view.state.selection.main.to)).toBeGreaterThan(0);
  const tools = page.getByRole('toolbar', { name: 'Format selection' });
  expect(await tools.count()).toBe(0);
  // Closing the search leaves the match selected, and now the toolbar has to come.
  await page.keyboard.press('Escape');
  await tools.waitFor();
});

test('the word under the cursor is replaced everywhere', async () => {
  await open('one lamp, two lamps\n\nlamp');
  // The double click selects "lamp". Nothing types the word to look for afterwards, so the search
  // has to take it from this selection, and "light" has to land in the replacement field.
  await page.getByText('one lamp').dblclick({ position: { x: 45, y: 8 } });
  await page.keyboard.press('Control+h');
  await page.keyboard.type('light');
  await page.getByRole('button', { name: 'Replace all' }).click();
  expect(await text()).toBe('one light, two lights\n\nlight');
});

test('each diagram has the colours of the page', async () => {
  const source = '```mermaid\ngraph LR\n  A --> B\n```\n';
  const fill = async (): Promise<string> => {
    await open(`${source}\nText`);
    return page
      .locator('.cvl-mermaid .node rect')
      .first()
      .evaluate((shape) => getComputedStyle(shape).fill);
  };
  const first = await fill();
  // Black is what SVG fills with when no style applies, so it would mean that the colours never
  // reached the diagram.
  expect(first).not.toBe('rgb(0, 0, 0)');
  // fill opens a new editor with the same source, so this covers a diagram drawn a second time.
  expect(await fill()).toBe(first);
});

test('source appears beside a text, which stays where it is', async () => {
  await open('Start\n\n## Heading\n\n- [ ] task\n\n> quoted\n> twice');
  for (const words of ['Heading', 'task', 'quoted']) {
    const before = (await box(words))!;
    await page.mouse.click(before.x + 12, before.y + 8);
    await expect.poll(async () => (await lines()).join('\n')).toMatch(new RegExp(`(## |> )${words}|task`));
    await drawn();
    // box gives whole pixels, so the words may not move by even one when their signs appear or the
    // paragraph around them changes its look.
    expect(await box(words)).toEqual(before);
  }
});

test('text does not turn to source under a held mouse button', async () => {
  await open('Before **something bold** after');
  const from = (await box('something'))!;
  await page.mouse.move(from.x + 2, from.y + 8);
  await page.mouse.down();
  await page.mouse.move(from.x + 30, from.y + 8, { steps: 3 });
  // Read at once and without polling, while the button is still down. Signs appearing now would
  // push the words away under the pointer and change what the drag selects.
  expect(await lines()).toEqual(['Before something bold after']);
  await page.mouse.up();
  await expect.poll(lines).toEqual(['Before **something bold** after']);
});

test('a box ticks its task, and only where the page can be edited', async () => {
  // A capital X counts as ticked. Unticking it writes a blank, and ticking the first box writes a
  // small x.
  await open('- [ ] one\n- [X] two\n- plain');
  const boxes = page.getByRole('checkbox');
  expect(await boxes.evaluateAll((all) => all.map((one) => (one as HTMLInputElement).checked))).toEqual([false, true]);
  await boxes.first().click();
  await boxes.last().click();
  await expect.poll(text).toBe('- [x] one\n- [ ] two\n- plain');
  await page.evaluate(() => editor.setReadOnly(true));
  await boxes.first().click();
  expect(await text()).toBe('- [x] one\n- [ ] two\n- plain');
  // The browser flips a checkbox by itself on a click, so the box is checked as well as the text:
  // both have to stay as they were.
  expect(await boxes.first().isChecked()).toBe(true);
});

test('a new title under the frontmatter is written where the old one was', async () => {
  const matter = '---\nstatus: draft\n---';
  await open(`${matter}\n# Frost\n\nThe harbour.`);
  // The frontmatter is 21 characters long, so 22 is the start of the title. Selecting and deleting
  // the title leaves an empty line directly below the closing dashes, and the new words have to go
  // there without a further line break.
  await put(matter.length + 1);
  for (const key of ['Shift+End', 'Backspace']) await page.keyboard.press(key);
  await page.keyboard.type('Ice');
  expect(await text()).toBe(`${matter}\nIce\n\nThe harbour.`);

  await open(matter);
  // Here the text ends with the closing dashes. Words typed at offset 21 would turn them into
  // "---Ice" and break the frontmatter, so a line break has to be put in before them.
  await put(matter.length);
  await page.keyboard.type('Ice');
  expect(await text()).toBe(`${matter}\nIce`);
});

test.each(['---\nstatus: draft\n---', '| A |\n| --- |\n| 1 |\n'])(
  'a word is composed right after %j',
  async (before) => {
    await open(before);
    await put(before.length);
    // Composition cannot be produced with ordinary key presses, so it is sent through the DevTools
    // protocol, which needs a Chromium browser.
    const input = await page.context().newCDPSession(page);
    for (const word of ['n', 'ni', '你好']) {
      const end = word.length;
      // Each call replaces the composition so far: "n" becomes "ni" and then the two characters.
      // The final text therefore holds the word once, with no rest of the earlier steps.
      await input.send('Input.imeSetComposition', { text: word, selectionStart: end, selectionEnd: end });
      await expect.poll(text).toContain(word);
    }
    await input.send('Input.insertText', { text: '你好' });
    // The frontmatter has no line break at its end and gets one. The table already ends with one,
    // so the added break makes an empty line, without which Markdown would read the word as
    // another row.
    await expect.poll(text).toBe(`${before}\n你好`);
    await input.detach();
  },
);

test('the frontmatter is out of sight and out of reach', async () => {
  const matter = '---\ntitle: x\n---\n';
  await open(`${matter}Body`);
  expect(await lines()).toEqual(['Body']);
  // The hidden block is 17 characters long, and a new editor starts right behind it instead of at
  // 0.
  expect(await cursor()).toBe(matter.length);
  await put(matter.length);
  // The first four keys try to move or delete backwards into the hidden block. Control+a then has
  // to select only "Body", which the letter replaces; selecting the whole document would wipe out
  // the frontmatter.
  for (const key of ['ArrowLeft', 'Home', 'Control+Home', 'Backspace', 'Control+a', 'a'])
    await page.keyboard.press(key);
  await expect.poll(text).toBe(`${matter}a`);
  // Only the person's keys are held back. A change made by the program may still reach inside the
  // block: 4 to 9 is the word "title".
  await page.evaluate(() => editor.view.dispatch({ changes: { from: 4, to: 9, insert: 'name' } }));
  expect(await text()).toBe('---\nname: x\n---\na');

  // With 59 entries and both lines of dashes the block is 61 lines long, and here the cursor
  // starts at 0 instead of behind it.
  await open(`---\n${'a: b\n'.repeat(59)}---\nBody`);
  expect(await cursor()).toBe(0);
});

test('formulas are drawn, and become source where they are pressed', async () => {
  await open('It costs $5 or $6, and $x^2$ is `$code$`.\n\n$$\na\n+ b\n$$\n\nEnd');
  // One formula in the line and one block. The two prices and the dollar signs within code are not
  // taken for formulas.
  expect(await page.locator('.cvl-math').count()).toBe(2);
  await page.locator('span.cvl-math').click();
  // The opening dollar sign is at 23, so the press puts the cursor just inside it, before the x.
  // That formula turns to source, and only the block is still drawn.
  await expect.poll(cursor).toBe(24);
  await expect.poll(() => page.locator('.cvl-math').count()).toBe(1);
  // A formula that cannot be parsed shows its own source, signs included, so that it can be found
  // and mended.
  await open('A $\\frac{$ b');
  expect(await page.locator('.cvl-math-error').innerText()).toBe('$\\frac{$');
});

test('two editors of one text follow each other, and each takes back only its own', async () => {
  await page.evaluate(() => {
    editor.destroy();
    globalThis.shared = new Y.Doc().getText('content');
    shared.insert(0, 'one\n');
    const parent = document.querySelector('main')!;
    globalThis.editor = createEditor({ parent, ytext: shared });
    globalThis.other = createEditor({ parent, ytext: shared });
    editor.view.focus();
    // Offset 4 is the empty line behind "one" and its line break.
    editor.view.dispatch({ selection: { anchor: 4 } });
  });
  await page.keyboard.type('mine');
  await page.evaluate(() => {
    // Three origins write to one text: the keys in the first editor, a change in the second, and
    // an insertion straight into the Yjs text. Undo in the first editor may remove only "mine",
    // although the other two changes came later.
    other.view.dispatch({ changes: { from: 0, insert: 'theirs ' }, userEvent: 'input.type' });
    shared.insert(shared.length, ' agent');
  });
  await expect.poll(text).toBe('theirs one\nmine agent');
  await page.keyboard.press('Control+z');
  await expect.poll(text).toBe('theirs one\n agent');
  await page.keyboard.press('Control+y');
  await expect.poll(text).toBe('theirs one\nmine agent');
  expect(await page.evaluate(() => other.view.state.doc.toString() === shared.toString())).toBe(true);
});

test('an editor goes on with another shared text where it was', async () => {
  // Goes on with both editors and the text of the test before. In "theirs one" and "mine agent" on
  // two lines, 15 is right behind "mine".
  await put(15);
  await page.evaluate(() => {
    const next = new Y.Doc().getText('content');
    next.insert(0, `New line\n${shared.toString()}`);
    editor.bindTo(next);
    globalThis.shared = next;
  });
  // The new text has "New line" and a break in front, 9 characters, so the cursor moves from 15 to
  // 24 and still stands behind "mine".
  expect(await cursor()).toBe(24);
  await page.keyboard.type('!');
  expect(await page.evaluate(() => shared.toString())).toBe('New line\ntheirs one\nmine! agent');
  // The second editor stays bound to the first text, so neither the new line nor the typed sign
  // may show up there.
  expect(await page.evaluate(() => other.view.state.doc.toString())).toBe('theirs one\nmine agent');
  await page.evaluate(() => other.destroy());
});

test('words are taken out of a whole page as quickly as they are replaced, in both of its panes', async () => {
  const times = await page.evaluate(() => {
    editor.destroy();
    const parent = document.querySelector('main')!;
    const take = (insert: string): number => {
      globalThis.shared = new Y.Doc().getText('content');
      shared.insert(0, 'one lamp is here\n'.repeat(20_000));
      const [first, second] = [createEditor({ parent, ytext: shared }), createEditor({ parent, ytext: shared })];
      const changes = Array.from({ length: 20_000 }, (_, line) => ({ from: line * 17 + 4, to: line * 17 + 8, insert }));
      const begun = performance.now();
      first.view.dispatch({ changes, userEvent: 'input.replace.all' });
      // Nothing is awaited between the dispatch and the comparison below, so the second pane has
      // to be up to date when dispatch returns, and its share of the work is in this time.
      const ms = performance.now() - begun;
      const wanted = `one ${insert} is here\n`.repeat(20_000);
      const texts = [shared, first.view.state.doc, second.view.state.doc].map(String);
      // Throwing in the page rejects page.evaluate and so fails the test; a fast result with
      // differing panes does not count.
      if (texts.some((found) => found !== wanted)) throw new Error('The panes differ.');
      [first, second].forEach((pane) => pane.destroy());
      return ms;
    };
    return [take('light'), take('light'), take('')];
  });
  // The first one also pays for code that has never run.
  expect(times[2]).toBeLessThan(5 * times[1]!);
});

test('each line is a step to take back', async () => {
  await page.evaluate(() => {
    // In the order of this run the handle was already destroyed by the test before, which put no
    // new one in its place, so destroy has to bear a second call.
    editor.destroy();
    globalThis.shared = new Y.Doc().getText('content');
    globalThis.editor = createEditor({ parent: document.querySelector('main')!, ytext: shared });
    editor.view.focus();
  });
  await page.keyboard.type('first\nsecond\nthird');
  await page.keyboard.press('Control+z');
  // Everything was typed without a pause, so time alone would join it into one step. Each line has
  // to be a step of its own, and the break that opened it goes with it.
  await expect.poll(text).toBe('first\nsecond');
  await page.keyboard.press('Control+z');
  await expect.poll(text).toBe('first');
});

test('a page from Windows keeps its line ends', async () => {
  await page.evaluate(() => {
    editor.destroy();
    globalThis.shared = new Y.Doc().getText('content');
    shared.insert(0, '# One\r\ntwo\r\n\r\nthree');
    globalThis.editor = createEditor({ parent: document.querySelector('main')!, ytext: shared });
    editor.view.focus();
    editor.view.dispatch({ selection: { anchor: 0 } });
  });
  await page.keyboard.press('End');
  await page.keyboard.type('!');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('End');
  await page.keyboard.type('?');
  expect(await page.evaluate(() => shared.toString())).toBe('# One!\r\ntwo?\r\n\r\nthree');
  // At the start of "two?" one Backspace has to remove both characters of the line end. A carriage
  // return left behind would stay in the shared text unseen.
  for (const key of ['Home', 'Backspace']) await page.keyboard.press(key);
  expect(await page.evaluate(() => shared.toString())).toBe('# One!two?\r\n\r\nthree');
  // Enter has to write the pair that the rest of the page uses, not a bare line feed.
  await page.keyboard.press('Enter');
  await page.keyboard.type('half');
  expect(await page.evaluate(() => shared.toString())).toBe('# One!\r\nhalftwo?\r\n\r\nthree');
});

test('lists go on with the next line, and end with an empty item', async () => {
  await open('');
  await put(0);
  // The first Enter starts a new open task by itself. After "two" the next one does the same, and
  // the Enter on that empty item takes its signs away and leaves a blank line, so "end" is plain
  // text.
  await page.keyboard.type('- [ ] one\ntwo\n\nend');
  expect(await text()).toBe('- [ ] one\n- [ ] two\n\nend');
});

test('items go below the one before and out again, and tasks are ticked by keyboard', async () => {
  await open('1. one\n2. two\n   - three\n\n```\ncode\n```');
  // Offset 9 is within the signs of the second item. It moves in by three blanks, the width of "1.
  // ", and its child moves along from 3 to 6; the code below stays untouched.
  await put(9);
  await page.keyboard.press('Tab');
  expect(await text()).toBe('1. one\n   2. two\n      - three\n\n```\ncode\n```');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.press('Shift+Tab');
  expect(await text()).toBe('1. one\n2. two\n   - three\n\n```\ncode\n```');
  await open('- [ ] one\n- [x] two');
  // The selection runs from the first task into the second, which starts at 10. Each task is
  // turned over by its own state, so one gets ticked and the other unticked.
  await put(0, 15);
  await page.keyboard.press('Control+Enter');
  expect(await text()).toBe('- [x] one\n- [ ] two');
});

test('preferences change what is there, and folds survive being switched off', async () => {
  await open('# A\ntext\n# B\ntext\n', { preferences: { lineNumbers: true } });
  expect(await page.locator('.cvl-gutter-h1').count()).toBe(2);
  await page.evaluate(() => {
    editor.setPreferences({ lineNumbers: true });
    editor.foldHeadingLines([3]);
    editor.setPreferences({ foldHeadings: false, foldLists: false });
    editor.view.dispatch({ changes: { from: 0, insert: 'new\n' } });
  });
  expect(await page.evaluate(() => [editor.foldedHeadingLines(), heard])).toEqual([[], ['folds 3']]);
  await page.evaluate(() => editor.setPreferences({ foldHeadings: true }));
  expect(await page.evaluate(() => editor.foldedHeadingLines())).toEqual([4]);
  // An empty list would be heard as "folds " with nothing behind it. Whoever stores the folds
  // would take that as everything having been unfolded, so switching off must not send it.
  expect(await page.evaluate(() => heard)).not.toContain('folds ');
  // Line numbers are gone in a read-only editor even though the preference for them is still on.
  await page.evaluate(() => editor.setReadOnly(true));
  expect(await page.locator('.cm-lineNumbers').count()).toBe(0);
});

test('the page scrolls along with what is typed at its lower edge', async () => {
  await open(`${'word '.repeat(4000)}\n\n${'line\n\n'.repeat(60)}`);
  await put(9000);
  await page.evaluate(() => editor.view.dispatch({ selection: { anchor: 9000 }, scrollIntoView: true }));
  // Adds 144 characters in the middle of a paragraph of 20,000, enough to wrap onto new lines and
  // push the cursor below the window if the page did not follow.
  await page.keyboard.type('and more and more of it '.repeat(6));
  await drawn();
  const isInSight = await page.evaluate(() => {
    const cursor = document.querySelector('.cm-cursor-primary')!.getBoundingClientRect();
    return cursor.top > 0 && cursor.bottom <= innerHeight;
  });
  expect(isInSight).toBe(true);
});

test('a very long paragraph keeps its text and its place while somebody types in it', async () => {
  const words = Array.from({ length: 5000 }, (_, index) => `word${index}`).join(' ');
  await open(words);
  // The search includes the blank, so the cursor stands before it and the typed letters join the
  // end of "word2499".
  const middle = words.indexOf(' word2500 ');
  await put(middle);
  await page.evaluate(() => editor.view.dispatch({ scrollIntoView: true }));
  await drawn();
  const before = (await box('word2510'))!;
  await page.keyboard.type('x');
  // Waits until part of the paragraph is left undrawn and a gap stands in for it. It is enough
  // that the gap is in the DOM, as waiting for it to be visible could fail for an element without
  // a size of its own.
  await page.locator('.cvl-line-gap').first().waitFor({ state: 'attached' });
  await page.keyboard.type('y');
  await drawn();
  // Replacing undrawn text by a gap may not shift the words near the cursor by 2 pixels or more.
  expect(Math.abs((await box('word2510'))!.y - before.y)).toBeLessThan(2);
  await page.keyboard.press('Control+Home');
  await page.keyboard.type('z');
  await expect.poll(async () => (await lines())[0]).toMatch(/^zword0 word1 /);
  expect(await text()).toBe(`z${words.slice(0, middle)}xy${words.slice(middle)}`);
});

test.each([
  ['Thai', 'ภาษาไทยเป็นภาษาที่มีระดับเสียงของคำแน่นอนหรือวรรณยุกต์เช่นเดียวกับภาษาจีน'],
  ['Japanese', '吾輩は猫である。名前はまだ無い。どこで生れたかとんと見当がつかぬ。'],
])('a very long paragraph in %s, which has no blanks, is laid out in pieces', async (_language, sentence) => {
  const paragraph = sentence.repeat(1000);
  await open(paragraph);
  const height = (): Promise<number> => page.evaluate(() => editor.view.contentHeight);
  // The length of the longest text node in the content. It stays small only if the paragraph is
  // split up, although the text offers no blanks to split at.
  const longestPiece = (): Promise<number> =>
    page.evaluate(() => {
      const walker = document.createTreeWalker(editor.view.contentDOM, NodeFilter.SHOW_TEXT);
      let longest = 0;
      while (walker.nextNode()) longest = Math.max(longest, walker.currentNode.nodeValue!.length);
      return longest;
    });
  await put(0);
  await drawn();
  const before = await height();
  expect(await longestPiece()).toBeLessThan(1000);
  await page.keyboard.type('a');
  await page.locator('.cvl-line-gap').first().waitFor({ state: 'attached' });
  await drawn();
  // What is not drawn takes its room all the same.
  expect(Math.abs((await height()) / before - 1)).toBeLessThan(0.02);
  await page.keyboard.press('Control+End');
  await page.keyboard.type('b');
  await drawn();
  expect(await longestPiece()).toBeLessThan(1000);
  expect(await text()).toBe(`a${paragraph}b`);

  // Takes the document position of a drawn break between two pieces, to test the cursor right at a
  // seam.
  const place = await page.evaluate(() => editor.view.posAtDOM(editor.view.contentDOM.querySelector('wbr')!));
  await put(place);
  const keys = ['ArrowRight', 'ArrowLeft', 'ArrowLeft', 'ArrowRight'];
  const places: number[] = [];
  for (const key of keys) {
    await page.keyboard.press(key);
    // Only the direction is kept, because one key press may pass several code units where Thai
    // vowels and tone marks combine with a letter. The seam itself may not cost a press: right and
    // left again must end exactly on it.
    places.push(Math.sign((await cursor()) - place));
  }
  expect(places).toEqual([1, 0, -1, 0]);
  await page.keyboard.type('c');
  const typed = `a${paragraph}b`;
  expect(await text()).toBe(`${typed.slice(0, place)}c${typed.slice(place)}`);
});
