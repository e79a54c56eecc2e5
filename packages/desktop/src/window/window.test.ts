/*
 * Drives one real window through loading, the bridge to the shell, frames, keys, closing and
 * failure. The tests share a desktop, and so the state that earlier ones leave in the page, in the
 * order in which they stand. Where a test waits for an event of the window it subscribes first and
 * acts afterwards; other effects in the page are polled, because they arrive in their own time.
 * The crash comes last, as it throws away the page's document and everything set up in it.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { drawMenuBar } from './menubar.ts';
import { next, openTestDesktop, type TestDesktop } from '../test/test-window.ts';

const PAGE = `<!doctype html><title>Corvelane</title><body>
<input id="field"><a id="plain" href="http://example.org/plain">plain</a>
<a id="blank" target="_blank" href="https://example.org/blank">blank</a><a id="mail" href="mailto:a@example.org">mail</a>`;

let desktop: TestDesktop;
const mayLeave = vi.fn(async () => true);
beforeAll(async () => {
  // With a patience of 1 the window reports a hanging page at the first beat that finds the
  // earlier question still open, about a second after it was asked.
  desktop = await openTestDesktop({ 'index.html': PAGE }, { patience: 1, mayLeave });
});
afterAll(() => desktop.close());

test('a window shows a page of the interface, at a fragment, and nothing lies before it', async () => {
  const { window, run } = desktop;
  await window.show('index.html', '/page/a b');
  await expect.poll(() => run('[document.title, location.hash]')).toEqual(['Corvelane', '#/page/a%20b']);
  expect(window.fragment()).toBe('/page/a%20b');
  // A length of 1 means that the start page left no entry to go back to.
  await expect.poll(() => run('history.length')).toBe(1);
  await run('location.hash = "/other"');
  await expect.poll(() => window.fragment()).toBe('/other');
});

test('the bridge carries bytes, missing and undefined arguments, answers and failures', async () => {
  const { window, run } = desktop;
  // Comparing the sender with `window` shows that the handler learns which window asks.
  window.wire.answer('echo', ({ window: from }, args) => (from === window ? args : 'a stranger'));
  window.wire.answer('fail', () => {
    throw new Error('There is no such page.');
  });
  const value = { bytes: new Uint8Array([0, 255, 10]), nothing: undefined, when: new Date(5), deep: [{ x: null }] };
  window.wire.tell('keep', 1); // nobody listens: nothing happens
  expect(await run('bridge.ask("echo")')).toEqual([]);
  // An undefined argument in first place must not shift the second one, and NUL, line breaks and
  // U+2028 must survive the trip.
  expect(await run('bridge.ask("echo", undefined, "\\n\\u0000\\u2028ü")')).toStrictEqual([undefined, '\n\0\u2028ü']);
  // The strict comparison also fails if `nothing` is lost as a key, which `toEqual` would let
  // pass.
  expect(
    await run(
      'bridge.ask("echo", { bytes: new Uint8Array([0, 255, 10]), nothing: undefined, when: new Date(5), deep: [{ x: null }] })',
    ),
  ).toStrictEqual([value]);
  expect(await run('bridge.ask("fail").catch((error) => error.message)')).toBe('There is no such page.');
  expect(await run('bridge.ask("nobody").catch((error) => error.message)')).toContain('nobody');
  // Both writes must have no effect: had `kept` become 0 the expression would give 0, and had
  // `ask` been replaced it would give 'number'.
  expect(await run('(bridge.deep.kept = 0, bridge.ask = 0, bridge.deep.kept && typeof bridge.ask)')).toBe('function');
});

test('no frame finds a way to the shell, and a page cannot call in its name', async () => {
  const { run, origin } = desktop;
  const looks = `JSON.stringify([typeof bridge, typeof RTCPeerConnection, Object.getOwnPropertyNames(window).filter((name) => /corvelane/i.test(name))])`;
  origin.serve('cvl-sandbox', async () => ({
    status: 200,
    headers: { 'content-type': 'text/html' },
    body: `<script>parent.postMessage(${looks}, '*')</script>`,
  }));
  const seen = await run<string>(`new Promise((resolve) => {
    addEventListener('message', ({ data }) => resolve(data), { once: true });
    document.body.append(Object.assign(document.createElement('iframe'), { src: 'cvl-sandbox://${'a1'.repeat(16)}' }));
  })`);
  expect(JSON.parse(seen)).toEqual(['undefined', 'undefined', []]);
  // A frame without an address shares the page's origin, so the page can look into its globals
  // directly.
  const sameOrigin = await run(`(() => {
    const frame = document.createElement('iframe');
    document.body.append(frame);
    return [typeof frame.contentWindow.bridge, typeof frame.contentWindow.__corvelaneOut, typeof __corvelaneOut];
  })()`);
  expect(sameOrigin).toEqual(['undefined', 'undefined', 'undefined']);
});

test('documents in frames follow the colours that the window wants for them, and its page does not', async () => {
  const { window, run, origin } = desktop;
  const dark = `matchMedia('(prefers-color-scheme: dark)')`;
  origin.serve('cvl-sandbox', async () => ({
    status: 200,
    headers: { 'content-type': 'text/html' },
    body: `<script>const tell = () => parent.postMessage(${dark}.matches, '*'); ${dark}.onchange = tell; tell()</script>`,
  }));
  await run(`(window.seen = [], addEventListener('message', ({ data }) => seen.push(data)),
    document.body.append(Object.assign(document.createElement('iframe'), { src: 'cvl-sandbox://${'b2'.repeat(16)}' })))`);
  // Not before: this test's own connection gives each new frame the system's colours.
  await expect.poll(() => run('seen')).toEqual([false]);
  window.setFrameColours('dark');
  await expect.poll(() => run('seen')).toEqual([false, true]);
  window.setFrameColours('light');
  await expect.poll(() => run('seen')).toEqual([false, true, false]);
  window.setFrameColours('dark');
  // The frames were just told to be dark, so false here shows that the page keeps its own scheme.
  expect(await run(`${dark}.matches`)).toBe(false);
});

test.for([
  ['#plain', 'http://example.org/plain'],
  ['#blank', 'https://example.org/blank'],
  ['#mail', 'mailto:a@example.org'],
])('a click on %s leaves the page where it is and reports the address', async ([selector, address]) => {
  const { window, page, run } = desktop;
  const left = next((hear) => window.onLeave(hear));
  await page.click(selector!);
  expect(await left).toEqual([address]);
  expect(await run('location.pathname')).toBe('/index.html');
});

test('a person may press any key without the browser acting on it, and the menu gets what the page leaves', async () => {
  const { window, page, run } = desktop;
  const chosen: string[] = [];
  const menu = drawMenuBar(
    window,
    [
      {
        label: 'File',
        entries: [
          { kind: 'item', target: 'new', label: 'New Page', keys: 'CmdOrCtrl+N' },
          { kind: 'line' },
          { kind: 'item', target: 'close', label: 'Close Tab', keys: 'CmdOrCtrl+W' },
        ],
      },
      { label: 'View', entries: [{ kind: 'item', target: 'sidebar', label: 'Sidebar', tick: true }] },
    ],
    (target) => chosen.push(target),
  );
  // Disabled, so Control+w must choose nothing further down.
  menu.set('close', { enabled: false });
  await run(`addEventListener('keydown', (event) => {
    if (event.key === 'n' && event.shiftKey === false && window.takesKeys) event.preventDefault();
  })`);
  await page.focus('#field');
  await page.keyboard.press('Control+n');
  await expect.poll(() => chosen).toEqual(['new']);

  // As on a keyboard of another script, which has a sign in the place of a letter.
  await run(`for (const keys of [{ key: 'α', code: 'KeyA' }, { key: ';', code: 'KeyN', ctrlKey: true }])
    document.activeElement.dispatchEvent(new KeyboardEvent('keydown', { ...keys, bubbles: true, cancelable: true }))`);
  // `splice(1)` takes what came after the first entry out of the list, so `chosen` is back to one
  // 'new' for the steps below. An empty result removes nothing, so polling again is harmless.
  await expect.poll(() => chosen.splice(1)).toEqual(['new']);

  await run('window.takesKeys = true');
  for (const keys of ['Control+n', 'Control+w', 'Control+p', 'Control+t', 'F5']) await page.keyboard.press(keys);
  // The mark would be gone if F5 had reloaded the page. `chosen` must not grow either, as the page
  // takes Control+n for itself and 'close' is disabled.
  expect(await run('takesKeys')).toBe(true);
  expect(page.context().pages()).toHaveLength(1);
  expect(chosen).toEqual(['new']);

  for (const key of ['F10', 'ArrowDown', 'ArrowRight', 'Enter']) await page.keyboard.press(key);
  await expect.poll(() => chosen).toEqual(['new', 'sidebar']);
  expect(await run('document.activeElement.id')).toBe('field');

  // On a busy page the keys come at once; none of them is typed.
  const typed = await run(`['F10', 'V', 'Escape'].filter((key) =>
    document.activeElement.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })))`);
  // `dispatchEvent` returns false for a cancelled event, so an empty list means that all three
  // were kept from the field.
  expect(typed).toEqual([]);
});

test('a window whose page would rather stay closes only when the person wants it', async () => {
  const { window, run, page } = desktop;
  page.on('dialog', () => {}); // not the tester's to answer
  // Browsers ask before leaving only if the person has used the page, hence the click.
  await page.click('#field');
  await run(`void addEventListener('beforeunload', (event) => event.preventDefault())`);
  // False counts for one call; afterwards the mock says true again, so the page may be left.
  mayLeave.mockResolvedValueOnce(false);
  await page.close({ runBeforeUnload: true });
  // Counts calls since the file began, so no earlier test may cause such a question.
  await vi.waitFor(() => expect(mayLeave).toHaveBeenCalledOnce(), 20_000);
  expect([window.open, await run('document.title')]).toEqual([true, 'Corvelane']);
});

test('a page that does not answer, crashes or is missing is reported, and the window comes back', async () => {
  const { window, run } = desktop;
  const troubles: unknown[] = [];
  const stop = window.onTrouble((trouble) => troubles.push(trouble));
  const hangs = next((hear) => window.onResponding(hear));
  // Not awaited, since the loop never ends by itself; `endPage` has to get rid of it.
  void run('for (;;);');
  expect(await hangs).toEqual([false]);
  await window.endPage();
  expect(troubles).toEqual([{ kind: 'page-ended', how: 'crashed' }]);
  await window.show('missing.html');
  expect(troubles[1]).toEqual({ kind: 'load-failed', code: 'ERR_HTTP_RESPONSE_CODE_FAILURE' });
  await window.show('index.html', '/back');
  // The hash '#/back' and the type 'function' are joined to one string, which shows that the new
  // document has its bridge again.
  expect(await run('location.hash + typeof bridge.ask')).toBe('#/backfunction');
  expect(troubles).toHaveLength(2);
  stop();
});
