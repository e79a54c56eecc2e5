import { Component, effect, inject, Injector, ViewContainerRef } from '@angular/core';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { overlays } from '../parts.ts';
import { quietMoment } from '../start/quiet-moment.ts';

/**
 * Brings the dialogs that lie over every screen, each when it is first wanted. Their code is read before that, in a
 * quiet moment, so that they come at once.
 */
@Component({ selector: 'cvl-overlays', template: '' })
export class Overlays {
  constructor() {
    const ui = inject(UiStateService);
    const view = inject(ViewContainerRef);
    const injector = inject(Injector);
    void quietMoment().then(() => overlays.forEach(({ load }) => void load()));
    for (const { wanted, load } of overlays) {
      const waiting = effect(
        () => {
          if (!wanted(ui)) return;
          waiting.destroy();
          void load().then((component) => view.createComponent(component));
        },
        { injector },
      );
    }
  }
}
