import { DOCUMENT, inject, InjectionToken } from '@angular/core';
import { ToastService } from '../../ui/overlays/toast.ts';
import { BRIDGE } from '../bridge.ts';
import { FirstPage } from '../start/first-page.ts';
import { ActivityRegistry } from './activity-registry.ts';
import { createEngine, type Engine } from './engine.ts';

/** The window's one engine client, alive as long as the window. */
export type EngineService = Engine;
export const EngineService = new InjectionToken<EngineService>('engine', {
  factory: () =>
    createEngine({
      bridge: inject(BRIDGE),
      toast: inject(ToastService),
      activity: inject(ActivityRegistry),
      page: inject(DOCUMENT).defaultView!,
      firstPage: inject(FirstPage).whenShown,
    }),
});
