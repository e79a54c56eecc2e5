// How two states of a canvas differ. The window asks this also where it has not loaded the whiteboard.
import { type CanvasDocument, type CanvasFileElement, emptyCanvas } from '@corvelane/protocol/model/canvas/canvas';

type Elements = readonly CanvasFileElement[];

/** The elements and settings that the other does not have like this, as a canvas of their own. */
export function difference(document: CanvasDocument, other: CanvasDocument): CanvasDocument {
  const known = byId(other.elements);
  const elements = document.elements.filter((element) => !isSameState(known.get(element.id), element));
  const settings = Object.entries(document.appState).filter(([key, value]) => !isEqual(value, other.appState[key]));
  return {
    ...emptyCanvas(),
    elements,
    appState: Object.fromEntries(settings),
    files: shownFiles(elements, document.files),
  };
}

/** Whether a canvas has every element, setting and image of another. */
export function holdsAll(document: CanvasDocument, other: CanvasDocument): boolean {
  const { elements, appState } = difference(other, document);
  const images = Object.keys(shownFiles(other.elements, other.files));
  return (
    elements.length === 0 &&
    Object.keys(appState).length === 0 &&
    images.every((id) => Object.hasOwn(document.files, id))
  );
}

/** The images that elements show, or showed before they were deleted. */
export function shownFiles(elements: Elements, files: CanvasDocument['files']): CanvasDocument['files'] {
  const shown = new Set(elements.map(({ fileId }) => fileId));
  return Object.fromEntries(Object.entries(files).filter(([id]) => shown.has(id)));
}

/** When several have one id, the whiteboard leaves it to the first. */
export const byId = (elements: Elements): ReadonlyMap<string, CanvasFileElement> =>
  new Map(elements.toReversed().map((element) => [element.id, element]));

export const isSameState = (one: CanvasFileElement | undefined, other: CanvasFileElement): boolean =>
  one?.version === other.version && one.versionNonce === other.versionNonce;

export const isEqual = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other);
