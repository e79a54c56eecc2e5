// Changes a canvas by operations that name elements by id. One refused operation refuses the whole list.
import { syncInvalidIndices } from '#library';
import type { CanvasOp } from '@corvelane/protocol';
import { type CanvasDocument, type CanvasFileElement, sceneOrder } from '@corvelane/protocol/model/canvas/canvas';
import {
  type CanvasPatch,
  validateCanvasElement,
  validateCanvasElementInput,
  validateCanvasPatch,
} from '@corvelane/protocol/model/canvas/canvas-elements';
import { fromLibraryElements, sceneElements, toLibraryElements } from './elements.ts';
import { resolveImageFile } from './images.ts';
import { layOutText } from './text-layout.ts';

type Fields = Readonly<Record<string, unknown>>;
type Change<Kind extends CanvasOp['op']> = Extract<CanvasOp, { op: Kind }>;

export function applyCanvasOps(document: CanvasDocument, ops: readonly CanvasOp[]): CanvasDocument {
  const changed = ops.reduce(applyOp, document);
  const grew = ops.some(({ op }) => op === 'add' || op === 'addImage');
  return grew ? { ...changed, elements: withValidIndices(changed.elements, document.elements) } : changed;
}

function applyOp(document: CanvasDocument, op: CanvasOp): CanvasDocument {
  switch (op.op) {
    case 'add':
      return addElement(document, op);
    case 'update':
      return updateElement(document, op);
    case 'delete':
      return replaceElement(document, bumped(elementOf(document, op.id), { set: { isDeleted: true }, unset: [] }));
    case 'addImage':
      return addImage(document, op);
  }
}

function addElement(document: CanvasDocument, { element }: Change<'add'>): CanvasDocument {
  assertIdAvailable(document, element.id);
  assertFileIdKnown(document, element.id, element.fileId);
  const stored = toStoredCanvasElement(element);
  assertBoundTextConsistent(stored, document.elements);
  return { ...document, elements: [...layOutText([...document.elements, stored], stored.id, element)] };
}

function addImage(document: CanvasDocument, op: Change<'addImage'>): CanvasDocument {
  assertIdAvailable(document, op.element.id);
  const { fileId, files } = resolveImageFile(document.files, op.fileId, op.file);
  return { ...document, files, elements: [...document.elements, toStoredCanvasElement({ ...op.element, fileId })] };
}

function updateElement(document: CanvasDocument, { id, props }: Change<'update'>): CanvasDocument {
  const current = elementOf(document, id);
  const patch = withoutSmuggledId(props);
  assertFileIdKnown(document, id, patch.set.fileId);
  if (!Object.keys(patch.set).length && !patch.unset.length) return document;
  if (!('type' in patch.set)) validateCanvasPatch(current.type, patch);
  const next = bumped(current, patch);
  const replaced = replaceElement(document, 'type' in patch.set ? retyped(next, patch.set) : next);
  return { ...replaced, elements: [...layOutText(replaced.elements, id, patch.set)] };
}

/** An element that became another kind. A text has the size of its words, not that of the shape it was. */
const retyped = (element: CanvasFileElement, { width, height }: Fields): CanvasFileElement =>
  toStoredCanvasElement(element.type === 'text' ? { ...element, width, height } : element);

function elementOf({ elements }: CanvasDocument, id: string): CanvasFileElement {
  const element = elements.find((candidate) => candidate.id === id);
  if (!element) throw new Error(`No element "${id}" on this canvas.`);
  return element;
}

const replaceElement = (document: CanvasDocument, next: CanvasFileElement): CanvasDocument => ({
  ...document,
  elements: document.elements.map((element) => (element.id === next.id ? next : element)),
});

/** No update changes an element's id. */
function withoutSmuggledId({ set = {}, unset = [] }: Change<'update'>['props']): CanvasPatch {
  const { id: _, ...fields } = set;
  return { set: fields, unset: unset.filter((field) => field !== 'id') };
}

/** The next state of an element, with the bookkeeping that lets history and merges see the change. */
function bumped(element: CanvasFileElement, { set, unset }: CanvasPatch): CanvasFileElement {
  const next: CanvasFileElement = { ...element, ...set };
  // The editor shows `text`, but opens `originalText` for typing.
  if (next.type === 'text' && 'text' in set && !('originalText' in set)) next.originalText = set.text;
  for (const field of unset) delete next[field];
  return { ...next, version: element.version + 1, versionNonce: freshVersionNonce() };
}

const freshVersionNonce = (): number => crypto.getRandomValues(new Uint32Array(1))[0]!;

/** The only way by which an element of the application's own making comes about. */
const toStoredCanvasElement = (element: unknown): CanvasFileElement =>
  validateCanvasElement(libraryDefaultsFor(validateCanvasElementInput(element)));

function libraryDefaultsFor(element: Fields & { id: string; type: string }): CanvasFileElement {
  // The library has no default place for a line. It also gives a lone element an index, and with it another version,
  // unless it has one; the real index comes from the element's place in the list.
  const input = { x: 0, y: 0, ...element, index: 'a0' } as Fields as CanvasFileElement;
  const [restored] = sceneElements([input]);
  if (!restored) {
    throw new Error(
      `Element "${element.id}" (${element.type}) is not something Excalidraw's own restore step can place — check "type", and that required content (a text's "text", a freedraw's "points") is present.`,
    );
  }
  return { ...restored, index: (element.index as string | null | undefined) ?? null };
}

/** Gives added elements the last places. An element that nobody has seen yet keeps its version. */
function withValidIndices(
  elements: readonly CanvasFileElement[],
  before: readonly CanvasFileElement[],
): CanvasFileElement[] {
  const known = new Set(before.map(({ id }) => id));
  const added = elements.filter(({ id }) => !known.has(id));
  const ordered = [...sceneOrder(elements.filter(({ id }) => known.has(id))), ...added];
  // The library changes the elements it is given.
  const synced = syncInvalidIndices(toLibraryElements(ordered.map((element) => ({ ...element }))));
  return fromLibraryElements(synced).map((element, at) =>
    known.has(element.id) ? element : { ...element, version: ordered[at]!.version },
  );
}

function assertIdAvailable({ elements }: CanvasDocument, id: string): void {
  if (elements.some((element) => element.id === id)) {
    throw new Error(`Element id "${id}" already exists on this canvas — cannot add a duplicate.`);
  }
}

function assertFileIdKnown({ files }: CanvasDocument, id: string, fileId: unknown): void {
  if (typeof fileId === 'string' && !Object.hasOwn(files, fileId)) {
    throw new Error(
      `Element "${id}" references fileId "${fileId}", which is not in this canvas's files — it would render as a permanently broken image.`,
    );
  }
}

/** Both sides of a label must name each other, or its container never lays it out. */
function assertBoundTextConsistent(element: CanvasFileElement, elements: readonly CanvasFileElement[]): void {
  const { id, type, containerId } = element;
  if (type !== 'text' || typeof containerId !== 'string') return;
  const container = elements.find((candidate) => candidate.id === containerId);
  if (!container) {
    throw new Error(
      `Text element "${id}" is bound to containerId "${containerId}", which is not on this canvas — add the container first.`,
    );
  }
  const bound = Array.isArray(container.boundElements) ? (container.boundElements as { id: string }[]) : [];
  if (!bound.some((entry) => entry.id === id)) {
    throw new Error(
      `Text element "${id}" sets containerId "${containerId}", but "${containerId}".boundElements does not list it back — both sides of a text binding must agree, or the container never lays it out.`,
    );
  }
}
