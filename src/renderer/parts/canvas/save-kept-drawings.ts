import type { Injector } from '@angular/core';
import { parseCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { EngineService } from '../../app/engine/engine-service.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { holdsAll } from './canvas-difference.ts';

/**
 * Brings to their files the drawings that an earlier window could not know to be saved. Most are, and merging the others
 * takes the whiteboard's code, so that is loaded only for them.
 */
export async function saveKeptDrawings(injector: Injector): Promise<void> {
  const [engine, settings] = [injector.get(EngineService), injector.get(SettingsService)];
  const kept = settings.unsavedDrawings();
  const arrived = await Promise.all(
    Object.entries(kept).map(([path, drawing]) =>
      engine
        .readCanvas(path)
        .then((text) => holdsAll(parseCanvas(text), parseCanvas(drawing)))
        .catch(() => false),
    ),
  );
  if (arrived.includes(false)) injector.get((await import('./canvas-files-service.ts')).CANVAS_FILES);
  else if (settings.unsavedDrawings() === kept) settings.keepUnsavedDrawings({});
}
