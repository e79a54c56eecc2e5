/*
 * Follows one application through its life: start, a failing engine and its restart, a second
 * launch, the end with all saved, the next start and a reset. The tests need this order, because
 * they share the folders, `shell` and `page`, and later ones use what earlier ones left behind,
 * such as the port kept as a global of the page or the number of engine starts in the log. Only
 * the last one has folders of its own.
 */
import { existsSync, readFileSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { closesPage } from '@corvelane/desktop/test/closes-page';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ask, launch, pageOf, testFolders, type Launched } from './test/running-shell.ts';

const patient = { timeout: 20_000 };
const folders = testFolders();
const { userData, workspace } = folders;
let shell: Launched;
let page: Page;

beforeAll(async () => {
  shell = launch(userData, [`--workspace=${workspace}`]);
  page = await pageOf(userData);
});
afterAll(() => {
  shell.kill();
  folders.remove();
});

test('the page learns where it runs, and reaches the engine', async () => {
  expect(await ask(page, (shell) => shell.appState())).toMatchObject({
    workspacePath: workspace,
    workspacePinned: true,
    needsOnboarding: false,
    windowRecovered: false,
  });
  // The listener is in place before the port is asked for, so the answer cannot be missed. The
  // port stays on globalThis because a later test makes the engine fail through it.
  const echo = await page.evaluate(`new Promise((resolve) => {
    addEventListener('message', ({ data, ports: [port] }) => {
      if (data?.type !== 'corvelane:engine-port') return;
      globalThis.port = port;
      port.onmessage = ({ data }) => data.rpc || resolve(data); // the page's own scripts ask too
      port.postMessage({ bytes: new Uint8Array([1]).length });
    });
    corvelane.requestEnginePort();
  })`);
  expect(echo).toEqual({ bytes: 1 });
});

test('a key reaches the engine, and no file', async () => {
  const key = 'sk-only-in-memory';
  const answer = await page.evaluate<{ configured: boolean }>(`corvelane.setSecret('custom', '${key}')`);
  expect(answer.configured).toBe(true);
  // The files are searched only once the engine has the key, when it has been all the way through
  // the application.
  await expect.poll(() => shell.log(), patient).toContain('got secrets');
  const files = readdirSync(userData, { recursive: true, encoding: 'utf8' }).map((name) => join(userData, name));
  // A file may vanish between the listing and this look at it, which then gives undefined instead
  // of throwing. Read as latin1, each byte becomes one character, so the key would be found in
  // binary files too.
  const holding = files.filter(
    (file) => statSync(file, { throwIfNoEntry: false })?.isFile() && readFileSync(file, 'latin1').includes(key),
  );
  expect(holding).toEqual([]);
  expect(shell.log()).not.toContain(key);
});

test('the page is told why there is no engine, until it has another one started', async () => {
  // Listens first and gives the order afterwards. The listener removes itself at the first notice,
  // so each call answers for its own order.
  const notice = (order: string): Promise<unknown> =>
    page.evaluate(`new Promise((resolve) => {
      const stop = corvelane.onEngineUnavailable((notice) => resolve((stop(), notice)));
      ${order};
    })`);
  const failed = { code: 'engine-failed', reason: 'history-migration-failed' };
  expect(await notice(`port.postMessage('fail')`)).toEqual(failed);
  // Asking for a port again starts no engine; it brings the same notice once more.
  expect(await notice('corvelane.requestEnginePort()')).toEqual(failed);
  expect(await ask(page, (shell) => shell.restartEngine())).toEqual({ started: true });
  // A first start that failed may have made nothing that could be expected there.
  await expect.poll(() => shell.log().match(/got init .* folder/g), patient).toHaveLength(2);
});

test('a second launch hands over and ends', async () => {
  expect(await launch(userData).ended).toBe(0);
  // One start from the beginning and one from the restart: a third would mean that the second
  // launch had brought up an engine here.
  expect(shell.log().match(/got init/g)).toHaveLength(2);
});

test('the engine saves before the application ends, and the next one starts with the same workspace', async () => {
  shell.signal('SIGTERM');
  expect(await shell.ended).toBe(0);
  // Its last words may arrive after its end.
  await expect.poll(() => shell.log(), patient).toMatch(/saved\n.*stopped with code 0\n$/);
  expect(shell.log().match(/got shutdown/g)).toHaveLength(1);

  rmSync(join(userData, 'browser/DevToolsActivePort'));
  // Without the argument the workspace can only come from what was remembered, so it is the same
  // one but no longer pinned.
  shell = launch(userData);
  page = await pageOf(userData);
  expect(await ask(page, (shell) => shell.appState())).toMatchObject({
    workspacePath: workspace,
    workspacePinned: false,
  });
});

test('after a reset it starts over as new, and ends with its window', async () => {
  rmSync(join(userData, 'browser/DevToolsActivePort'));
  await closesPage(page, page.evaluate('void corvelane.resetApp()'));
  expect(await shell.ended).toBe(0);
  // The page belongs to the launch that the reset started, while `shell` still stands for the one
  // that ended.
  page = await pageOf(userData);
  expect(await ask(page, (shell) => shell.appState())).toMatchObject({ workspacePath: null, needsOnboarding: true });
  await closesPage(page, page.close());
  await expect.poll(() => existsSync(join(userData, 'instance.sock')), patient).toBe(false);
});

test('without a display one sentence says what to do', async () => {
  const other = testFolders();
  // DISPLAY names an X11 display and WAYLAND_DISPLAY a Wayland one, so both are blanked.
  const { ended, log } = launch(other.userData, [], { DISPLAY: '', WAYLAND_DISPLAY: '' }, []);
  expect(await ended).toBe(1);
  expect(log()).toMatch(/^Corvelane found no display .*xvfb-run.*\n$/);
  other.remove();
});
