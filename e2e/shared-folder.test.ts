import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parseCanvas } from '@corvelane/protocol/model/canvas/canvas';
import type { Bridge } from '@corvelane/shared/bridge';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { askEngine } from './ask-engine.ts';
import { openApp, type RunningApp } from './running-app.ts';
import { type CloudWorkspace, startCloud, type StandInCloud } from './stand-ins/cloud/cloud.ts';

// Two people on two computers work in one workspace. Each test goes on where the one before it ended.

declare const corvelane: Pick<Bridge, 'account'>;

/**
 * For changes that pass from one app through the cloud to the other, which takes longer than a
 * poll waits by default.
 */
const PATIENCE = { timeout: 20_000 };
const CANVAS = 'Launch/Stand layout.excalidraw';
const PAGE = 'Together.md';
/**
 * Index 0 is hers and index 1 is his. beforeAll relies on that order when it takes them apart.
 */
const folders = ['mara', 'jonas'].map((name) => mkdtempSync(join(tmpdir(), `corvelane-${name}-`)));
let cloud: StandInCloud;
let studio: CloudWorkspace;
let mara: RunningApp;
let jonas: RunningApp;
const problems: string[] = [];

/**
 * The cloud has to be running first, as its addresses go into the environment of the app.
 */
async function start(folder = ''): Promise<RunningApp> {
  const env = { ...cloud.browser.env, CORVELANE_CLOUD_API: cloud.address, CORVELANE_CLOUD_SITE: cloud.site };
  const app = await openApp({ folder, env });
  app.page.on('pageerror', (error) => problems.push(error.message));
  return app;
}

async function signIn({ page }: RunningApp, account: string): Promise<void> {
  // Both apps share this one field, so it has to be set right before the sign-in that uses it, and
  // two sign-ins must not overlap.
  cloud.browser.account = account;
  await page.evaluate(() => corvelane.account.signIn());
  // The engine hears of it a moment after the window.
  await vi.waitFor(() => askEngine(page, 'cloud.preview', { workspaceId: studio.id }), 20_000);
}

beforeAll(async () => {
  cloud = await startCloud();
  studio = await cloud.workspace();
  const [hers, his = ''] = folders;
  // He begins with nothing.
  mkdirSync(join(his, 'user-data'));
  mkdirSync(join(his, 'Acme'));
  // Written before his app starts, so that it finds the onboarding already marked as completed.
  writeFileSync(
    join(his, 'user-data/app.json'),
    JSON.stringify({ onboarding: { completedAt: '2026-01-01T00:00:00Z' } }),
  );
  // Starting can happen side by side, since the folders are separate. The two sign-ins below wait
  // for one another because of the shared browser account.
  [mara, jonas] = await Promise.all([start(hers), start(his)]);
  await signIn(mara, cloud.mara.email);
  await signIn(jonas, cloud.jonas.email);
});
afterAll(async () => {
  // The apps close before the cloud they talk to, and the folders go last. Retries help where a
  // file is still held for a moment.
  await Promise.all([mara?.close(), jonas?.close()]);
  await cloud?.close();
  for (const folder of folders) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});
afterEach(() => expect(problems.splice(0)).toEqual([]));

const stored = (app: RunningApp, path: string): string => readFileSync(join(app.workspace, 'Data', path), 'utf8');
const open = ({ page }: RunningApp, path: string): Promise<unknown> =>
  page.evaluate((hash) => (location.hash = hash), `#/page/${encodeURIComponent(path)}`);

const connect = ({ page }: RunningApp) => askEngine(page, 'cloud.connect', { workspaceId: studio.id, name: 'Studio' });
/** The folder's status, once nothing waits to be sent. */
const waiting = ({ page }: RunningApp) =>
  vi.waitFor(async () => {
    // While something is pending the expectation throws, which makes waitFor ask again. The status
    // returned is therefore one with nothing left to send.
    const status = await askEngine(page, 'cloud.status', {});
    expect(status.pending).toBe(0);
    return status;
  }, 20_000);
/**
 * Drags a shape 60 wide and 30 high, from (x, 500) to (x + 60, 530). The five steps give the board
 * moves in between, as a hand would.
 */
async function draw({ page }: RunningApp, tool: string, x: number): Promise<void> {
  await page.getByTestId(`toolbar-${tool}`).click();
  await page.mouse.move(x, 500);
  await page.mouse.down();
  await page.mouse.move(x + 60, 530, { steps: 5 });
  await page.mouse.up();
}

test('a folder says what it would send, goes up, and arrives on the other computer', async () => {
  const { page } = mara;
  const preview = await askEngine(page, 'cloud.preview', { workspaceId: studio.id });
  // Asked before anything is connected, so the cloud side is still empty and the one canvas is the
  // folder's own.
  expect(preview).toMatchObject({ alsoInWorkspace: 0, canvases: 1 });
  await connect(mara);
  await connect(jonas);
  // Read without waiting, so connecting has to answer after the files have arrived and not merely
  // once it has begun.
  expect(stored(jonas, CANVAS)).toContain('excalidraw');
  expect(await waiting(jonas)).toMatchObject({ failure: null, attention: 0 });
});

