// A canvas is one document to the file and one scene to the whiteboard. These bring the changes of either to the other.
import type { CanvasDocument, CanvasFile, CanvasFileElement } from '@corvelane/protocol';
import { mergeRemoteElements, sceneElements } from '@corvelane/scene';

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
  const before = byId(known.elements);
  const changed = document.elements.filter((element) => !isSameState(before.get(element.id), element));
  const settings = Object.entries(document.appState).filter(([key, value]) => !isEqual(value, known.appState[key]));
  const elements = asStored(mergeRemoteElements(changed, file.elements, editing), file.elements);
  return {
    ...file,
    elements,
    appState: { ...file.appState, ...Object.fromEntries(settings) },
    files: shownFiles(elements, { ...document.files, ...file.files }),
  };
}

/** The images that elements show, or showed before they were deleted. */
export function shownFiles(elements: Elements, files: CanvasDocument['files']): CanvasDocument['files'] {
  const shown = new Set(elements.map(({ fileId }) => fileId));
  return Object.fromEntries(Object.entries(files).filter(([id]) => shown.has(id)));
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

/** When several have one id, the whiteboard leaves it to the first. */
const byId = (elements: Elements): ReadonlyMap<string, CanvasFileElement> =>
  new Map(elements.toReversed().map((element) => [element.id, element]));

export const isSameState = (one: CanvasFileElement | undefined, other: CanvasFileElement): boolean =>
  one?.version === other.version && one.versionNonce === other.versionNonce;

/** An image that cannot be shown here is marked by the whiteboard, which is no change to the canvas. */
const onlyFailedToLoad = (before: CanvasFileElement, element: CanvasFileElement): boolean =>
  element.status === 'error' && before.status !== 'error' && element.version === before.version + 1;

export const isEqual = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other);
