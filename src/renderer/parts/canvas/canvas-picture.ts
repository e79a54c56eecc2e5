import { sceneElements, toLibraryElements } from '@corvelane/scene';
import { exportToSvg } from '@excalidraw/excalidraw';
import type { BinaryFiles } from '@excalidraw/excalidraw/types';
import { canvasSceneData, type CanvasResult } from './canvas-document.ts';

export { parseCanvasDocument } from './canvas-document.ts';

/** A still picture of a canvas, as an address for an image. Its texts use the fonts of the window. */
export async function canvasPicture(
  canvas: Extract<CanvasResult, { ok: true }>,
  theme: 'light' | 'dark',
): Promise<string> {
  const { elements, appState, files } = canvasSceneData(canvas);
  const picture = await exportToSvg({
    elements: toLibraryElements(sceneElements(elements)).filter(({ isDeleted }) => !isDeleted),
    appState: { ...appState, exportBackground: true, exportWithDarkMode: theme === 'dark' },
    files: files as BinaryFiles,
    skipInliningFonts: true,
  });
  return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(new XMLSerializer().serializeToString(picture))}`;
}
