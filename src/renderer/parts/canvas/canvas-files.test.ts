import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { type CanvasDocument, emptyCanvas, serializeCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openWindow } from '../../app/engine/test/window.ts';
import type { CanvasFile, CanvasPane } from './canvas-file.ts';
import { type CanvasFiles, canvasFiles } from './canvas-files.ts';

const box = { type: 'rectangle', width: 9, height: 9, isDeleted: false };
const element = (id: string, version = 1) => ({ ...box, id, index: `a${id}`, version, versionNonce: version });
const canvas = (...elements: object[]): string => serializeCanvas({ ...emptyCanvas(), elements } as CanvasDocument);
const idsIn = (document: CanvasDocument): string => document.elements.map(({ id }) => id).join('');

let window: Awaited<ReturnType<typeof openWindow>>;
let files: CanvasFiles;
const show = vi.fn();
const pane: CanvasPane = { report: () => undefined, show };
let file: CanvasFile;
let kept: Record<string, string>;

function filesOfWindow(): CanvasFiles {
  const toast = { error: (message: string) => void window.toasts.push({ kind: 'error', message }) };
  const device = { unsavedDrawings: () => kept, keepUnsavedDrawings: (now: typeof kept) => void (kept = now) };
  return canvasFiles(window.engine, toast, device, window.page);
}

beforeEach(async () => {
  window = await openWindow();
  await writeOutside('Stand.excalidraw', canvas(element('1')));
  await window.engine.connect();
  kept = {};
  files = filesOfWindow();
  show.mockClear();
  file = files.open('Stand.excalidraw');
  file.panes.add(pane);
  await vi.waitFor(() => expect(file.loaded()).toBe(true), 20_000);
});
afterEach(() => window.close());

/** As another program does, which the engine sees a moment later. */
async function writeOutside(path: string, text: string): Promise<void> {
  writeFileSync(window.file(path), text);
  await window.workspace().ingestExternalChange(path);
}
const onDisk = (path = 'Stand.excalidraw'): string => readFileSync(window.file(path), 'utf8');
const stored = (path?: string): string => idsIn(JSON.parse(onDisk(path)) as CanvasDocument);
const keptIds = (): object =>
  Object.fromEntries(Object.entries(kept).map(([path, text]) => [path, idsIn(JSON.parse(text) as CanvasDocument)]));
const draw = (id: string, version?: number): void =>
  file.change({ ...file.document, elements: [...file.document.elements, element(id, version)] }, pane);
const written = (ids: string, path?: string) => vi.waitFor(() => expect(stored(path)).toBe(ids), 20_000);

test('strokes are written together, a moment after the last one', async () => {
  let writes = 0;
  window.engine.onEngineEvent(({ type }) => {
    if (type === 'page.changed') writes++;
  });
  draw('2');
  draw('3');
  expect(stored()).toBe('1');
  await written('123');
  await vi.waitFor(() => expect(file.unsaved).toBe(false), 20_000);
  expect(writes).toBe(1);
});

test('a change of another program shows at once, and is not written back', async () => {
  const changed = canvas(element('1'), element('2'));
  await writeOutside('Stand.excalidraw', changed);
  await vi.waitFor(() => expect(show).toHaveBeenCalledWith(file.document, expect.anything()), 20_000);
  expect([idsIn(file.document), file.unsaved, onDisk()]).toEqual(['12', false, changed]);
});

test('a canvas that changed meanwhile is merged, on screen and in the file', async () => {
  draw('2');
  writeFileSync(window.file('Stand.excalidraw'), canvas(element('1', 5), element('3')));
  await file.save();
  await written('123');
  expect(JSON.parse(onDisk()).elements[0].version).toBe(5);
  expect(show).toHaveBeenCalledWith(file.document, expect.anything());
  expect(window.toasts).toEqual([]);
});

test('a second pane shows the same canvas, and hears of every stroke', () => {
  const showInOther = vi.fn();
  expect(files.open('Stand.excalidraw')).toBe(file);
  file.panes.add({ ...pane, show: showInOther });
  draw('2');
  expect(showInOther).toHaveBeenCalledWith(file.document, expect.anything());
  expect(show).not.toHaveBeenCalled();
});

