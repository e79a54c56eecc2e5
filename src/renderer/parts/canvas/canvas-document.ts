import { type CanvasDocument, parseCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { ImageIntake } from './canvas-images.ts';

const CANVAS_UNREADABLE = 'canvas_unreadable';

interface ReadableCanvas {
  ok: true;
  doc: CanvasDocument;
  scene: Pick<CanvasDocument, 'elements' | 'appState'>;
}
export type CanvasResult = ReadableCanvas | { ok: false; code: typeof CANVAS_UNREADABLE };

const unreadable: CanvasResult = { ok: false, code: CANVAS_UNREADABLE };

export function parseCanvasDocument(text: string): CanvasResult {
  try {
    return checkCanvasDocument(parseCanvas(text));
  } catch {
    return unreadable;
  }
}

export function checkCanvasDocument(doc: CanvasDocument): CanvasResult {
  const { type, elements, appState } = doc;
  return type === 'excalidraw' && Array.isArray(elements)
    ? { ok: true, doc, scene: { elements, appState } }
    : unreadable;
}

/** What a picture of the canvas is drawn from, without the images that cannot be shown. */
export function canvasSceneData({ doc, scene }: ReadableCanvas) {
  const images = new ImageIntake();
  return {
    elements: scene.elements.filter(({ isDeleted }) => !isDeleted),
    appState: scene.appState,
    files: images.accepted(doc.files),
  };
}
