// A board with the shared artifact script, in a sandboxed frame of a real browser, over a stand-in for the bridge.
import { SANDBOX_DOCUMENT_CSP } from '@corvelane/protocol/model/pages/artifacts';
import { ARTIFACT_SCRIPT_BLOCK } from '@corvelane/protocol/util/artifact-script/block';
import { createServer } from 'node:http';
import type { Browser, Frame, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { launchBrowser } from './launch-browser.ts';
import { close, listen } from './stand-ins/local-server.ts';

/**
 * Stands in for the bridge with pages, watchers and state held in the frame's memory. A write
 * tells the watchers before its promise resolves, and a missing page makes `readPage` reject. The
 * page begins with CRLF line ends, so a test can see whether an edit keeps them. The doubled
 * backslashes leave `\r\n` as an escape for the inner script to read.
 */
const BRIDGE = `<script>
  const pages = { 'Notes/Week.md': '# Monday\\r\\n- [ ] Call Ada\\r\\n- [ ] Pack\\r\\n' };
  const watchers = new Set();
  let state = '';
  const readPage = async (path) => {
    if (!(path in pages)) throw new Error('There is no such page.');
    return { path, markdown: pages[path], frontmatter: {} };
  };
  window.cvl = {
    version: 3,
    readPage,
    listPages: async (folder) => Object.keys(pages).filter((path) => path.startsWith(folder)),
    write: async (path, text) => {
      pages[path] = text;
      for (const changed of watchers) changed(path);
      return { checkpointId: '1' };
    },
    watch: (folders, changed) => {
      watchers.add(changed);
      return () => watchers.delete(changed);
    },
    state: { get: async () => state, set: async (text) => ({ bytes: (state = text).length }) },
  };
</script>`;

/** Shows the lines of one page as buttons that tick them off, with a field that adds a line. */
const BOARD = `<!doctype html>
<meta charset="utf-8">
${ARTIFACT_SCRIPT_BLOCK}
<main></main>
<button id="copy"><b>Copy</b> all</button>
<script>
  const { act, addUnder, copy, findLine, lines, redraw, saved, setLine, stop, typed, watch } = window.cvlArtifact;
  const path = 'Notes/Week.md';
  const main = document.querySelector('main');
  let items = [];
  const draw = () => {
    main.replaceChildren(...items.map(({ text, section, index }) => {
      const button = document.createElement('button');
      Object.assign(button.dataset, { action: 'tick', key: text.slice(6), line: index });
      button.textContent = text;
      button.onclick = () => act(text, (tools) => tools.change(path, (page) => {
        const line = findLine(page, section, (entry) => entry.text === text, index);
        return line === null ? null : setLine(page, line, text.replace('[ ]', '[x]'));
      }));
      return button;
    }));
    const field = document.createElement('input');
    field.dataset.action = 'add';
    field.value = typed.get('new');
    field.oninput = () => typed.set('new', field.value);
    field.onkeydown = ({ key }) => {
      if (key !== 'Enter') return;
      const text = typed.sent('new');
      act(null, async (tools) => {
        const { status } = await tools.change(path, (page) => addUnder(page, '# Monday', ['- [ ] ' + text]));
        if (status === 'written') typed.done('new', text);
      });
    };
    main.append(field);
  };
  const load = async (tools) => {
    const { markdown } = await tools.read(path);
    items = lines(markdown).lines.map((line, index) => ({ ...line, index })).filter(({ text }) => text.startsWith('- ['));
    redraw(draw);
  };
  document.querySelector('#copy').onclick = ({ currentTarget }) => copy(currentTarget, items.map(({ text }) => text).join(), '<i>all</i>');
  saved(1, () => act(null, load));
  watch(['Notes'], load);
</script>`;

/**
 * One server gives both documents: the board at `/board`, with the bridge placed before the
 * artifact script that uses it, and the page that frames it at any other address.
 */
const server = createServer(({ url }, response) => {
  response.setHeader('content-type', 'text/html');
  if (url === '/board') response.setHeader('content-security-policy', SANDBOX_DOCUMENT_CSP);
  // Without `allow-same-origin` the board gets an opaque origin of its own, which is why writing
  // to the clipboard has to be granted to it expressly.
  const frame = '<iframe src="/board" sandbox="allow-scripts allow-forms" allow="clipboard-write"></iframe>';
  response.end(url === '/board' ? BRIDGE + BOARD : frame);
});
let browser: Browser;
let page: Page;
let board: Frame;

beforeAll(async () => {
  const origin = await listen(server);
  browser = await launchBrowser();
  page = await browser.newPage();
  await page.goto(origin);
  // The first frame is the page itself. `goto` waits for the load event, which waits for the
  // iframe, so the second one is there by now.
  board = page.frames()[1]!;
});

afterAll(async () => {
  await browser?.close();
  await close(server);
});

/**
 * Reads what the bridge holds, not what the board shows, so a test can tell a written change from
 * a drawn one.
 */
const markdown = (): Promise<string> => board.evaluate(`cvl.readPage('Notes/Week.md').then((page) => page.markdown)`);

test('a person ticks off, types and copies, and keeps the focus while the page changes', async () => {
  await board.getByText('- [ ] Call Ada').click();
  await board.getByText('- [x] Call Ada').waitFor();
  expect(await markdown()).toBe('# Monday\r\n- [x] Call Ada\r\n- [ ] Pack\r\n');
  // Drawing replaces every button, so the one that was clicked is gone. The focus has to land on
  // the new button with the same key: the first six characters, `- [ ] ` or `- [x] `, are cut off,
  // which leaves `Call Ada` both times.
  expect(await board.evaluate('document.activeElement.textContent')).toBe('- [x] Call Ada');

  const field = board.getByRole('textbox');
  await field.fill('Water plants');
  // Puts the caret before the last letter, a place that a newly made field would not have by
  // itself.
  await field.press('ArrowLeft');
  // A change from elsewhere: the watcher loads the page and draws a new field while the person is
  // still typing in the old one.
  await board.evaluate(`cvl.write('Notes/Week.md', '# Monday\\n- [ ] Rest\\n')`);
  await board.getByText('- [ ] Rest').waitFor();
  // Typed at the keyboard and not into a locator, so it goes wherever the focus is. With text,
  // focus and caret all kept, `Water plant|s` becomes `Water plantes`.
  await page.keyboard.type('e');
  expect(await field.inputValue()).toBe('Water plantes');
  await field.press('Enter');
  await board.getByText('- [ ] Water plantes').waitFor();
  expect(await markdown()).toBe('# Monday\n- [ ] Rest\n- [ ] Water plantes\n');
});

test('copying says so on the button', async () => {
  const button = board.locator('#copy');
  await button.click();
  await board.getByText(/^Copied$/).waitFor();
  // The button's own markup is away while it says "Copied". Waiting for the `<b>` keeps the next
  // line from looking too early.
  await button.locator('b').waitFor();
  expect(await button.innerHTML()).toBe('<b>Copy</b> all');
});

test('a stopped board takes no more input, and the keyboard still moves', async () => {
  const before = await markdown();
  await board.evaluate('cvlArtifact.stop()');
  // A click made by script reaches the handler even on an inert button, so this tries whether
  // `act` itself refuses.
  await board.evaluate(`document.querySelector('main button').click()`);
  // After a stop `act` neither runs the work nor settles. A promise that stays open can't be
  // awaited, so a timer of 50 ms races it and wins with `never`.
  expect(
    await board.evaluate(
      `Promise.race([cvlArtifact.act(null, () => 'ran'), new Promise((done) => setTimeout(done, 50, 'never'))])`,
    ),
  ).toBe('never');
  expect(await markdown()).toBe(before);
  expect(await board.locator('button:not([inert]), input:not([inert])').count()).toBe(0);
  // The link comes after the stop and is not inert, so it is the one thing in the board that Tab
  // can still reach.
  await board.evaluate(
    `document.body.append(Object.assign(document.createElement('a'), { href: '#x', textContent: 'link' }))`,
  );
  // Sets the place from which Tab moves on. `force` skips Playwright's own checks of whether the
  // element can be clicked.
  await board.locator('main').click({ force: true, position: { x: 1, y: 1 } });
  await page.keyboard.press('Tab');
  expect(await board.evaluate('document.activeElement.textContent')).toBe('link');
});