test('what was drawn without an engine is written when it returns, also after the pane has closed', async () => {
  await window.loseEngine();
  draw('2');
  await files.close(file);
  expect([stored(), keptIds()]).toEqual(['1', { 'Stand.excalidraw': '2' }]);
  await window.bringEngineBack();
  await written('12');
  await vi.waitFor(() => expect(kept).toEqual({}), 20_000);
  expect(window.toasts).toEqual([]);
});

test('a renamed canvas is saved under its new name', async () => {
  draw('2');
  await window.engine.renameFile('Stand.excalidraw', 'Fair.excalidraw');
  expect(files.open('Fair.excalidraw')).toBe(file);
  await written('12', 'Fair.excalidraw');
});

test('a canvas that cannot be saved says so once', async () => {
  rmSync(window.file('Stand.excalidraw'));
  draw('2');
  await file.save();
  await file.save();
  expect(window.toasts).toEqual([{ kind: 'error', message: 'Could not save “Stand”. “Stand” no longer exists.' }]);
  expect(keptIds()).toEqual({ 'Stand.excalidraw': '2' });
  // The device may have no room for it either, which the shell asks about.
  const leaving = new Event('beforeunload', { cancelable: true });
  window.page.dispatchEvent(leaving);
  expect(leaving.defaultPrevented).toBe(true);
});

test('a file that is no canvas says so, until it is one', async () => {
  writeFileSync(window.file('Note.excalidraw'), 'Call the printer.');
  const note = files.open('Note.excalidraw');
  await vi.waitFor(() => expect(note.problem()).toBe('This file is not a valid canvas.'), 20_000);
  await writeOutside('Note.excalidraw', canvas());
  await vi.waitFor(() => expect(note.loaded()).toBe(true), 20_000);
  expect(note.problem()).toBeNull();
});

test('the last stroke leaves with the window', async () => {
  // The timer that would write it later ends with the window.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  draw('2');
  vi.useRealTimers();
  window.page.dispatchEvent(new Event('pagehide'));
  await written('12');
});

test('a last stroke that the engine refuses stays on the device', () => {
  draw('2');
  writeFileSync(window.file('Stand.excalidraw'), canvas(element('1'), element('3')));
  window.page.dispatchEvent(new Event('pagehide'));
  expect(keptIds()).toEqual({ 'Stand.excalidraw': '2' });
});

test.each([
  ['is merged into the file', canvas(element('1'), element('3')), '123'],
  ['becomes the file where none is left', null, '2'],
])('what an earlier window left %s', async (_, text, ids) => {
  if (text) await writeOutside('Fair.excalidraw', text);
  kept = { 'Fair.excalidraw': canvas(element('2')) };
  const fair = filesOfWindow().open('Fair.excalidraw');
  await written(ids, 'Fair.excalidraw');
  await vi.waitFor(() => expect([kept, fair.loaded(), fair.problem()]).toEqual([{}, true, null]), 20_000);
  expect(window.toasts).toEqual([]);
});

test('what an earlier window left and the file has already is not written again', async () => {
  const text = JSON.stringify(JSON.parse(canvas(element('1'), element('2', 3))));
  await writeOutside('Fair.excalidraw', text);
  kept = { 'Fair.excalidraw': canvas(element('2', 2)) };
  filesOfWindow();
  await vi.waitFor(() => expect(kept).toEqual({}), 20_000);
  expect(onDisk('Fair.excalidraw')).toBe(text);
});

test('elements that had to be put in order do not come back after another program deleted them', async () => {
  const unordered = (id: string) => ({ ...element(id), index: null });
  await writeOutside('Stand.excalidraw', canvas(unordered('2'), unordered('3')));
  await vi.waitFor(() => expect(idsIn(file.document)).toBe('23'), 20_000);
  await writeOutside('Stand.excalidraw', canvas(unordered('3')));
  await vi.waitFor(() => expect(idsIn(file.document)).toBe('3'), 20_000);
});
