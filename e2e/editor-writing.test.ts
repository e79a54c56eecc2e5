/*
 * Checks what happens to text as it is written: completions, pasted HTML, folding, dropped files
 * and plugins. Most tests mark the cursor with "|" in the text they open and in the text they
 * expect, so one comparison covers both content and position. They share one browser page, and
 * each replaces the editor of the one before, so whatever a test changes in the page itself has to
 * be put back. Input comes from real key presses where timing matters, and from events built in
 * the page where a clipboard is needed.
 */
import type { Browser, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import type { EditorSuggestion } from '../src/renderer/parts/editor/options.ts';
import { openEditorPage } from './editor-page.ts';
import { launchBrowser } from './launch-browser.ts';

/**
 * These globals exist in the browser page and are declared here for the functions that are sent
 * there.
 */
declare global {
  /** What a plugin was asked to suggest something for, with the way to answer. */
  var asked: Record<string, (answer: EditorSuggestion[]) => void>;
}

let browser: Browser;
let page: Page;
const problems: string[] = [];

beforeAll(async () => {
  browser = await launchBrowser();
  page = await openEditorPage(browser);
  page.on('pageerror', (error) => problems.push(error.message));
});
afterAll(() => browser?.close());
afterEach(() => expect(problems.splice(0)).toEqual([]));

/** Opens an editor with the cursor where "|" stands in its text. */
async function open(marked = '|'): Promise<void> {
  // Both calls on the mark look at the first "|" only, so later ones stay in the text. "So |"
  // gives "So " with the cursor at 3.
  await page.evaluate(
    ([text, anchor]) => {
      globalThis.editor?.destroy();
      globalThis.editor = createEditor({ parent: document.querySelector('main')!, initialText: text });
      // Without a mark the position is -1, and the editor is left without focus.
      if (anchor < 0) return;
      editor.view.dispatch({ selection: { anchor } });
      editor.view.focus();
    },
    [marked.replace('|', ''), marked.indexOf('|')] as const,
  );
}
/** The text, with "|" for the cursor. */
const text = (): Promise<string> =>
  page.evaluate(() => {
    // The moving end of the selection counts as the cursor.
    const { doc, selection } = editor.view.state;
    return `${doc.sliceString(0, selection.main.head)}|${doc.sliceString(selection.main.head)}`;
  });
const press = async (...keys: string[]): Promise<void> => {
  for (const key of keys) await page.keyboard.press(key);
};

/* ---------- completions ---------- */

/** What is offered for all that was typed. */
const list = () => page.locator('.cm-tooltip-autocomplete:not(.cm-tooltip-autocomplete-disabled) li');
/**
 * The click waits until a fitting entry is there. The first is taken because a choice may be part
 * of several entries, and a click on more than one match is an error.
 */
async function complete(typed: string, choice: string): Promise<void> {
  await page.keyboard.type(typed);
  await list().filter({ hasText: choice }).first().click();
}

// The blanks before a code block stay, and the cursor goes where writing continues: behind the
// opening fence for a language, or into the diagram. ":lock" also offers ":unlock:", so letters
// are found in the middle of a name as well.
test.each([
  ['  |', '/code', 'Code block', '  ```|\n\n```'],
  ['|', '/flow', 'Mermaid diagram', '```mermaid\nflowchart TD\n  |\n```'],
  ['|', '/', 'Heading 2', '## |'],
  ['|', ':lock', ':unlock:', '🔓|'],
])('in "%s", "%s" offers %s', async (start, typed, choice, result) => {
  await open(start);
  await complete(typed, choice);
  expect(await text()).toBe(result);
  // One undo brings back what was typed for the list, with the cursor behind it.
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
  // "hr" leaves one entry, and what Enter puts in shows that it is the divider.
  await page.keyboard.type('r');
  await expect.poll(() => list().count()).toBe(1);
  await press('Enter');
  expect(await text()).toBe('---\n|');
});

test.each(['and |', '```\n|\n```'])('a slash in "%s" is a slash', async (start) => {
  await open(start);
  await page.keyboard.type('/');
  // That something does not appear can't be polled for, so the list is given time to open first.
  await page.waitForTimeout(250);
  expect(await list().count()).toBe(0);
});

test('a time at the end of a line stays a time', async () => {
  await open();
  await page.keyboard.type('Lunch at 10:00');
  // The digits behind the colon do open a list. Waiting for it makes sure that Enter is pressed
  // while the list is there.
  await list().waitFor();
  await page.waitForTimeout(100); // a list that just opened leaves the keys to the text
  await press('Enter');
  expect(await text()).toBe('Lunch at 10:00\n|');
});

test('what is typed goes on behind a link that was put in together with the focus', async () => {
  await open();
  // All of this runs in one go, so the browser can't draw between the focus and the insertion. The
  // empty dispatches make the editor go through an update without a change.
  await page.evaluate(() => {
    const { view } = editor;
    view.contentDOM.blur();
    view.dispatch({});
    view.focus();
    const insert = 'See [[Lamp]]';
    view.dispatch({ changes: { from: 0, insert }, selection: { anchor: insert.length } });
    view.dispatch({});
  });
  await page.keyboard.type(' soon');
  expect(await text()).toBe('See [[Lamp]] soon|');
});

test('an emoji is found and put in by keyboard alone', async () => {
  // Enter makes an empty line first, because a slash behind "So " would stay a slash.
  await open('So |');
  await press('Enter');
  await complete('/emo', 'Emoji');
  const picker = page.getByRole('dialog', { name: 'Emoji' });
  await picker.getByPlaceholder('Search').waitFor();
  await press('Escape');
  // Closing the picker also leaves nothing of "/emo" in the text.
  expect([await picker.count(), await text()]).toEqual([0, 'So \n|']);
  await complete('/emo', 'Emoji');
  // Letters typed before the field has the focus would end up in the document.
  await expect.poll(() => picker.getByPlaceholder('Search').evaluate((field) => field.matches(':focus'))).toBe(true);
  await page.keyboard.type('rocket');
  await picker.getByTitle('Rocket', { exact: true }).waitFor();
  await press('Enter');
  // The mark is typed at once, so the focus has to be back in the text behind the emoji by then.
  await page.keyboard.type('!');
  expect(await text()).toBe('So \n🚀!|');
});

/* ---------- paste ---------- */

const pasteHtml = (html: string, plain = 'plain', more: Record<string, string> = {}): Promise<number> =>
  page.evaluate(
    ([flavours]) => {
      const clipboardData = new DataTransfer();
      // Extra flavours are laid beside HTML and plain text, and one with the same type would
      // replace them.
      for (const [type, value] of Object.entries(flavours)) clipboardData.setData(type, value);
      const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
      // Dispatching an event runs its handlers before it returns, so the difference is the time
      // for which the paste blocks the page.
      const start = performance.now();
      editor.view.contentDOM.dispatchEvent(event);
      return performance.now() - start;
    },
    [{ 'text/html': html, 'text/plain': plain, ...more }] as const,
  );

/**
 * A list item that is only a paragraph: its depth stands in the "mso-list" style, and its bullet
 * or number is text in a span marked to be ignored. The list has to be rebuilt from these two.
 */
const wordItem = (level: number, marker: string, text: string): string =>
  `<p class=MsoListParagraph style='text-indent:-18.0pt;mso-list:l0 level${level} lfo1'><![if !supportLists]>
  <span style='mso-list:Ignore'>${marker}<span>&nbsp;&nbsp;&nbsp; </span></span><![endif]>${text}<o:p></o:p></p>`;
/**
 * The reference and the note point at each other by their ids. The number in the note is a link
 * back and must not end up in the note's text.
 */
const WORD_NOTE = `<p>Grey.<a style='mso-footnote-id:ftn1' href="#_ftn1"><span>[1]</span></a></p>
  <div style='mso-element:footnote-list'><br clear=all><hr><div style='mso-element:footnote' id=ftn1>
  <p><a style='mso-footnote-id:ftn1' href="#_ftnref1"><span>[1]</span></a> Brandt, 1911.</p></div></div>`;
/**
 * The same footnote in other markup, where names ending in "anc" and "sym" tie the two ends
 * together. Both have to give the same Markdown.
 */
const WRITER_NOTE = `<p>Grey.<a name="sdfootnote1anc" href="#sdfootnote1sym"><sup>1</sup></a></p>
  <div id="sdfootnote1"><p><a name="sdfootnote1sym" href="#sdfootnote1anc">1</a>Brandt, 1911.</p></div>`;
/**
 * The outer bold tag wraps everything but sets a normal weight, so only the inner one may become
 * asterisks.
 */
const GOOGLE = '<b id="docs-internal-guid-1" style="font-weight:normal"><p>All <b>bold</b></p></b>';
// Nested items are indented by the width of the marker above them, two blanks under "- " and three
// under "4. ". A change from numbers to bullets begins a new list behind a blank line. A table of
// one cell becomes its text, and one without header cells uses its first row as the header. HTML
// that holds a list inside a table cell, or nothing to show, falls back to "plain".
test.each([
  ['<h2>Plan</h2><p>One <b>bold</b> <i>word</i>, <s>gone</s></p>', '## Plan\n\nOne **bold** _word_, ~~gone~~'],
  [GOOGLE, 'All **bold**'],
  ['<ul><li>a<ul><li>b</li></ul></li><li>c</li></ul>', '- a\n  - b\n- c'],
  ['<ol start="3"><li>c</li><li>d<ul><li>e</li></ul></li></ol>', '3. c\n4. d\n   - e'],
  [
    '<ul><li><input type="checkbox" checked>   Buy milk</li><li><input type="checkbox"> Sell</li></ul>',
    '- [x] Buy milk\n- [ ] Sell',
  ],
  ['<p>a</p><br><br><br><br><p>b</p>', 'a\n\nb'],
  ['<pre><code class="language-js">a\n\n\n\nb</code></pre>', '```js\na\n\n\n\nb\n```'],
  [
    '<table><tr><th>A</th><th>B</th></tr><tr><td>1</td><td>2</td></tr></table>',
    '| A   | B   |\n| --- | --- |\n| 1   | 2   |',
  ],
  [
    '<table><col width=64><tr><td>A</td><td>B</td></tr><tr><td>1</td><td align=right>2</td></tr></table>',
    '| A   | B   |\n| --- | --- |\n| 1   | 2   |',
  ],
  ['<table><col width=64><tr><td>1,914</td></tr></table>', '1,914'],
  [
    wordItem(1, '·', 'Salt') + wordItem(2, 'o', 'coarse') + wordItem(1, '·', 'Rope') + '<p>Then we <b>leave</b>.</p>',
    '- Salt\n  - coarse\n- Rope\n\nThen we **leave**.',
  ],
  [
    wordItem(1, '3.', 'Third') + wordItem(1, '4.', 'Fourth') + wordItem(1, '·', 'Salt'),
    '3. Third\n4. Fourth\n\n- Salt',
  ],
  [WORD_NOTE, 'Grey.[^1]\n\n[^1]: Brandt, 1911.'],
  [WRITER_NOTE, 'Grey.[^1]\n\n[^1]: Brandt, 1911.'],
  ['<table><tr><td><ul><li>a</li></ul></td></tr></table>', 'plain'],
  ['<style>p{}</style><script>1</script><title>t</title>', 'plain'],
])('paste %s', async (html, result) => {
  // Text on both sides shows that a paste adds no stray blanks or line breaks where it begins and
  // ends.
  await open('Before |after');
  await pasteHtml(html);
  expect(await text()).toBe(`Before ${result}|after`);
  // However many blocks it brought, a paste is one step.
  await press('Control+z');
  expect(await text()).toBe('Before |after');
});

test.each([
  ['code', '```\n|\n```', {}],
  ['text from a code editor', '|', { 'vscode-editor-data': '{}' }],
])('%s is pasted as it is', async (_what, start, flavours) => {
  await open(start);
  // The HTML and the plain text differ, so the result tells which of them was used.
  await pasteHtml('<b>bold</b>', 'const a = 1;', flavours);
  expect(await text()).toBe(start.replace('|', 'const a = 1;|'));
});

/**
 * The ids differ on purpose: an HTML parser keeps at most three equal open marks but any number of
 * different ones, and opens them again in each block that follows. 5000 marks over 20,000 blocks
 * would come to 100 million elements.
 */
const bold = (count: number): string => Array.from({ length: count }, (_, index) => `<b id=${index}>`).join('');
test.each([
  ['unclosed blocks', '<div>x'.repeat(20_000)],
  ['marks that begin anew in each block', `<div>${bold(5000)}</div>${'<div>x</div>'.repeat(20_000)}`],
  ['blanks without end', `<pre><span>a${' '.repeat(500_000)}\u00a0</span></pre>`],
  ['one long line of code', `<pre>a <code> ${'b'.repeat(500_000)}</code></pre>`],
  ['a list without end', `<ol>${'<li>x'.repeat(100_000)}`],
])('%s cannot hold the window up', async (_what, html) => {
  await open();
  // The limit is in milliseconds and covers the whole paste. The plain text in the next check
  // shows that the HTML was given up, not converted quickly.
  expect(await pasteHtml(html)).toBeLessThan(4000);
  expect(await text()).toBe('plain|');
});

/* ---------- callouts and folding ---------- */

const BLOCKS = `# Plan

> [!TIP]-
> Hidden

## Week
- a
  - b

After`;
/**
 * Lines count from 1, and folded list items are reported along with headings: in the text above,
 * "# Plan" is 1 and "- a" is 7.
 */
const folded = (): Promise<readonly number[]> => page.evaluate(() => editor.foldedHeadingLines());

test('callouts say what they are, and fold as the page wants', async () => {
  await open(BLOCKS);
  const callout = page.locator('.cvl-callout');
  // A callout without a title of its own shows its kind. The minus behind the kind makes it start
  // folded, with its title and dots as the only line.
  expect(await callout.allTextContents()).toEqual(['Tip…']);
  expect(await callout.getAttribute('class')).toContain('cvl-callout-tip cvl-callout-first');
  await page.locator('.cvl-fold-callout').click();
  expect(await callout.allTextContents()).toEqual(['Tip', 'Hidden']);
  // The cursor is in the title, so the source shows until the focus goes. An unknown kind still
  // makes a callout.
  await open('> [!nonsense] |My title');
  await expect.poll(() => callout.textContent()).toBe('> [!nonsense] My title');
  await page.evaluate(() => editor.view.contentDOM.blur());
  await expect.poll(() => callout.textContent()).toBe('My title');
});

test('headings and lists fold by keys and buttons, and never hide the cursor', async () => {
  await open(BLOCKS.replace('b\n', 'b|\n'));
  expect(await folded()).toEqual([]);
  // One step up goes from "- b" to "- a", the item that has something to fold.
  await press('ArrowUp', 'Control+Shift+BracketLeft');
  expect(await folded()).toEqual([7]);
  // Folding the first heading hides the line with the cursor, which has to move to the end of the
  // heading. The list's own fold stays in place inside it.
  await page.locator('.cvl-fold-h1').click({ force: true });
  expect(await folded()).toEqual([1, 7]);
  expect(await text()).toMatch(/^# Plan\|/);
  await press('Control+Alt+BracketRight');
  expect(await folded()).toEqual([]);
  // Enter at the end of a folded heading opens it, so the new line comes right below the heading
  // and can be seen.
  await press('End', 'Control+Shift+BracketLeft', 'Enter');
  expect([await folded(), await text()]).toEqual([[], BLOCKS.replace('Plan', 'Plan\n|')]);
});

test('folds that were saved come back, also far down a long page', async () => {
  const long = `${'Some words\n\n'.repeat(20_000)}# Last\nend`;
  await open(long);
  await page.evaluate(() => editor.foldHeadingLines([0, 40_001, 1_000_000]));
  // The parser goes only so far ahead of what is on screen.
  await page.evaluate(() => (editor.view.scrollDOM.scrollTop = editor.view.scrollDOM.scrollHeight));
  await expect.poll(folded).toEqual([40_001]);
});

/* ---------- files ---------- */

test('dropped files are linked in their order, each on a line of its own', async () => {
  await open('Some text|');
  const result = await page.evaluate(async () => {
    globalThis.editor?.destroy();
    // Each entry settles the promise of one file, so the test decides when a file counts as
    // stored.
    const stored: (() => void)[] = [];
    const failed: string[] = [];
    globalThis.editor = createEditor({
      parent: document.querySelector('main')!,
      initialText: 'Some text',
      onFileDrop: ({ name }) =>
        new Promise((resolve, reject) =>
          stored.push(() => (name === 'bad.zip' ? reject(new Error('full')) : resolve(`files/${name}`))),
        ),
      onFileDropError: ({ name }) => failed.push(name),
    });
    const { view } = editor;
    // Position 9 is the end of "Some text".
    view.dispatch({ selection: { anchor: 9 } });
    const clipboardData = new DataTransfer();
    const files = [
      ['a photo (1).png', 'image/png'],
      ['bad.zip', ''],
      ['Q1 [final].pdf', 'application/pdf'],
    ] as const;
    for (const [name, type] of files) clipboardData.items.add(new File(['x'], name, { type }));
    view.contentDOM.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    // Counted right after the event, before any file is stored, so the three places have to be
    // there at once.
    const waiting = view.dom.querySelectorAll('.cvl-upload-placeholder').length;
    // Text that comes in above while files are on their way moves their places, and the links must
    // still land there.
    view.dispatch({ changes: { from: 0, insert: 'New: ' } });
    for (let turn = 0; turn < 3; turn++) {
      // Waits until the next file has been handed over, which works whether files are stored side
      // by side or one after another.
      while (!stored.length) await new Promise((resolve) => setTimeout(resolve));
      stored.shift()!();
    }
    // The last answers are worked in only after their promises settle, so the text is complete
    // once no place is left.
    while (view.dom.querySelector('.cvl-upload-placeholder')) await new Promise((resolve) => setTimeout(resolve));
    return { waiting, failed };
  });
  expect(result).toEqual({ waiting: 3, failed: ['bad.zip'] });
  // A picture gets an exclamation mark, another file a plain link. The name loses its ending and
  // has its brackets escaped, while the address has blanks and square brackets encoded. The file
  // that failed leaves no line behind.
  const links = '![a photo (1)](files/a%20photo%20(1).png)\n[Q1 \\[final\\]](files/Q1%20%5Bfinal%5D.pdf)\n';
  expect(await text()).toBe(`New: Some text\n${links}|`);
});

/* ---------- plugins ---------- */

test('plugins colour text, change what is typed, and offer text', async () => {
  await page.evaluate(() => {
    globalThis.editor?.destroy();
    globalThis.editor = createEditor({
      parent: document.querySelector('main')!,
      initialText: 'A TODO for x\n',
      pluginExtensions: {
        snippets: [{ trigger: 'sig', snippet: 'Yours, § (signed)' }],
        decorations: [
          { pluginId: 'p', rule: { match: { pattern: 'TODO|(' }, style: { bold: true } } },
          { pluginId: 'p', rule: { match: { pattern: 'TO+DO' }, style: { bold: true, color: 'accent' } } },
          { pluginId: 'p', rule: { match: { frontmatter: { key: 'a', equals: '1' } }, style: { italic: true } } },
        ],
        // The cursor is an index into the window of text that is handed over, and the answer uses
        // the same positions. Once "(c)" stands before the cursor, its three characters are
        // replaced.
        onType: ({ window: { text }, cursor }) =>
          text.slice(cursor - 3, cursor) === '(c)' ? { from: cursor - 3, to: cursor, insert: '©' } : null,
        suggest: async ({ prefix }) => [{ label: 'weather', insert: `${prefix}: sunny` }],
      },
    });
    editor.view.focus();
    // The text ends with a line break, so writing begins on an empty line.
    editor.view.dispatch({ selection: { anchor: editor.view.state.doc.length } });
  });
  const colored = page.locator('[class*=cvl-plugin-deco]');
  await expect.poll(() => colored.allTextContents()).toEqual(['TODO']);
  expect(await colored.getAttribute('class')).toBe('cvl-plugin-deco-accent cvl-plugin-deco-bold');
  await page.keyboard.type('(c) ');
  await complete('si', 'sig');
  // The sign "§" in the snippet is not put in; it marks where the cursor goes.
  expect(await text()).toBe('A TODO for x\n© Yours, | (signed)');
  await press('End', 'Enter');
  await complete('now', 'weather');
  // The suggestion takes the place of "now", the letters it was asked for, and does not follow
  // them.
  expect(await text()).toMatch(/\nnow: sunny\|$/);
});

test('a plugin that still looks for fewer letters is asked for all of them', async () => {
  await page.evaluate(() => {
    globalThis.editor?.destroy();
    globalThis.asked = {};
    // The plugin leaves its promise open and stores the way to answer under the letters it was
    // asked for, so the test can reply late and in any order.
    const suggest = ({ prefix }: { prefix: string }) =>
      new Promise<EditorSuggestion[]>((resolve) => (asked[prefix] = resolve));
    const pluginExtensions = { snippets: [], decorations: [], suggest };
    globalThis.editor = createEditor({ parent: document.querySelector('main')!, initialText: '', pluginExtensions });
    editor.view.focus();
  });
  await page.keyboard.type('ec');
  // Slow hands have it asked for the first letter alone.
  await page.waitForFunction(() => asked['ec'] ?? asked['e']);
  // The third letter comes while an earlier question is still open.
  await page.keyboard.type('h');
  // This is run again until it gives a value. Answering the same question twice does no harm, as a
  // promise settles once. The earlier answers are empty, and the plugin then has to be asked for
  // "ech".
  await page.waitForFunction(() => {
    for (const fewer of ['e', 'ec']) asked[fewer]?.([]);
    return asked['ech'];
  });
  await page.evaluate(() => asked['ech']!([{ label: 'echo', insert: 'echo' }]));
  await list().filter({ hasText: 'echo' }).waitFor();
});

test('a plugin that colours too slowly is left out, and reported once', async () => {
  const reported = await page.evaluate(async () => {
    globalThis.editor?.destroy();
    // Bound to its object, because the clock is replaced below and can't be called without it.
    const now = performance.now.bind(performance);
    const reports: string[] = [];
    const decorations = ['slow', 'quick'].map((pluginId) => ({
      pluginId,
      rule: { match: { pattern: pluginId }, style: { bold: true } },
    }));
    globalThis.editor = createEditor({
      parent: document.querySelector('main')!,
      initialText: 'slow quick',
      pluginExtensions: { snippets: [], decorations, onOverBudget: (pluginId) => reports.push(pluginId) },
    });
    const shown = (): string =>
      [...document.querySelectorAll('.cvl-plugin-deco-bold')].map((one) => one.textContent).join();
    // The words have to be coloured once under the real clock before it is replaced.
    while (!shown()) await new Promise((resolve) => setTimeout(resolve));
    // Position 10 is the end of "slow quick". An edit there makes the plugins colour again and
    // leaves both words whole.
    const type = (): void => editor.view.dispatch({ changes: { from: 10, insert: '!' } });
    try {
      // Seven edits, six of them slow with a quick one in between, and yet a single report is
      // expected.
      for (const slow of [true, true, false, true, true, true, true]) {
        // The clock is read for the first plugin three times, and then for the second.
        let reads = 0;
        const begun = now();
        // In a slow round the first reading gives the start and later ones 200 ms more. The first
        // plugin therefore seems to take 200 ms, while the second begins and ends at the same time
        // and seems to take none.
        performance.now = () => begun + (slow && reads++ > 0 ? 200 : 0);
        type();
        // Gives work that was queued as a microtask its turn before the next edit.
        await Promise.resolve();
      }
    } finally {
      // The page is shared with other tests, so the real clock comes back even if an edit throws.
      performance.now = now;
    }
    return { reports, shown: shown() };
  });
  // The slow plugin's word has lost its colour, and the other plugin goes on as before.
  expect(reported).toEqual({ reports: ['slow'], shown: 'quick' });
});
