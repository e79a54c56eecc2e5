import type { Type } from '@angular/core';
import { loadCanvasView } from '../parts/canvas/load-canvas-view.ts';
import type { ContentKind } from '../parts/files/content-kind.ts';

type Load = () => Promise<Type<unknown>>;

/**
 * What a pane shows of everything but pages, one line each. Each is loaded when it is first wanted. It gets those of the
 * inputs `path`, `file` (the same), `islandId`, `pluginId` and `viewId` that it has, and its output `openAsText` shows the
 * file itself.
 */
export const contents: Readonly<Record<Exclude<ContentKind, 'page'>, Load>> = {
  directory: () => import('./folder/folder-view.ts').then((m) => m.FolderViewComponent),
  canvas: loadCanvasView,
  plugin: () => import('../parts/plugins/plugin-view.ts').then((m) => m.PluginViewComponent),
  file: () => import('../parts/viewer/file-viewer.ts').then((m) => m.FileViewerComponent),
};
