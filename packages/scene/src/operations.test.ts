import { type CanvasDocument, type CanvasFileElement, emptyCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { type CanvasOp, canvasOpSchema } from '@corvelane/protocol/model/canvas/canvas-ops';
import { expect, test } from 'vitest';
import { MAX_IMAGE_BYTES } from './images.ts';
import { isSyncableElement } from './merge.ts';
import { applyCanvasOps } from './operations.ts';

const apply = (document: CanvasDocument, ...ops: object[]): CanvasDocument =>
  applyCanvasOps(document, ops.map((op) => canvasOpSchema.parse(op)) as CanvasOp[]);
const add = (id: string, type: string, fields: object = {}): object => ({
  op: 'add',
  element: { id, type, ...fields },
});
const update = (id: string, set: object, unset: string[] = []): object => ({ op: 'update', id, props: { set, unset } });
const find = ({ elements }: CanvasDocument, id: string): CanvasFileElement =>
  elements.find((element) => element.id === id)!;

const text = { text: 'Hello there', fontSize: 20, fontFamily: 5 };
const box = apply(emptyCanvas(), add('box', 'rectangle', { width: 100, height: 50, version: 3 }));

test('added elements are whole, come last and keep their version', () => {
  const kinds = ['rectangle', 'diamond', 'ellipse', 'embeddable', 'iframe', 'frame', 'magicframe', 'line', 'arrow'];
  const document = apply(
    box,
    ...kinds.map((kind) => add(kind, kind)),
    add('pen', 'freedraw', { simulatePressure: true }),
  );
  expect(document.elements.map(({ id, version }) => [id, version])).toEqual([
    ['box', 3],
    ...[...kinds, 'pen'].map((id) => [id, 1]),
  ]);
  const indices = document.elements.map(({ index }) => index!);
  expect(indices).toEqual(indices.toSorted());
  expect(new Set(indices).size).toBe(indices.length);
  expect(box.elements).toHaveLength(1);
});

test('a text gets the size that its author cannot know', () => {
  const added = apply(box, add('t', 'text', text), add('sized', 'text', { ...text, width: 7, height: 8 }));
  const first = find(added, 't');
  expect(first).toMatchObject({ height: 25, originalText: text.text });
  expect(first.width).toBeGreaterThan(80);
  expect(first.width).toBeLessThan(130);
  expect(isSyncableElement(first)).toBe(true);
  expect(find(added, 'sized')).toMatchObject({ width: 7, height: 8 });

  const longer = find(apply(added, update('t', { text: 'Hello there,\nwhoever you are' })), 't');
  expect(longer).toMatchObject({ height: 50, originalText: 'Hello there,\nwhoever you are' });
  expect(longer.width).toBeGreaterThan(first.width as number);

  const turned = find(apply(box, update('box', { type: 'text', ...text })), 'box');
  expect(turned).toMatchObject({ type: 'text', height: 25, version: 4, textAlign: 'left' });
});

test('a label is laid out in its container, which grows when it must', () => {
  const container = { x: 100, y: 100, width: 120, height: 40, boundElements: [{ id: 'l', type: 'text' }] };
  const label = { ...text, containerId: 'c', textAlign: 'center', verticalAlign: 'middle' };
  const short = apply(emptyCanvas(), add('c', 'rectangle', container), add('l', 'text', { ...label, text: 'Hi' }));
  const { x, y, width, height } = find(short, 'l') as unknown as Record<string, number>;
  expect([x! + width! / 2, y! + height! / 2]).toEqual([160, 120]);
  expect(find(short, 'c')).toMatchObject({ height: 40, version: 1 });

  const long = apply(short, update('l', { text: 'a label of very many words that takes several lines' }));
  expect(find(long, 'l').text).toContain('\n');
  expect(find(long, 'c').height).toBeGreaterThan(40);
  expect(find(long, 'c').version).toBeGreaterThan(find(short, 'c').version);
});

test('an update counts its versions itself', () => {
  const before = find(box, 'box');
  const after = find(apply(box, update('box', { x: 9, version: 100, id: 'other', roundness: null }, ['id'])), 'box');
  expect(after).toEqual({ ...before, x: 9, roundness: null, version: 4, versionNonce: expect.any(Number) });
  expect(after.versionNonce).not.toBe(before.versionNonce);
  expect(apply(box, { op: 'update', id: 'box', props: {} }, update('box', { id: 'other' }))).toEqual(box);
});

test('a deletion is soft and can be repeated', () => {
  const gone = apply(box, { op: 'delete', id: 'box' }, { op: 'delete', id: 'box' });
  expect(find(gone, 'box')).toMatchObject({ isDeleted: true, version: 5 });
  expect(() => apply(gone, add('box', 'ellipse'))).toThrow('"box" already exists on this canvas — cannot add');
});

const unbound = add('c', 'rectangle', { boundElements: [{ id: 'other', type: 'text' }] });
test.each<[string, object[]]>([
  ['No element "x" on this canvas.', [update('x', { x: 1 })]],
  ['No element "x" on this canvas.', [update('box', { x: 1 }), { op: 'delete', id: 'x' }]],
  ['Element id "box" already exists on this canvas — cannot add a duplicate.', [add('box', 'line')]],
  [
    'Element "i" references fileId "constructor", which',
    [add('i', 'image', { fileId: 'constructor', status: 'saved' })],
  ],
  ['Element "box" references fileId "f", which is not in', [update('box', { fileId: 'f' })]],
  ['Element "s" (selection) is not something Excalidraw', [add('s', 'selection')]],
  ['needs: fontFamily: ', [update('box', { type: 'text', text: 'a', fontSize: 1 })]],
  ['roundness: a rectangle element cannot be stored', [update('box', {}, ['roundness'])]],
  ['x: a rectangle element cannot be stored', [update('box', { x: 1 }, ['x'])]],
  ['"t" is bound to containerId "c", which is not on', [add('t', 'text', { ...text, containerId: 'c' })]],
  ['"c".boundElements does not list it back', [unbound, add('t', 'text', { ...text, containerId: 'c' })]],
])('refused: %s', (message, ops) => {
  expect(() => apply(box, ...ops)).toThrow(message);
});

test('an update is refused when its shape is another one', () => {
  expect(canvasOpSchema.safeParse({ op: 'update', id: 'box', props: { x: 1 } }).success).toBe(false);
});

const image = (payload: string, mimeType = 'image/png', declared = mimeType): object => ({
  id: 'ignored',
  mimeType,
  dataURL: `data:${declared};base64,${payload}`,
  created: 1,
});
const addImage = (id: string, fileId: string, file: object): object => ({
  op: 'addImage',
  fileId,
  file,
  element: { id, type: 'image', status: 'saved' },
});

test('the same image is stored once', () => {
  const document = apply(box, addImage('1', 'a', image('AAAA')), addImage('2', 'b', image('AAAA')));
  expect(document.files).toEqual({ a: { ...image('AAAA'), id: 'a' } });
  expect([find(document, '1').fileId, find(document, '2').fileId]).toEqual(['a', 'a']);
  expect(() => apply(document, addImage('3', 'a', image('BBBB')))).toThrow(
    'fileId "a" already names a different image',
  );
});

const largest = 'A'.repeat(((MAX_IMAGE_BYTES - 1) / 3) * 4);
test.each([
  ['"text/html" is not an image type this canvas accepts (image/svg+xml, image/png', image('AAAA', 'text/html')],
  ['dataURL declares media type "image/gif", which does not match', image('AAAA', 'image/png', 'image/gif')],
  ['payload is not valid base64.', image('')],
  ['payload is not valid base64.', image('AAAAA')],
  ['is not a base64 image data URL', image('A===')],
  ['This image is 4194305 bytes, over the 4194304-byte limit', image(`${largest}AAA=`)],
])('refused image: %s', (message, file) => {
  expect(() => apply(box, addImage('i', 'f', file))).toThrow(message);
});

test('an image of exactly the largest size is taken', () => {
  expect(find(apply(box, addImage('i', 'f', image(`${largest}AA==`))), 'i').fileId).toBe('f');
});
