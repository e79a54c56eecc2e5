import { readFileSync, writeFileSync } from 'node:fs';
import type { CanvasDocument, CanvasFileElement } from '@corvelane/protocol';
import { emptyCanvas, parseCanvas, serializeCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { type CloudWorkspace, startCloud, type StandInCloud } from '../../../../../e2e/stand-ins/cloud/cloud.ts';
import { type Device, openDevice } from '../test/device.ts';

const PATIENCE = { timeout: 20_000 };
const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
let cloud: StandInCloud;
let workspace: CloudWorkspace;
let mine: Device;
let theirs: Device;
beforeAll(async () => void (cloud = await startCloud()));
afterAll(() => cloud.close());
beforeEach(async () => {
  workspace = await cloud.workspace();
  mine = await openDevice(cloud, workspace);
  theirs = await openDevice(cloud, workspace, { person: cloud.jonas });
});
afterEach(() => Promise.all([mine.end(), theirs.end()]));

/**
 * `updated` differs from call to call, but the comparison of two forms of one version skips that
 * field, so drawing the same shape again is no change.
 */
const shape = (id: string, at: number, fields: Partial<CanvasFileElement> = {}): CanvasFileElement => ({
  id,
  type: 'rectangle',
  version: 1,
  versionNonce: 1,
  index: `a${at}`,
  isDeleted: false,
  x: 0,
  y: 0,
  width: 50,
  height: 50,
  updated: Date.now(),
  ...fields,
});
const canvas = (elements: CanvasFileElement[], files: CanvasDocument['files'] = {}): string =>
  serializeCanvas({ ...emptyCanvas(), elements, files });
const file = (device: Device, path = 'Map.excalidraw'): string => device.engine.files.abs(path);
/**
 * Deleted elements stay in this list, and the version shows which side's form was kept.
 */
const drawn = (device: Device) =>
  parseCanvas(readFileSync(file(device), 'utf8')).elements.map(({ id, x, version }) => [id, x, version]);
/**
 * Goes through the engine under the device's actor. Tests that call `writeFileSync` instead play a
 * program that changes the file behind the engine's back.
 */
const draw = (device: Device, elements: CanvasFileElement[], files?: CanvasDocument['files']) =>
  device.engine.fileWrite('Map.excalidraw', canvas(elements, files), device.actor);
/**
 * Mine goes twice because its first turn comes before theirs has sent anything; the last turn
 * brings theirs what mine sent in its second.
 */
const rounds = async (): Promise<void> => {
  for (const device of [mine, theirs, mine, theirs]) await device.round();
};

test('two people who draw on one canvas end with the same', async () => {
  await draw(mine, [shape('a', 0), shape('b', 1)]);
  await rounds();
  expect(drawn(theirs)).toEqual([
    ['a', 0, 1],
    ['b', 0, 1],
  ]);
  // Both sides move `a` to version 2, so the lower nonce decides: 3 beats 7, and x becomes 9. The
  // deletion of `b` wins with version 2 over 1, while `c` and `d` are each known to one side only
  // and are both kept.
  await draw(mine, [shape('a', 0, { x: 5, version: 2, versionNonce: 7 }), shape('b', 1), shape('c', 2)]);
  await draw(theirs, [
    shape('a', 0, { x: 9, version: 2, versionNonce: 3 }),
    shape('b', 1, { isDeleted: true, version: 2 }),
    shape('d', 3),
  ]);
  await rounds();
  expect(drawn(mine)).toEqual([
    ['a', 9, 2],
    ['b', 0, 2],
    ['c', 0, 1],
    ['d', 0, 1],
  ]);
  expect(readFileSync(file(mine), 'utf8')).toBe(readFileSync(file(theirs), 'utf8'));
  expect([mine, theirs].flatMap(({ registry }) => registry.waitingTexts())).toEqual([]);
});

test('what a program changed that knows nothing of versions arrives too', async () => {
  await draw(mine, [shape('a', 0), shape('t', 1, { type: 'text', text: 'Stand' })]);
  await rounds();
  // Still version 1 with nonce 1, so neither form of `a` wins. The merge then keeps x 70 and
  // raises the version to 2, which a later round has to send. `t` differs in nothing that counts
  // and stays at 1.
  writeFileSync(file(mine), canvas([shape('a', 0, { x: 70 }), shape('t', 1, { type: 'text', text: 'Stand' })]));
  await rounds();
  await rounds();
  expect(drawn(theirs)).toEqual([
    ['a', 70, 2],
    ['t', 0, 1],
  ]);
  expect(drawn(mine)).toEqual(drawn(theirs));
  expect([mine, theirs].flatMap(({ registry }) => registry.waitingTexts())).toEqual([]);
});

test('images go up once and arrive with the canvas', async () => {
  const image = { id: 'img', mimeType: 'image/png', dataURL: `data:image/png;base64,${PIXEL}`, created: 5 };
  await draw(mine, [shape('i', 0, { type: 'image', fileId: 'img', status: 'saved' })], { img: image });
  await rounds();
  expect(parseCanvas(readFileSync(file(theirs), 'utf8')).files).toEqual({ img: image });
  const sent = cloud.asked('POST /api/resources/*/canvas/files').length;
  // The new shape makes the canvas go up again, but the cloud's scene already lists `img`, so the
  // image is left out.
  await draw(mine, [shape('i', 0, { type: 'image', fileId: 'img', status: 'saved' }), shape('a', 1)], { img: image });
  await rounds();
  expect(cloud.asked('POST /api/resources/*/canvas/files')).toHaveLength(sent);
});

test('a canvas that was here before the cloud’s is set aside, and one that cannot be read stays as it is', async () => {
  // Written before this device's first round, so the file is there before it hears of the cloud's
  // canvas.
  writeFileSync(file(theirs), canvas([shape('own', 0)]));
  await draw(mine, [shape('a', 0)]);
  await mine.round();
  await theirs.round();
  expect(drawn(theirs)).toEqual([['a', 0, 1]]);
  const [entry] = await theirs.engine.recovery.list();
  expect(entry?.origin).toMatchObject({ reason: 'already_in_workspace', path: 'Map.excalidraw' });

  writeFileSync(file(theirs), 'half a canv');
  await draw(mine, [shape('a', 0), shape('b', 1)]);
  await rounds();
  expect(readFileSync(file(theirs), 'utf8')).toBe('half a canv');
  expect(theirs.registry.unsynced()).toMatchObject([{ path: 'Map.excalidraw', reason: 'unreadable' }]);
  // Leaving `b` out does not delete it: only `isDeleted` does that, so the merge brings it back
  // from the cloud.
  writeFileSync(file(theirs), canvas([shape('a', 0), shape('c', 2)]));
  await rounds();
  expect(drawn(theirs).map(([id]) => id)).toEqual(['a', 'b', 'c']);
  expect(drawn(mine)).toEqual(drawn(theirs));
});

test('what somebody may only read stays the cloud’s, and their drawing is kept for them', async () => {
  await draw(mine, [shape('a', 0)]);
  await rounds();
  // The save is now refused with `permission_denied`, which puts the cloud's scene in the file and
  // `b` into recovery.
  workspace.state.members.set(cloud.jonas.id, 'viewer');
  await draw(theirs, [shape('a', 0), shape('b', 1)]);
  await rounds();
  expect(drawn(theirs)).toEqual([['a', 0, 1]]);
  expect((await theirs.engine.recovery.list()).map(({ origin }) => origin.reason)).toEqual(['read_only']);
});

test('people on one canvas hear each other until one leaves', async () => {
  await draw(mine, [shape('a', 0)]);
  await rounds();
  const heard: string[] = [];
  const room = mine.replica.openCanvasRoom('Map.excalidraw', (text) => heard.push(`mine ${text}`))!;
  const other = theirs.replica.openCanvasRoom('Map.excalidraw', (text) => heard.push(`theirs ${text}`))!;
  await expect.poll(() => [room.clients().length, other.clients().length], PATIENCE).toEqual([2, 2]);
  expect(other.clients()).toContain(room.clientId());
  room.send('hello');
  // The sender does not hear its own message.
  await expect.poll(() => heard, PATIENCE).toEqual(['theirs hello']);
  await theirs.replica.pause();
  expect([other.closed(), other.connected()]).toEqual([true, false]);
  await expect.poll(() => room.clients().length, PATIENCE).toBe(1);
  expect(theirs.replica.openCanvasRoom('Map.excalidraw', () => undefined)).toBeNull();
});
