// What the application uses of the whiteboard library. The window takes it from the editor's own chunk.
export { IMAGE_MIME_TYPES } from '@excalidraw/common';
export {
  bumpVersion,
  ElementsDelta,
  isInvisiblySmallElement,
  redrawTextBoundingBox,
  Scene,
  syncInvalidIndices,
} from '@excalidraw/element';
export { reconcileElements, restoreAppState, restoreElements } from '@excalidraw/excalidraw';
