import { lstatSync } from 'node:fs';
import { isCanvasPath, isMachineryPath } from '@corvelane/protocol';
import { canvasText } from '@corvelane/protocol/model/canvas/canvas';
import { canvasOrEmpty } from '@corvelane/protocol/model/canvas/canvas-checkpoint';
import { isHiddenPath } from '@corvelane/storage';
import type { EngineState } from './state.ts';

/**
 * The file's own time goes along, by which the next start knows that the index has it. What no listing shows, be it hidden
 * or a link, is not found either: the manuals of a project's packages would drown its own pages.
 */
export function indexDocument(engine: EngineState, path: string, text: string): void {
  if (isHiddenPath(path)) return;
  const file = lstatSync(engine.files.abs(path), { throwIfNoEntry: false });
  if (!file) return;
  engine.indexUpdates.add(`the index entry of ${path}`, () => {
    if (file.isSymbolicLink()) engine.index.removePage(path);
    else if (isCanvasPath(path)) engine.index.upsertCanvas(path, text, file.mtimeMs);
    else engine.index.upsertPage(path, text, file.mtimeMs);
  });
}

/** Brings search by meaning up to date in the background. What fails is found again by the next background pass. */
export function indexMeaning(engine: EngineState, path: string, text: string): void {
  if (!engine.semantic || isMachineryPath(path)) return;
  const words = isCanvasPath(path) ? canvasText(canvasOrEmpty(text)).join('\n') : text;
  engine.semantic.upsertPage(path, words).catch(() => undefined);
}
