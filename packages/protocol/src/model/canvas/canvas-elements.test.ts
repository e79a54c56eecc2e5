/*
 * Checks the three validators of canvas elements and the list of fields needed to create one.
 * Input may lack whatever has a default, a stored element must be complete, and a patch is judged
 * only by the fields it sets or takes off.
 */
import { expect, test } from 'vitest';
import {
  requiredFieldsFor,
  validateCanvasElement,
  validateCanvasElementInput,
  validateCanvasPatch,
} from './canvas-elements.ts';

// "constructor" is a property that every object inherits, so this row shows that only real kinds
// are looked up.
test.each([
  ['rectangle', ['id', 'type']],
  ['text', ['id', 'type', 'text', 'fontSize', 'fontFamily']],
  ['image', ['id', 'type', 'fileId', 'status']],
  ['freedraw', ['id', 'type', 'simulatePressure']],
  ['constructor', []],
])('to create a %s one must give %j', (kind, fields) => expect(requiredFieldsFor(kind)).toEqual(fields));

test('an element is taken with the fields that only its author knows', () => {
  // `mine` belongs to no record and must come back untouched.
  const text = { id: 't', type: 'text', text: 'Hi', fontSize: 20, fontFamily: 5, mine: 1 };
  expect(validateCanvasElementInput(text)).toEqual(text);
  expect(() => validateCanvasElementInput({ ...text, fontFamily: undefined })).toThrow(
    /^This element is not one a canvas op can carry — read_canvas .* needs: fontFamily: /,
  );
  expect(() => validateCanvasElementInput({ id: 'i', type: 'image', status: 'saved' })).toThrow('fileId: ');
  // Null is a value for `fileId`, so it passes where the missing field above is refused.
  expect(validateCanvasElementInput({ id: 'i', type: 'image', status: 'saved', fileId: null })).toBeDefined();
  expect(() => validateCanvasElementInput({ id: 'o', type: 'orb' })).toThrow('type: ');
});

test('an element that lacks fields cannot be stored', () => {
  expect(() => validateCanvasElement({ id: 'r', type: 'rectangle' })).toThrow(
    /^This is not a storable Excalidraw element — x: .*; y: /,
  );
  expect(() => validateCanvasElement('rectangle')).toThrow('— (element): ');
});

const refusal = 'This update would leave the element unstorable — ';
// The arrow row breaks two rules at once, and its expected text is the second problem in the
// message. In the rectangle row that passes, `points`, `constructor` and `elbowed` are not fields
// of a rectangle, and `customData` may be absent.
test.each([
  ['rectangle', { fillStyle: 'dots' }, [], `${refusal}fillStyle: `],
  ['rectangle', {}, ['x'], `${refusal}x: a rectangle element cannot be stored without it.`],
  ['rectangle', { type: 'text' }, [], `${refusal}type: `],
  ['arrow', { points: [[0]] }, ['points'], 'points: a arrow element cannot be stored without it.'],
  ['rectangle', { roundness: null, points: 7, constructor: 1 }, ['customData', 'elbowed'], undefined],
  ['arrow', {}, ['elbowed'], undefined],
  ['orb', { x: 'left' }, ['y'], undefined],
])('a patch of a %s: %j, %j', (kind, set, unset, message) => {
  const check = () => validateCanvasPatch(kind, { set, unset });
  if (message) expect(check).toThrow(message);
  else expect(check).not.toThrow();
});
