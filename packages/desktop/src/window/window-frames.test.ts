/*
 * Checks what frames and files inside a real window may do and what reaches the shell from them.
 * The tests share one desktop and its page, so iframes added by one test are still there in the
 * next; the first relies on the page having no other iframe, since its locator would match
 * several. A small local server plays the foreign player, and sandbox documents come from a
 * handler registered once at the start.
 */
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { drawMenuBar } from './menubar.ts';
import { next, openTestDesktop, type TestDesktop } from '../test/test-window.ts';

/** Somebody else's player, which wants to know who shows it. */
const player = createServer((request, response) => {
  // The document posts the two headers of its own request back to the page that embeds it; a
  // missing header would be absent from the JSON.
  const { referer, origin } = request.headers;
  response.setHeader('content-type', 'text/html');
  response.end(`<script>parent.postMessage(${JSON.stringify({ referer, origin })}, '*')</script>`);
});
let players: string;
let desktop: TestDesktop;
beforeAll(async () => {
  // Port 0 lets the system pick a free one, so the address is known only once the server listens,
  // and the desktop needs it as an option.
  await once(player.listen(0, '127.0.0.1'), 'listening');
  players = `http://127.0.0.1:${(player.address() as AddressInfo).port}/`;
  const page = '<!doctype html><title>Corvelane</title><body><input type="file" multiple id="files">';
  desktop = await openTestDesktop({ 'index.html': page }, { selfReferring: [players] });
  desktop.origin.serve('cvl-sandbox', async ({ host }) => ({
    status: 200,
    headers: { 'content-type': 'text/html' },
    body: `<title>${host}</title><input><a href="https://example.org/opened" target="_blank">open</a>
      <a href="https://example.org/plain">plain</a>
      <button onclick="for (let n = 0; n < 3; n++) window.open('https://example.org/' + n)">many</button>`,
  }));
});
afterAll(async () => {
  await desktop.close();
  player.close();
});

/**
 * Gives an expression for the page that settles once the sandbox document has loaded.
 */
const frame = (host: string): string => `new Promise((resolve) => {
  const frame = Object.assign(document.createElement('iframe'), { src: 'cvl-sandbox://${host}', onload: () => resolve(0) });
  document.body.append(frame);
})`;

test('shortcuts pressed inside a frame reach the menu, and its new windows the shell', async () => {
  const { window, page, run } = desktop;
  const chosen = new Promise((resolve) => {
    const item = { kind: 'item', target: 'new', label: 'New Page', keys: 'CmdOrCtrl+N' } as const;
    drawMenuBar(window, [{ label: 'File', entries: [item] }], resolve);
  });
  await run(frame('a'.repeat(32)));
  const inside = page.frameLocator('iframe');
  await inside.locator('input').fill('typed');
  await page.keyboard.press('Control+n');
  expect(await chosen).toBe('new');

  for (const [name, address] of [
    ['open', 'opened'],
    ['plain', 'plain'],
    ['many', '0'],
  ] as const) {
    // Listening starts before the click, or the event could be missed. The third button opens
    // addresses ending in 0, 1 and 2, of which only the first is awaited.
    const left = next((hear) => window.onFrameLeave(hear));
    await inside.getByText(name).click();
    expect(await left).toEqual([`https://example.org/${address}`]);
  }
  // The text typed earlier survives, so no click has replaced the document in the frame.
  expect(await inside.locator('input').inputValue()).toBe('typed');
  await expect.poll(() => page.context().pages().length).toBe(1);
});

test('a frame that has shown a sandbox document cannot carry anything elsewhere', async () => {
  const { page, run } = desktop;
  const host = 'b'.repeat(32);
  await run(frame(host));
  const inside = await vi.waitUntil(() => page.frames().find((one) => one.url().includes(host)), 20_000);
  const refused = page.waitForEvent('requestfailed', (request) => request.url().includes('secret'));
  // The timer lets `evaluate` return before the frame starts to navigate.
  await inside.evaluate(`void setTimeout(() => (location.href = 'https://example.org/?secret=1'))`);
  expect((await refused).failure()?.errorText).toBe('net::ERR_ABORTED');
  expect(await inside.title()).toBe(host);
});

test('requests to a player that asks for it name its own origin', async () => {
  const named = await desktop.run(`new Promise((resolve) => {
    addEventListener('message', ({ data }) => resolve(data), { once: true });
    document.body.append(Object.assign(document.createElement('iframe'), { src: '${players}' }));
  })`);
  // The referer ends in a slash and the origin does not, hence the slice.
  expect(named).toEqual({ referer: players, origin: players.slice(0, -1) });
});

test('picked files tell where they lie on disk, and files of the page do not', async () => {
  const { page, run, folder } = desktop;
  mkdirSync(join(folder, 'picked'));
  const files = ['one.txt', 'two words.txt'].map((name) => join(folder, 'picked', name));
  for (const file of files) writeFileSync(file, file);
  // The last file is made by the page itself and has no place on disk, so its path is expected to
  // be empty.
  await run(`document.getElementById('files').addEventListener('change', ({ target }) => {
    window.paths = [...target.files, new File(['x'], 'x.txt')].map((file) => bridge.diskPath(file));
  })`);
  // The test's own way to pick files would send their contents instead.
  const session = await page.context().newCDPSession(page);
  const { result } = await session.send('Runtime.evaluate', { expression: `document.getElementById('files')` });
  await session.send('DOM.setFileInputFiles', { files, objectId: result.objectId! });
  await expect.poll(() => run('window.paths')).toEqual([...files, '']);
});

test('a window made too small goes back to its smallest size, and tells where it is', async () => {
  const { window, page } = desktop;
  const session = await page.context().newCDPSession(page);
  const { windowId } = await session.send('Browser.getWindowForTarget');
  const placed = next((hear) => window.onPlacement(hear));
  await session.send('Browser.setWindowBounds', { windowId, bounds: { left: 30, top: 40, width: 900, height: 600 } });
  expect(await placed).toEqual([{ x: 30, y: 40, width: 900, height: 600, maximized: false }]);
  await session.send('Browser.setWindowBounds', { windowId, bounds: { width: 500, height: 610 } });
  // Width 500 is raised to 760 while 610 stays. The correction follows the resize in its own time,
  // so the placement is polled.
  await expect.poll(() => window.placement()).toMatchObject({ width: 760, height: 610 });
});
