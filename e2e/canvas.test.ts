/*
 * Drives the real application through its whiteboard and checks the canvas file on disk after what
 * a person, another program, an agent or a stopped engine does to it. The tests share one folder
 * and mostly one file, and run in order: each finds the elements that the ones before it left
 * there. start opens the application on that folder and can do so again after closeWindow, which
 * is how drawings are followed across a restart. The lists requested and problems outlive such
 * restarts and gather what went wrong or went out.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CanvasDocument, CanvasFileElement } from '@corvelane/protocol';
import type { Bridge } from '@corvelane/shared/bridge';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { openApp, type RunningApp } from './running-app.ts';

const PATH = 'Launch/Stand layout.excalidraw';
/**
 * One byte more than 4 MiB, 4,194,305 in all, so the image lands just beyond the limit that the
 * first test sees reported.
 */
const TOO_LARGE = 4 * 1024 * 1024 + 1;

declare const corvelane: Pick<Bridge, 'requestEnginePort' | 'workspaceState'>;

const folder = mkdtempSync(join(tmpdir(), 'corvelane-'));
let app: RunningApp;
const requested: string[] = [];
const problems: string[] = [];

/** As another program writes them, which also knows things that the whiteboard does not. */
const box = { x: 0, y: 0, width: 200, height: 100, glow: [1, 2], version: 3, versionNonce: 7, isDeleted: false };
/**
 * The extra fields come last, so they win over the box: the lamp keeps its y of 0 but moves to x
 * 300.
 */
const element = (id: string, type: string, index: string, fields: object = {}): CanvasFileElement => ({
  ...box,
  id,
  type,
  index,
  ...fields,
});
const image = (id: string, bytes: Buffer) => ({
  id,
  mimeType: 'image/png',
  dataURL: `data:image/png;base64,${bytes.toString('base64')}`,
  created: 1,
  lastRetrieved: 2,
});
const dot = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
/**
 * Holds on purpose what a whiteboard could stumble over: an unknown element type, foreign keys at
 * the top and in appState, an image that is too large and one whose bytes are no picture. Later
 * tests compare the saved file with this object, so a change here moves their expectations too.
 */
const stand = {
  type: 'excalidraw',
  version: 2,
  source: 'https://other.example',
  drawnBy: { name: 'Priya' },
  elements: [
    element('light', 'hologram', 'a0'),
    element('table', 'rectangle', 'a1'),
    element('lamp', 'image', 'a2', { x: 300, fileId: 'small' }),
    element('photo', 'image', 'a3', { x: 600, fileId: 'large' }),
    element('scan', 'image', 'a4', { y: 200, fileId: 'broken' }),
  ],
  appState: { viewBackgroundColor: '#fffbe6', mood: 'calm' },
  files: {
    small: image('small', dot),
    large: image('large', Buffer.alloc(TOO_LARGE)),
    broken: image('broken', Buffer.from('no picture')),
  },
};

const file = (): string => join(app.workspace, 'Data', PATH);
const stored = (): CanvasDocument => JSON.parse(readFileSync(file(), 'utf8')) as CanvasDocument;
const write = (canvas: object): void => writeFileSync(file(), JSON.stringify(canvas, null, 1));
/**
 * Leaves out elements that are marked as deleted, since these may remain in the file, and keeps
 * the order of the file, on which several tests rely.
 */
const kinds = (): string[] => stored().elements.flatMap(({ type, isDeleted }) => (isDeleted ? [] : [type]));
/**
 * Repeats the check every 50 ms until it no longer throws. A read that meets half a file, and so
 * fails to parse, is therefore just tried again.
 */
const waitFor = <T>(check: () => T | Promise<T>): Promise<T> => vi.waitFor(check, { timeout: 30_000, interval: 50 });

const go = (address: string): Promise<string> => app.page.evaluate((hash) => (location.hash = hash), `#/${address}`);
/**
 * The path is encoded as a whole, so its slash becomes %2F and the address has one segment after
 * page.
 */
const open = (path: string): Promise<string> => go(`page/${encodeURIComponent(path)}`);
/**
 * Drags 60 to the right and 30 down, which is where the size of the ellipse in a later test comes
 * from. The steps in between give the whiteboard several moves, as a hand would.
 */
async function draw(tool: string, x: number, y: number): Promise<void> {
  const { mouse } = app.page;
  await app.page.getByTestId(`toolbar-${tool}`).click();
  await mouse.move(x, y);
  await mouse.down();
  await mouse.move(x + 60, y + 30, { steps: 3 });
  await mouse.up();
}

/** Its fonts come with it. */
const hasWhiteboard = (): Promise<boolean> =>
  app.page.evaluate(() => Array.from(document.fonts).some(({ family }) => family.includes('Excalifont')));