test('two people type in one page at once, and each sees the other', async () => {
  await askEngine(mara.page, 'page.write', { path: PAGE, markdown: 'Begun.\n', actor: { kind: 'user', id: 'mara' } });
  // His window can open the page only once it has reached his disk.
  await expect.poll(() => existsSync(join(jonas.workspace, 'Data', PAGE)), PATIENCE).toBe(true);
  await Promise.all([open(mara, PAGE), open(jonas, PAGE)]);
  // The filter ties each locator to this page's editor, so one left from another page does not
  // count.
  const texts = [mara, jonas].map(({ page }) => page.locator('.cm-content').filter({ hasText: 'Begun.' }));
  await Promise.all(texts.map((text) => text.waitFor()));
  await Promise.all(
    [mara, jonas].map(async ({ page }, at) => {
      await texts[at]!.click();
      // They type at opposite ends. "Begun." gets "Hers first. " before it, and "His last." lands
      // after the closing line break, which gives the one text the pattern below allows.
      await page.keyboard.press(at === 0 ? 'Control+Home' : 'Control+End');
      await page.keyboard.type(at === 0 ? 'Hers first. ' : 'His last.', { delay: 20 });
    }),
  );
  await texts[0]!.filter({ hasText: 'His last.' }).waitFor();
  await texts[1]!.filter({ hasText: 'Hers first.' }).waitFor();
  await expect.poll(() => stored(mara, PAGE), PATIENCE).toMatch(/^Hers first\. Begun\.\s+His last\.\s*$/);
  // Her copy already holds both texts and is read once here, while his is read again until it is
  // equal.
  await expect.poll(() => stored(jonas, PAGE), PATIENCE).toBe(stored(mara, PAGE));
});

test('two people draw on one canvas at once, and each sees the other', async () => {
  await Promise.all([open(mara, CANVAS), open(jonas, CANVAS)]);
  const boards = [mara, jonas].map(({ page }) => page.locator('canvas.interactive'));
  await Promise.all(boards.map((board) => board.waitFor()));
  // Each has the other in the list of those who are here.
  for (const { page } of [mara, jonas]) await page.locator('.UserList .Avatar').first().waitFor();
  // Type, id and version in file order, so equal lists mean the same elements at the same state
  // and not just as many of them.
  const drawn = (app: RunningApp): string[] =>
    parseCanvas(stored(app, CANVAS)).elements.map(({ id, type, version }) => `${type} ${id} ${version}`);
  const before = drawn(mara).length;
  // The shapes span 500 to 560 and 650 to 710, so neither is drawn over the other.
  await Promise.all([draw(mara, 'rectangle', 500), draw(jonas, 'ellipse', 650)]);
  await expect.poll(() => drawn(mara).length, PATIENCE).toBe(before + 2);
  // Here waitFor reads both files again at each try, as either may still change.
  await vi.waitFor(() => expect(drawn(jonas)).toEqual(drawn(mara)), 20_000);
});

test('a task runs on one of the two computers, and both say on which', async () => {
  const { id } = await askEngine(mara.page, 'task.create', { name: 'Water', prompt: 'Water', schedule: '0 9 * * *' });
  // The request fails until the task has reached his engine, and his window is sent to its address
  // only after that.
  await vi.waitFor(() => askEngine(jonas.page, 'task.get', { id }), 20_000);
  for (const { page } of [mara, jonas]) await page.evaluate((hash) => (location.hash = hash), `#/task/${id}`);
  const taken = ({ page }: RunningApp) => page.getByRole('button', { name: 'Run on this device instead' });
  await jonas.page.getByText(/^Runs on .+, Mara Lind$/).waitFor();
  await taken(jonas).click();
  await jonas.page.getByText('Runs on this device', { exact: true }).waitFor();
  await mara.page.getByText(/^Runs on .+, Jonas Berg$/).waitFor();

  // Reading and taking a hold are both cut, so her computer can neither learn who has the task nor
  // take it. The calls return functions that lift the cuts.
  const cuts = ['GET /api/workspaces/*/holds', 'PUT /api/workspaces/*/holds/*'].map((route) =>
    cloud.trouble(route, { drop: 'before', times: 1000 }),
  );
  await taken(mara).click();
  // A takeover that cannot reach the cloud is kept as a wish and must carry itself out later,
  // without a second click.
  const waits = mara.page.getByText(/^Starts here by itself once this device is back online\./);
  await waits.waitFor();
  for (const callOff of cuts) callOff();
  // Asks for a sync now, so the test does not depend on when the next one would come by itself.
  await askEngine(mara.page, 'cloud.sync', {});
  await waits.waitFor({ state: 'detached' });
  await jonas.page.getByText(/^Runs on .+, Mara Lind$/).waitFor();
});

test('a paused folder waits, and a disconnected one keeps all it has', async () => {
  const { page } = jonas;
  expect(await askEngine(page, 'cloud.pause', {})).toMatchObject({ paused: true });
  await studio.write('Data/Meanwhile.md', 'while he was away\n');
  // The file on her disk proves that the cloud has passed it on. Only then does its absence on his
  // side say anything about the pause.
  await expect.poll(() => existsSync(join(mara.workspace, 'Data/Meanwhile.md')), PATIENCE).toBe(true);
  expect(existsSync(join(jonas.workspace, 'Data/Meanwhile.md'))).toBe(false);
  expect(await askEngine(page, 'cloud.resume', {})).toMatchObject({ paused: false, failure: null });
  // Resuming has to answer after it has caught up, since the file is read at once.
  expect(stored(jonas, 'Meanwhile.md')).toBe('while he was away\n');
  expect(await askEngine(page, 'cloud.disconnect', {})).toMatchObject({ workspaceId: null });
  expect(stored(jonas, PAGE)).toBe(stored(mara, PAGE));
});
