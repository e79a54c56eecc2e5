import type { Type } from '@angular/core';

/** What is imported by itself becomes a file of its own, and the browser reads several files side by side. */
export async function loadCanvasView(): Promise<Type<unknown>> {
  const [{ CanvasViewComponent }] = await Promise.all([
    import('./canvas-view.ts'),
    import('@excalidraw/excalidraw'),
    import('@excalidraw/element'),
    import('react-dom/client'),
  ]);
  return CanvasViewComponent;
}
