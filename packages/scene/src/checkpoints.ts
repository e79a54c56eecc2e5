// Records what a write did to a canvas, small enough to keep, and undoes it on a canvas that has moved on.
import { ElementsDelta, type ElementsDeltaRecord } from '#library';
import { CanvasDocument, type CanvasFileElement } from '@corvelane/protocol/model/canvas/canvas';
import {
  type CanvasCheckpointBody,
  canvasCheckpointSchema,
  findCanvasUndoDrift,
} from '@corvelane/protocol/model/canvas/canvas-checkpoint';
import { fromLibraryElements, sceneElements, sceneElementsMap } from './elements.ts';
import { raisedAbove } from './versions.ts';

/** The body of the change from one document to the other; nothing when no element changed. */
export function canvasCheckpointBody(before: CanvasDocument, after: CanvasDocument): CanvasCheckpointBody | undefined {
  const delta = ElementsDelta.calculate(sceneElementsMap(before.elements), sceneElementsMap(after.elements));
  if (delta.isEmpty()) return undefined;
  const removed = before.elements.filter(({ id }) => Object.hasOwn(delta.removed, id));
  const body = {
    v: 2,
    kind: 'canvas.elementsDelta',
    delta,
    removedElements: Object.fromEntries(removed.map((element) => [element.id, element])),
  };
  return canvasCheckpointSchema.parse(JSON.parse(JSON.stringify(body)));
}

export function undoCanvasCheckpoint(current: CanvasDocument, body: CanvasCheckpointBody): CanvasDocument {
  const drift = findCanvasUndoDrift(current, body);
  if (drift?.reason === 'gone') throw new Error(`Cannot undo: element "${drift.id}" is no longer on this canvas.`);
  if (drift) throw new Error(`Cannot undo: element "${drift.id}" (${drift.keys.join(', ')}) changed since.`);

  const inverse = ElementsDelta.restore(body.delta as ElementsDeltaRecord).inverse();
  const [applied] = inverse.applyTo(sceneElementsMap(sceneToUndoIn(current, body)));
  const elements = fromLibraryElements(applied.values());
  const restored = sceneElements(elements);
  if (restored.length < elements.length) {
    const placed = new Set(restored.map(({ id }) => id));
    const lost = elements.filter(({ id }) => !placed.has(id)).map(({ id }) => `"${id}"`);
    throw new Error(
      `Cannot undo: restoring this change leaves element(s) ${lost.join(', ')} in a state Excalidraw cannot place.`,
    );
  }
  const undone = { ...current, elements: raisedAbove(restored, current.elements) };
  CanvasDocument.parse(undone);
  return undone;
}

/**
 * The current elements and the removed ones that are gone from the file, which the delta alone could not bring back
 * whole. They are copies, because the library lays out labels and arrows in place.
 */
function sceneToUndoIn({ elements }: CanvasDocument, { removedElements }: CanvasCheckpointBody): CanvasFileElement[] {
  const present = new Set(elements.map(({ id }) => id));
  const gone = Object.values(removedElements).filter(({ id }) => !present.has(id));
  return [...elements, ...gone].map((element) => ({ ...element }));
}
