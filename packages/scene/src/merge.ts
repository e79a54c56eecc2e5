// Merges elements received from elsewhere into a scene, and says which elements are sent.
import { isInvisiblySmallElement, reconcileElements, restoreAppState } from '#library';
import type { CanvasFileElement } from '@corvelane/protocol';
import type { AppState } from '@excalidraw/excalidraw/types';
import { fromLibraryElements, sceneElements, toLibraryElements, toRemoteElements } from './elements.ts';
import { raisedAbove } from './versions.ts';

/** How long a deleted element is still sent to others, in milliseconds. */
const DELETED_ELEMENT_TIMEOUT = 24 * 60 * 60 * 1000;

export function isSyncableElement(element: CanvasFileElement): boolean {
  if (element.isDeleted) return (element.updated as number) > Date.now() - DELETED_ELEMENT_TIMEOUT;
  return !isInvisiblySmallElement(toLibraryElements([element])[0]!);
}

/** What a device saves to the cloud. */
export const syncableElements = (elements: readonly CanvasFileElement[]): CanvasFileElement[] =>
  sceneElements(elements).filter(isSyncableElement);

/** The received elements in the library's current form, with the existing ones as reference. */
const remoteSceneElements = (
  received: readonly CanvasFileElement[],
  existing: readonly CanvasFileElement[],
): CanvasFileElement[] => sceneElements(received, existing);

/** An editor in which nothing is being edited, resized or drawn. */
export const idleAppState = (): AppState => ({
  ...restoreAppState(null, null),
  offsetTop: 0,
  offsetLeft: 0,
  width: 0,
  height: 0,
});

/**
 * The copy with the higher version wins, then the one with the lower nonce. What the person is editing, resizing or
 * drawing at the moment stays as it is.
 */
export function mergeRemoteElements(
  existing: readonly CanvasFileElement[],
  received: readonly CanvasFileElement[],
  appState = idleAppState(),
): CanvasFileElement[] {
  // The library sets missing indices on the elements it is given.
  const local = existing.map((element) => ({ ...element }));
  const remote = toRemoteElements(remoteSceneElements(received, existing));
  return raisedAbove(fromLibraryElements(reconcileElements(toLibraryElements(local), remote, appState)), existing);
}

/** The images that the elements show. */
export function imageFileIds(elements: readonly CanvasFileElement[]): string[] {
  const shown = sceneElements(elements).filter(
    ({ type, isDeleted, fileId }) => type === 'image' && !isDeleted && fileId,
  );
  return [...new Set(shown.map(({ fileId }) => fileId as string))];
}