/**
 * Pixels lie as four bytes each, red first, so only each fourth position can begin a match: 255,
 * 0, 0. One such pixel is enough. It reads the drawn board, and so proves what is seen and not
 * merely what is stored.
 */
const showsRed = (): Promise<boolean> =>
  app.page.evaluate(() => {
    const board = document.querySelector<HTMLCanvasElement>('canvas.static')!;
    const { data } = board.getContext('2d')!.getImageData(0, 0, board.width, board.height);
    return data.some((value, at) => at % 4 === 0 && value === 255 && data[at + 1] === 0 && data[at + 2] === 0);
  });

/** Adds an element as an agent's tool does, through the engine. */
async function addAsAgent(added: CanvasFileElement): Promise<void> {
  const basedOn = readFileSync(file(), 'utf8');
  const canvas = JSON.parse(basedOn) as CanvasDocument;
  const content = JSON.stringify({ ...canvas, elements: [...canvas.elements, added] });
  const params = { path: PATH, content, basedOn, actor: { kind: 'agent', id: 'agt_1' } };
  const refusal = await app.page.evaluate(async (write) => {
    const port = await new Promise<MessagePort>((resolve) => {
      // The listener has to stand before the port is requested, or the message that carries it
      // could pass unheard. Messages without a port are ignored.
      addEventListener('message', ({ ports }) => ports[0] && resolve(ports[0]));
      corvelane.requestEnginePort();
    });
    return new Promise<string | undefined>((resolve) => {
      port.addEventListener('message', ({ data }) => data?.id === 1 && resolve(data.error?.code));
      // A port that is listened to with addEventListener holds its messages back until it is
      // started.
      port.start();
      port.postMessage({ rpc: 'req', id: 1, method: 'file.write', params: write });
    });
  }, params);
  if (refusal === 'stale_overwrite') return addAsAgent(added);
  expect(refusal).toBeUndefined();
}

/**
 * Looks for the engine among the direct children of the application: from a line such as "4711
 * corvelane-engine" it takes 4711. It returns once the window offers to reopen the workspace, so
 * whatever a test does next happens without an engine.
 */
async function killEngine(): Promise<void> {
  const children = execFileSync('ps', ['--ppid', `${app.pid}`, '-o', 'pid=,args='], { encoding: 'utf8' });
  process.kill(Number(/(\d+) corvelane-engine/.exec(children)![1]));
  await reopen().waitFor();
}
const reopen = () => app.page.getByRole('button', { name: 'Reopen workspace' });

/** As its close button does, which ends the application. */
async function closeWindow(): Promise<void> {
  await app.page.close({ runBeforeUnload: true });
  // Signal 0 reaches nobody and merely asks whether the process exists. It throws once the process
  // is gone, and from then on the file can no longer change through the application.
  await waitFor(() => expect(() => process.kill(app.pid, 0)).toThrow());
  await app.close();
}

/** Without the panes of the last time. */
async function startAgain(): Promise<void> {
  rmSync(join(app.workspace, '.corvelane/settings.json'));
  await start();
}
const keptOnDevice = (): Promise<string[]> =>
  app.page.evaluate(async () => Object.keys((await corvelane.workspaceState.get()).unsavedDrawings));

async function start(): Promise<void> {
  app = await openApp({ folder });
  // Both listeners belong to one page, so each start has to attach them to its new one.
  app.page.on('request', (request) => requested.push(request.url()));
  app.page.on('pageerror', (error) => problems.push(error.message));
}

beforeAll(start);
afterAll(async () => {
  await app?.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});
// splice empties the list as it reads it, so an error is charged to the test in which it came up
// and not to the next ones.
afterEach(() => expect(problems.splice(0)).toEqual([]));

test('a canvas of another program opens as it is, and looking at it writes nothing', async () => {
  write(stand);
  const before = readFileSync(file(), 'utf8');
  // The fonts are absent until a canvas is opened, which shows that the whiteboard is loaded on
  // demand. The last line of this test is the counterpart.
  expect(await hasWhiteboard()).toBe(false);
  await open(PATH);
  await app.page.getByText('An image is over the 4 MB limit and was left out.').waitFor();
  // Moving, scrolling, selecting, leaving and coming back change the view but not the drawing. The
  // comparison is by text, so even a save that merely changed the spacing would be noticed.
  await app.page.mouse.move(700, 500);
  await app.page.mouse.wheel(0, 200);
  await app.page.keyboard.press('Control+a');
  await open('Roadmap.md');
  await app.page.locator('.cm-editor').waitFor();
  await open(PATH);
  await app.page.getByTestId('toolbar-rectangle').waitFor();
  expect(readFileSync(file(), 'utf8')).toBe(before);
  expect(await hasWhiteboard()).toBe(true);
});

