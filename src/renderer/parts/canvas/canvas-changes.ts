// A canvas is one document to the file and one scene to the whiteboard. These bring the changes of either to the other.
import type { CanvasDocument, CanvasFile, CanvasFileElement } from '@corvelane/protocol';
import { mergeRemoteElements, sceneElements } from '@corvelane/scene';
import { byId, difference, isSameState, shownFiles } from './canvas-difference.ts';

type Elements = readonly CanvasFileElement[];
export type EditorState = Parameters<typeof mergeRemoteElements>[2];

export interface Scene {
  /** With the deleted ones, which undo may bring back. */
  readonly elements: Elements;
  /** What the person changed of the settings that belong to the file. */
  readonly appState: CanvasDocument['appState'];
  readonly files: Readonly<Record<string, CanvasFile>>;
}

/** The document as it is now on the whiteboard; the same document when nothing has changed. */
export function withScene(document: CanvasDocument, scene: Scene): CanvasDocument {
  const elements = asStored(scene.elements, document.elements);
  const files = shownFiles(elements, { ...scene.files, ...document.files });
  const isSame =
    elements.length === document.elements.length &&
    elements.every((element, at) => element === document.elements[at]) &&
    Object.keys(files).every((id) => Object.hasOwn(document.files, id)) &&
    Object.keys(scene.appState).length === 0;
  return isSame ? document : { ...document, elements, appState: { ...document.appState, ...scene.appState }, files };
}

/**
 * What the file holds now, together with what was changed here since it was last read or written. Who changed an element
 * last wins. What nobody changed here is as the file has it, or gone with it: other programs keep no trace of what was
 * deleted in them.
 */
export function withFile(
  document: CanvasDocument,
  known: CanvasDocument,
  file: CanvasDocument,
  editing?: EditorState,
): CanvasDocument {
  const changed = difference(document, known);
  const elements = asStored(mergeRemoteElements(changed.elements, file.elements, editing), file.elements);
  return {
    ...file,
    elements,
    appState: { ...file.appState, ...changed.appState },
    files: shownFiles(elements, { ...document.files, ...file.files }),
  };
}

/**
 * The whiteboard's elements, those that have not changed as the file has them, and those of newer editors, which the
 * whiteboard does not take.
 */
function asStored(shown: Elements, stored: Elements): CanvasFileElement[] {
  const known = byId(stored);
  const ids = new Set(shown.map(({ id }) => id));
  return [
    ...shown.map((element) => {
      const before = known.get(element.id);
      return before && (isSameState(before, element) || onlyFailedToLoad(before, element)) ? before : { ...element };
    }),
    ...stored.filter((element) => !ids.has(element.id) && sceneElements([element]).length === 0),
  ];
}

/** An image that cannot be shown here is marked by the whiteboard, which is no change to the canvas. */
const onlyFailedToLoad = (before: CanvasFileElement, element: CanvasFileElement): boolean =>
  element.status === 'error' && before.status !== 'error' && element.version === before.version + 1;
