/*
 * Pins down how a canvas file is read, written and searched. Most cases build JSON text with the
 * two small helpers, pass it through the parser, and compare what the serializer, the ordering or
 * the text search makes of it. Several compare whole strings instead of objects, because key order
 * is part of the written form and an object comparison would not notice it.
 */
import { expect, test } from 'vitest';
import { canvasText, emptyCanvas, parseCanvas, sceneOrder, serializeCanvas } from './canvas.ts';

const element = (id: string, fields: object = {}) => ({
  id,
  type: 'rectangle',
  version: 1,
  versionNonce: 1,
  ...fields,
});
const canvas = (fields: object): string => JSON.stringify({ type: 'excalidraw', version: 2, elements: [], ...fields });

test('an old or foreign scene is read with defaults and written in one form', () => {
  const document = parseCanvas('{"elements": [], "version": 1, "extra": 7, "type": "excalidraw"}');
  expect(document).toEqual({ ...emptyCanvas(), version: 1, extra: 7 });
  // The input put elements first and the unknown field before type; the written text has the
  // declared keys in fixed order and unknown ones last.
  expect(serializeCanvas(document)).toBe(
    `${JSON.stringify({ type: 'excalidraw', version: 1, source: 'corvelane', elements: [], appState: {}, files: {}, extra: 7 }, null, 2)}\n`,
  );
});

// Each text fails at a different point: the first is not JSON, the second is not an object, the
// third lacks elements, which has no default, and the last has an element without its version
// fields.
test.each(['', '[]', '{"type":"excalidraw","version":2}', canvas({ elements: [{ id: 'a', type: 'line' }] })])(
  'not a canvas: %s',
  (text) => expect(() => parseCanvas(text)).toThrow(),
);

test('elements are written in drawing order, files by their ids', () => {
  const file = { id: 'x', mimeType: 'image/png', dataURL: 'data:', created: 1, lastRetrieved: 5 };
  // Two elements share the index a1, so their ids decide and a comes before b, although the list
  // has them the other way round.
  const elements = [element('c', { index: 'a2' }), element('b', { index: 'a1' }), element('a', { index: 'a1' })];
  const written = JSON.parse(serializeCanvas(parseCanvas(canvas({ elements, files: { a: file, B: file } }))));
  expect(written.elements.map(({ id }: { id: string }) => id)).toEqual(['a', 'b', 'c']);
  // Ids are compared by code unit, not by locale, so capital B sorts before a.
  expect(Object.entries(written.files)).toEqual([
    ['B', file],
    ['a', file],
  ]);
  // An element without a place of its own leaves all in the order of the list.
  expect(sceneOrder([...elements, { id: 'd', index: null }] as never).map(({ id }) => id)).toEqual([
    'c',
    'b',
    'a',
    'd',
  ]);
});

test('an element keeps its fields and their order', () => {
  const text = canvas({ elements: [{ type: 'orb', glow: [1], version: 3, id: 'a', versionNonce: 2 }] });
  // Defaults for fields the writer left out are appended at the end, so the given fields stay
  // where they were.
  expect(JSON.stringify(parseCanvas(text).elements)).toBe(
    '[{"type":"orb","glow":[1],"version":3,"id":"a","versionNonce":2,"index":null,"isDeleted":false}]',
  );
});

test('search finds texts and frame names', () => {
  const elements = [
    element('1', { type: 'frame', name: 'Q3', index: 'a3' }),
    element('2', { type: 'magicframe', name: 'AI', index: 'a2' }),
    element('3', { type: 'text', text: 'Plan', index: 'a1' }),
    element('4', { type: 'text', text: 'gone', index: 'a0', isDeleted: true }),
    element('5', { type: 'frame', name: null, index: 'a4' }),
  ];
  // Taken in index order: a0 is deleted, a1 gives Plan, a2 is neither a text nor a frame, a3 gives
  // Q3, and the null name at a4 is filtered out.
  expect(canvasText(parseCanvas(canvas({ elements })))).toEqual(['Plan', 'Q3']);
});