test('what the person draws is saved, and everything else stays as it was', async () => {
  await draw('ellipse', 700, 300);
  await waitFor(() => expect(stored().elements.at(-1)).toMatchObject({ type: 'ellipse', width: 60, height: 30 }));
  const { elements, ...rest } = stored();
  const { elements: before, ...others } = stand;
  // The five elements of the other program come first and unchanged, the hologram and both
  // unusable images included. The rest covers the top-level keys, appState and files.
  expect(elements.slice(0, 5)).toEqual(before);
  expect(rest).toEqual(others);
});

test('what another program changes or deletes shows at once, and nothing is written back', async () => {
  const canvas = stored();
  const [light, table, lamp] = canvas.elements;
  const red = { width: 400, backgroundColor: '#ff0000', fillStyle: 'solid', version: 4, versionNonce: 8 };
  // Photo and scan are missing from the new list, the table is wider and red with a raised
  // version, and a plug is new. That covers deleting, changing and adding in one write.
  const elements = [light, { ...table, ...red }, lamp, element('plug', 'diamond', 'a9')];
  write({ ...canvas, elements });
  const before = readFileSync(file(), 'utf8');
  await waitFor(async () => expect(await showsRed()).toBe(true));
  expect(readFileSync(file(), 'utf8')).toBe(before);

  await draw('arrow', 500, 500);
  await waitFor(() => expect(kinds()).toContain('arrow'));
  // The person's next stroke must not bring back what was deleted: four elements and the arrow
  // make five. Of the three files only the one that the lamp uses is left.
  expect(stored().elements.slice(0, 4)).toEqual(elements);
  expect(kinds()).toHaveLength(5);
  expect(Object.keys(stored().files)).toEqual(['small']);
});

test('a change by hand shows too, though it raises no version', async () => {
  // Only the colour changes while version and versionNonce stay, as in a text editor. Comparing
  // versions alone would miss it, and the red would remain.
  writeFileSync(file(), readFileSync(file(), 'utf8').replace('#ff0000', '#00ff00'));
  await waitFor(async () => expect(await showsRed()).toBe(false));
});

test('an agent and the person change the canvas at the same moment', async () => {
  await draw('freedraw', 500, 600);
  // Does not wait for the stroke to be saved, so both writes may meet. Whichever comes second has
  // to take in the other, and the earlier arrow must survive as well.
  await addAsAgent(element('label', 'frame', 'aZ', { name: 'Stand' }));
  await waitFor(() => expect(kinds()).toEqual(expect.arrayContaining(['frame', 'freedraw', 'arrow'])));
});

test('what is drawn while the engine is away is saved when it is back', async () => {
  await killEngine();
  await draw('line', 500, 200);
  // Its pane is gone by the time the engine returns.
  await go('inbox');
  await app.page.getByTestId('toolbar-line').waitFor({ state: 'detached' });
  // Proves that the stroke was not in the file before the engine came back. Otherwise the last
  // check would say nothing about the saving afterwards.
  expect(kinds()).not.toContain('line');
  await reopen().click();
  await waitFor(() => expect(kinds()).toContain('line'));
});

test('a diagram that is pasted as text becomes shapes', async () => {
  await open(PATH);
  await app.page.getByTestId('toolbar-rectangle').waitFor();
  // The click puts the focus on the canvas, so that the paste goes there.
  await app.page.mouse.click(1000, 650);
  await app.page.evaluate(() => navigator.clipboard.writeText('flowchart TD\n  Order --> Delivery'));
  await app.page.keyboard.press('Control+v');
  await waitFor(() => expect(stored().elements.map(({ text }) => text)).toContain('Delivery'));
});

test('the keys of the window work on a canvas too', async () => {
  const { keyboard, mouse } = app.page;
  // Some of these keys could mean something to the whiteboard itself. For each the window's own
  // dialog has to open, and no question about clearing the canvas may appear. Escape leaves the
  // dialog without moving the file to the trash, as the later tests still need it.
  for (const [key, dialog] of [
    ['Control+p', 'Command palette'],
    ['Control+k', 'Command palette'],
    ['Control+Backspace', 'Move “Stand layout” to the trash?'],
  ] as const) {
    await mouse.click(1200, 720);
    await keyboard.press(key);
    const opened = app.page.getByRole('dialog', { name: dialog });
    await opened.waitFor();
    expect(await app.page.getByText('Clear canvas').count()).toBe(0);
    await opened.press('Escape');
    await opened.waitFor({ state: 'detached' });
  }
});

