import { emptyCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { MAX_IMAGE_BYTES } from '@corvelane/scene';
import { expect, test } from 'vitest';
import { canvasSceneData, parseCanvasDocument } from './canvas-document.ts';
import { acceptCanvasImage } from './canvas-images.ts';
import { canvasLinkTarget } from './canvas-link.ts';

test.each(['', 'no JSON', '{"type":"excalidraw","version":2}', '{"type":"other","version":2,"elements":[]}'])(
  'no canvas: %s',
  (text) => expect(parseCanvasDocument(text)).toEqual({ ok: false, code: 'canvas_unreadable' }),
);

const image = (bytes: number, mimeType = 'image/png', carried = mimeType) => ({
  id: 'f',
  mimeType,
  created: 1,
  lastRetrieved: 2,
  dataURL: `data:${carried};base64,${Buffer.alloc(bytes).toString('base64')}`,
});

test.each([
  ['malformed_data_url', { ...image(1, 'text/html'), dataURL: 'data:text/html,x' }, {}],
  ['malformed_data_url', { ...image(1), dataURL: 'data:image/png;base64,%' }, {}],
  ['unsupported_mime', image(1, 'text/html'), {}],
  ['mime_mismatch', image(1, 'image/png', 'image/gif'), {}],
  ['too_large', image(MAX_IMAGE_BYTES + 1), {}],
  ['fileId_collision', image(1), { f: image(2) }],
])('refused as %s', (reason, file, existing) => {
  expect(() => acceptCanvasImage(file, existing)).toThrow(expect.objectContaining({ reason, fileId: 'f' }));
});

test('an image of the largest size is taken, and again when it comes by a second time', () => {
  const { lastRetrieved: _, ...taken } = image(MAX_IMAGE_BYTES);
  expect(acceptCanvasImage(image(MAX_IMAGE_BYTES), { f: image(MAX_IMAGE_BYTES) })).toEqual(taken);
});

test('a picture of a canvas leaves out what is deleted or refused', () => {
  const shape = { id: 'a', type: 'line', version: 1, versionNonce: 1, isDeleted: false };
  const elements = [shape, { ...shape, id: 'b', isDeleted: true }];
  const files = { a: { ...image(1), id: 'other' }, b: image(1, 'text/html') };
  const result = parseCanvasDocument(JSON.stringify({ ...emptyCanvas(), elements, files }));
  const data = result.ok && canvasSceneData(result);
  expect(data).toMatchObject({ elements: [{ id: 'a' }], files: { a: { id: 'a' } } });
  expect(data && Object.keys(data.files)).toEqual(['a']);
});

test.each([
  [' [[ Press kit | the kit ]] ', 'Press kit'],
  ['[[Press kit]]', 'Press kit'],
  ['Press kit', 'Press kit'],
  ['HTTPS://example.com', null],
  ['mailto:ada@example.com', null],
])('the link %o names %o', (link, target) => expect(canvasLinkTarget(link)).toBe(target));
