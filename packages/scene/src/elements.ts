// The same elements, seen as the whiteboard library's own. Nothing is copied or changed here.
import { restoreElements } from '#library';
import { type CanvasFileElement, sceneOrder } from '@corvelane/protocol/model/canvas/canvas';
import type { ExcalidrawElement, OrderedExcalidrawElement, SceneElementsMap } from '@excalidraw/element/types';
import type { RemoteExcalidrawElement } from '@excalidraw/excalidraw/data/reconcile';

export const toLibraryElements = (elements: readonly CanvasFileElement[]): readonly OrderedExcalidrawElement[] =>
  elements as readonly unknown[] as readonly OrderedExcalidrawElement[];

/** For elements received from elsewhere. */
export const toRemoteElements = (elements: readonly CanvasFileElement[]): readonly RemoteExcalidrawElement[] =>
  elements as readonly unknown[] as readonly RemoteExcalidrawElement[];

export const fromLibraryElements = (elements: Iterable<ExcalidrawElement>): CanvasFileElement[] =>
  Array.from(elements as Iterable<unknown>) as CanvasFileElement[];

export const sceneElementsMap = (elements: readonly CanvasFileElement[]): SceneElementsMap =>
  new Map(elements.map((element) => [element.id, element])) as unknown as SceneElementsMap;

/**
 * The elements in the library's current form, in drawing order: the library would take the order of the list for the
 * drawing order and change the indices. Bindings between elements stay as they are.
 */
export const sceneElements = (
  elements: readonly CanvasFileElement[],
  existing?: readonly CanvasFileElement[],
): CanvasFileElement[] =>
  fromLibraryElements(
    restoreElements(toLibraryElements(sceneOrder(elements)), existing ? toLibraryElements(existing) : null),
  );
