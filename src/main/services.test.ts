/*
 * Drives a launched application through its page and checks what it offers there: workspace files,
 * framed documents, the menu, the state of the computer, the log and the renaming of a workspace.
 * The tests share one pair of folders, one launch and one page. The last of them ends that launch,
 * puts the page of the next one into the shared variable and closes it too, so nothing that needs
 * a page can follow it.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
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
  mkdirSync(join(workspace, 'Data'));
  writeFileSync(join(workspace, 'Data/a b.txt'), 'roses');
  shell = launch(userData, [`--workspace=${workspace}`]);
  page = await pageOf(userData);
});
afterAll(async () => {
  await page.close().catch(() => {}); // ends whichever launch it belongs to
  shell.kill();
  folders.remove();
});

test('the page reads files of the workspace, and shows documents in frames of their own', async () => {
  // The address leaves out the Data folder in which the file lies, and writes the space in its
  // name as %20.
  expect(await page.evaluate(`fetch('cvl-asset://workspace/a%20b.txt').then((answer) => answer.text())`)).toBe('roses');
  // The frame reports the type of `corvelane` as it sees it; "undefined" means that the page's
  // bridge does not exist in there. Messages that are not strings are passed over.
  const said = await page.evaluate(`new Promise(async (resolve) => {
    addEventListener('message', ({ data }) => typeof data === 'string' && resolve(data));
    const html = '<script>parent.postMessage(typeof corvelane, "*")</script>';
    const { token } = await corvelane.registerSandboxDocument(html);
    document.body.append(Object.assign(document.createElement('iframe'), { src: 'cvl-sandbox://' + token }));
  })`);
  expect(said).toBe('undefined');
});

test('a chosen item of the menu reaches the page, unless the page has disabled it', async () => {
  await page.evaluate(`void (globalThis.invoked = [], corvelane.onMenuInvoke((target) => invoked.push(target)))`);
  // Answers everything invoked so far, not just by this press. Repeated tries may therefore add
  // the item more than once, which is why the second check only asks whether it is contained.
  const press = async (enabled: boolean): Promise<unknown> => {
    await page.evaluate(`corvelane.sendMenuState({ 'format:task': { enabled: ${enabled}, checked: false } })`);
    await ask(page, (shell) => shell.appState()); // answers come in order, so the menu knows by then
    await page.keyboard.press('Control+l');
    return page.evaluate('invoked');
  };
  expect(await press(false)).toEqual([]);
  // The page's own scripts tell the menu about the same item, and may come in between.
  await expect.poll(() => press(true), patient).toContain('format:task');
});

test('the computer is described, and what is said is logged', async () => {
  const names = async () => (await ask(page, (shell) => shell.machineResources())).processes.map(({ name }) => name);
  await expect.poll(names, patient).toEqual(expect.arrayContaining(['Main', 'Engine', 'Window']));
  await expect
    .poll(() => readFileSync(join(userData, 'logs/main.log'), 'utf8'), patient)
    .toContain('[engine] got init');
  expect(await ask(page, (shell) => shell.checkForUpdates())).toEqual({ status: 'disabled' });
  expect(await ask(page, (shell) => shell.telemetry.get())).toMatchObject({ version: 2 });
});

test('the open workspace takes a new name when its engine has saved, and what is folded stays so', async () => {
  const editorFolds = { 'a.md': [3] };
  await page.evaluate(`corvelane.workspaceState.patch(${JSON.stringify({ editorFolds })})`);
  // Chromium writes the port of its debugger to this file. With the old one gone, a file found
  // later can only come from the next launch.
  rmSync(join(userData, 'browser/DevToolsActivePort'));
  // The `void` keeps evaluate from waiting for an answer, since the page closes while the renaming
  // is under way.
  await closesPage(page, page.evaluate(`void corvelane.renameWorkspace('${workspace}', 'garden')`));
  // `shell` goes on standing for this ended launch; the one that follows was not started by the
  // test.
  expect(await shell.ended).toBe(0);
  // Its last words may arrive after its end.
  await expect.poll(() => shell.log(), patient).toMatch(/got shutdown[^]*saved/);

  const garden = join(dirname(workspace), 'garden');
  page = await pageOf(userData);
  expect(await ask(page, (shell) => shell.appState())).toMatchObject({ workspacePath: garden });
  expect(await ask(page, (shell) => shell.workspaceState.get())).toMatchObject({ editorFolds });
  expect(await ask(page, (shell) => shell.recentWorkspaces())).toMatchObject([{ path: garden, current: true }]);
  expect([existsSync(workspace), readFileSync(join(garden, 'Data/a b.txt'), 'utf8')]).toEqual([false, 'roses']);
  await closesPage(page, page.close());
  // The test has no handle on the second launch, so it takes the vanished socket as the sign of
  // its end.
  await expect.poll(() => existsSync(join(userData, 'instance.sock')), patient).toBe(false);
});
