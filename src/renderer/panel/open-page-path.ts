import { computed, inject, type Signal } from '@angular/core';
import { EngineService } from '../app/engine/engine-service.ts';
import { UiStateService } from '../app/navigation/ui-state-service.ts';

/** What the main area shows of the workspace's files; null while it shows another screen. */
export function openPagePath(): Signal<string | null> {
  const [engine, ui] = [inject(EngineService), inject(UiStateService)];
  return computed(() => (ui.mainView() === 'page' ? engine.openPath() : null));
}
