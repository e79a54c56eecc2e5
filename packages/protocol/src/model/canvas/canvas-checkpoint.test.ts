/*
 * Checks the bookkeeping that a canvas write must carry, whether a recorded change can still be
 * undone, and how checkpoint texts are read. The cases share one element, "r", and two builders:
 * `canvas` makes the scene as it is now, `body` the recorded change to compare with it.
 */
import { expect, test } from 'vitest';
import {
  beginsCanvasCheckpointBody,
  canvasCheckpointSchema,
  canvasDeltaEntries,
  type CanvasCheckpointBody,
  canvasOrEmpty,
  findCanvasUndoDrift,
  findCanvasVersionBreach,
  readCanvasCheckpointBody,
} from './canvas-checkpoint.ts';
import { type CanvasDocument, emptyCanvas } from './canvas.ts';

const element = { id: 'r', type: 'rectangle', version: 3, versionNonce: 7, index: 'a0', isDeleted: false };
/**
 * Each argument holds only the fields that differ from the base element, so `canvas({})` is a
 * scene with "r" unchanged and `canvas()` one without elements.
 */
const canvas = (...elements: object[]): CanvasDocument => ({
  ...emptyCanvas(),
  elements: elements.map((fields) => ({ ...element, points: [[0, 0]], x: 1, ...fields })),
});

// A change of `updated` alone is no change of content. Real changes need both a new nonce and a
// higher version, and the nonce is checked first. `extra` exists only after the write, yet counts
// as a change; a new element has no earlier state to compare.
test.each([
  [{ updated: 5 }, undefined],
  [{ x: 2, version: 4, versionNonce: 8 }, undefined],
  [{ x: 2, version: 4 }, 'nonce'],
  [{ x: 2, versionNonce: 8 }, 'version'],
  [{ extra: 2, versionNonce: 8 }, 'version'],
  [{ id: 'new', version: 1 }, undefined],
])('a write of %j', (change, reason) => {
  expect(findCanvasVersionBreach(canvas({}), canvas(change))).toEqual(reason && { id: 'r', reason });
});

const body = (delta: Partial<CanvasCheckpointBody['delta']>, removedElements = {}): CanvasCheckpointBody => ({
  v: 2,
  kind: 'canvas.elementsDelta',
  delta: { added: {}, removed: {}, updated: {}, ...delta },
  removedElements,
});
const arrow = { id: 'a', type: 'arrow' };
const label = { id: 't', type: 'text' };

// `inserted` is what the change left and the third column is what the element holds now. In
// "nothing", `x` is still 1; in "a moved element" it is 9, so the undo would overwrite a later
// edit.
test.each([
  ['nothing', { deleted: { x: 0 }, inserted: { x: 1, version: 3 } }, {}, undefined],
  ['a moved element', { deleted: { x: 0 }, inserted: { x: 1 } }, { x: 9 }, ['x']],
  ['equal points', { deleted: {}, inserted: { points: [[0, 0]] } }, {}, undefined],
  // Only the bindings that came and went are recorded for an element that was there before.
  [
    'other bindings',
    { deleted: { boundElements: [] }, inserted: { boundElements: [arrow] } },
    { boundElements: [label, arrow] },
    undefined,
  ],
  [
    'a lost binding',
    { deleted: { boundElements: [] }, inserted: { boundElements: [arrow] } },
    { boundElements: [label] },
    ['boundElements'],
  ],
  [
    'a binding that is back',
    { deleted: { boundElements: [arrow] }, inserted: { boundElements: [] } },
    { boundElements: [arrow] },
    ['boundElements'],
  ],
])('an undo meets %s', (_, delta, now, keys) => {
  const drift = findCanvasUndoDrift(canvas(now), body({ updated: { r: delta } }));
  expect(drift).toEqual(keys && { id: 'r', reason: 'fields', keys });
});

test('an element that left the file can only come back when it was kept whole', () => {
  const gone = { r: { deleted: { isDeleted: false }, inserted: { isDeleted: true } } };
  expect(findCanvasUndoDrift(canvas(), body({ removed: gone }))).toEqual({ id: 'r', reason: 'gone' });
  expect(findCanvasUndoDrift(canvas(), body({ removed: gone }, { r: element }))).toBeUndefined();
  // A whole copy helps only an element that the change removed; under `updated` the same id still
  // counts as gone.
  expect(findCanvasUndoDrift(canvas(), body({ updated: gone }, { r: element }))).toEqual({ id: 'r', reason: 'gone' });
});

test('only a body of the present form is read', () => {
  const empty = { deleted: {}, inserted: {} };
  const valid = body({ updated: { u: empty }, added: { a: empty }, removed: { r: empty } });
  const stored = JSON.stringify(canvasCheckpointSchema.parse(valid));
  expect(readCanvasCheckpointBody(stored)).toEqual(valid);
  // The first 100 characters are enough because `v` and `kind` come first in the stored text.
  expect([stored.slice(0, 100), '{"v":2}'].map(beginsCanvasCheckpointBody)).toEqual([true, false]);
  // The empty text and the page fail the test for a leading brace, "{" fails to parse, and the
  // last two fail the schema.
  for (const text of ['', '{', '# Page', JSON.stringify({ ...valid, v: 1 }), JSON.stringify({ ...valid, more: 1 })]) {
    expect(readCanvasCheckpointBody(text)).toBeUndefined();
  }
  expect(canvasDeltaEntries(valid)).toEqual([
    { id: 'a', kind: 'added' },
    { id: 'r', kind: 'removed' },
    { id: 'u', kind: 'updated' },
  ]);
  expect([canvasOrEmpty(''), canvasOrEmpty('{')]).toEqual([emptyCanvas(), emptyCanvas()]);
});
