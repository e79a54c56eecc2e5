import type { CanvasOp } from '@corvelane/protocol';
import {
  type CanvasDocument,
  type CanvasFileElement,
  emptyCanvas,
  parseCanvas,
  serializeCanvas,
} from '@corvelane/protocol/model/canvas/canvas';
import { type CanvasCheckpointBody, findCanvasVersionBreach } from '@corvelane/protocol/model/canvas/canvas-checkpoint';
import { expect, test } from 'vitest';
import { canvasCheckpointBody, undoCanvasCheckpoint } from './checkpoints.ts';
import { applyCanvasOps } from './operations.ts';

/** Changes a canvas as a file on disk is changed: read, changed, written, read again. */
const change = (document: CanvasDocument, ...ops: object[]): CanvasDocument =>
  parseCanvas(serializeCanvas(applyCanvasOps(parseCanvas(serializeCanvas(document)), ops as CanvasOp[])));
const set = (id: string, fields: object): object => ({ op: 'update', id, props: { set: fields } });
const add = (id: string, type: string, fields: object = {}): object => ({
  op: 'add',
  element: { id, type, ...fields },
});
const find = ({ elements }: CanvasDocument, id: string): CanvasFileElement =>
  elements.find((element) => element.id === id)!;

const start = change(
  emptyCanvas(),
  add('box', 'rectangle', { x: 10, width: 100, height: 50, boundElements: [{ id: 'label', type: 'text' }] }),
  add('label', 'text', { text: 'Plan', fontSize: 20, fontFamily: 5, containerId: 'box' }),
  add('dot', 'ellipse', { width: 5, height: 5 }),
);
const bodyOf = (before: CanvasDocument, after: CanvasDocument): CanvasCheckpointBody =>
  canvasCheckpointBody(before, after)!;

/** Undoes the change and expects the result to pass the rule that every write of the engine must keep. */
function undo(current: CanvasDocument, body: CanvasCheckpointBody): CanvasDocument {
  const copy = structuredClone(current);
  const undone = undoCanvasCheckpoint(current, body);
  expect(current).toEqual(copy);
  expect(findCanvasVersionBreach(current, undone)).toBeUndefined();
  return undone;
}

test('no body without a change', () => {
  expect(canvasCheckpointBody(start, structuredClone(start))).toBeUndefined();
});

test('a moved shape goes back, and its label with it', () => {
  const moved = change(start, set('box', { x: 200 }));
  const undone = undo(moved, bodyOf(start, moved));
  expect(find(undone, 'box')).toMatchObject({ x: 10, version: find(moved, 'box').version + 1 });
  expect(find(undone, 'label').x).toBe(find(start, 'label').x);
  const later = change(moved, set('box', { x: 300 }));
  expect(() => undo(later, bodyOf(start, moved))).toThrow('Cannot undo: element "box" (x) changed since.');
});

test('an added element is deleted again', () => {
  const added = change(
    start,
    add('new', 'line', {
      points: [
        [0, 0],
        [9, 9],
      ],
    }),
  );
  const body = bodyOf(start, added);
  expect(Object.keys(body.delta.added)).toEqual(['new']);
  expect(body.delta.added.new!.deleted).toEqual({ isDeleted: true, version: 0, versionNonce: expect.any(Number) });
  expect(body.removedElements).toEqual({});
  expect(find(undo(added, body), 'new')).toMatchObject({ isDeleted: true });
  expect(() => undo(start, body)).toThrow('Cannot undo: element "new" is no longer on this canvas.');
});

test('a deleted element comes back, also when it has left the file', () => {
  const deleted = change(start, { op: 'delete', id: 'dot' });
  const body = bodyOf(start, deleted);
  expect(body.delta.removed.dot).toMatchObject({ deleted: { isDeleted: false }, inserted: { isDeleted: true } });
  const { version: _, versionNonce: __, updated: ___, ...dot } = find(start, 'dot');
  expect(body.removedElements.dot).toMatchObject(dot);
  expect(find(undo(deleted, body), 'dot')).toMatchObject(dot);
  const dropped = { ...deleted, elements: deleted.elements.filter(({ id }) => id !== 'dot') };
  expect(find(undo(dropped, body), 'dot')).toMatchObject(dot);
});

test('a binding that was added to a labelled shape can be undone', () => {
  const boundElements = [...(find(start, 'box').boundElements as object[]), { id: 'arrow', type: 'arrow' }];
  const binding = { elementId: 'box', fixedPoint: [0.5, 0.5], mode: 'orbit' };
  const arrow = add('arrow', 'arrow', {
    points: [
      [0, 0],
      [90, 9],
    ],
    startBinding: binding,
  });
  const bound = change(start, arrow, set('box', { boundElements }));
  const undone = undo(bound, bodyOf(start, bound));
  expect(find(undone, 'arrow').isDeleted).toBe(true);
  expect(find(undone, 'box').boundElements).toEqual([{ id: 'label', type: 'text' }]);
});