test('a link on a canvas opens the page that it names', async () => {
  const signpost = {
    ...stand,
    elements: [element('sign', 'rectangle', 'a0', { link: '[[Lamp|our lamp]]' })],
    files: {},
  };
  writeFileSync(join(app.workspace, 'Data/Signpost.excalidraw'), JSON.stringify(signpost));
  await go('inbox');
  // Without this wait the toolbar of the earlier canvas could be taken for that of the signpost.
  await app.page.locator('cvl-canvas-view').waitFor({ state: 'detached' });
  await app.page.getByRole('treeitem', { name: 'Signpost' }).click();
  await app.page.getByTestId('toolbar-rectangle').waitFor();
  await app.page.mouse.click(1200, 720);
  // With the element selected, Control+k leads to its link field, whereas the test before got the
  // command palette from the same key.
  await app.page.keyboard.press('Control+a');
  await app.page.keyboard.press('Control+k');
  await app.page.locator('.excalidraw-hyperlinkContainer-input').press('Enter');
  await app.page.getByRole('link', { name: '[[Lamp|our lamp]]' }).click();
  await app.page.getByText('Oak, linen, 4 watts.').waitFor();
});

test('a page shows the canvas that it embeds', async () => {
  writeFileSync(join(app.workspace, 'Data/Roadmap.md'), '# Roadmap\n\n![[Stand layout.excalidraw]]\n');
  await open('Roadmap.md');
  await app.page.locator('cvl-canvas-embed .excalidraw canvas').first().waitFor();
  // Goes back to the canvas itself, after it was embedded, to see that it still opens there.
  await open(PATH);
  await app.page.getByTestId('toolbar-rectangle').waitFor();
});

test('a file that is no canvas can be opened as text', async () => {
  writeFileSync(join(app.workspace, 'Data/Launch/Note.excalidraw'), 'Call the printer.');
  await app.page.getByText('Note', { exact: true }).waitFor();
  await open('Launch/Note.excalidraw');
  await app.page.getByText('Could not open this canvas: This file is not a valid canvas.').waitFor();
  await app.page.getByRole('button', { name: 'Open as text' }).click();
  await app.page.locator('cvl-canvas-view').waitFor({ state: 'detached' });
  await open(PATH);
  await app.page.getByTestId('toolbar-rectangle').waitFor();
});

test('the last stroke is saved as the window closes, also after a save has failed', async () => {
  const [text, before] = [readFileSync(file(), 'utf8'), kinds()];
  // This is no JSON, so the save of the rectangle has to fail. Writing the good text back later
  // lets the next save through.
  writeFileSync(file(), '<<<<<<<');
  await draw('rectangle', 900, 300);
  await app.page.getByText('Could not save “Stand layout”. This file is not a valid canvas.').waitFor();
  await app.page.keyboard.press('Control+s');
  await app.page.getByText('“Stand layout” is not saved yet.').waitFor();
  writeFileSync(file(), text);
  await draw('diamond', 800, 600);
  await closeWindow();
  // The rectangle comes from the failed save and the diamond from right before the closing. Both
  // have to be there, in the order in which they were drawn.
  expect(kinds()).toEqual([...before, 'rectangle', 'diamond']);

  await startAgain();
  // Nothing may be left on the device for a drawing that reached its file, and a start with
  // nothing to catch up on does not load the whiteboard.
  await waitFor(async () => expect(await keptOnDevice()).toEqual([]));
  expect(await hasWhiteboard()).toBe(false);
});

test('what is drawn in a window that closes while the engine is away is saved at the next start', async () => {
  await open(PATH);
  await app.page.getByTestId('toolbar-rectangle').waitFor();
  const before = kinds();
  await killEngine();
  await draw('ellipse', 900, 500);
  await closeWindow();
  expect(kinds()).toEqual(before);
  // Changes the file while the application is closed, so the next start has to merge and cannot
  // simply overwrite. The index Zz sorts before a0, as capitals come before small letters, which
  // is why the diamond is expected in front.
  write({ ...stored(), elements: [element('sign', 'diamond', 'Zz'), ...stored().elements] });

  await startAgain();
  await waitFor(() => expect(kinds()).toEqual(['diamond', ...before, 'ellipse']));
  await waitFor(async () => expect(await keptOnDevice()).toEqual([]));
  expect(stored()).toMatchObject({ drawnBy: stand.drawnBy, files: { small: stand.files.small } });
});

// Has to stay last, since it judges the requests of all the starts before it. An address becomes a
// text such as "http:localhost"; other protocols, data for instance, do not leave the machine and
// are passed over.
test('nothing came from outside', () => {
  const hosts = new Set(requested.map((url) => new URL(url)).map(({ protocol, hostname }) => protocol + hostname));
  expect([...hosts].filter((host) => /^https?:/.test(host) && !host.endsWith('localhost'))).toEqual([]);
});
