import { DestroyRef, Directive, effect, inject, input, output, outputBinding, ViewContainerRef } from '@angular/core';
import { type Part, parts } from '../parts.ts';
import type { Landing } from '../start/landing.ts';

/** Puts one of the window's parts in this place as soon as it is loaded. */
@Directive({ selector: '[cvlPart]' })
export class PartOutlet {
  readonly name = input.required<Part>({ alias: 'cvlPart' });
  /** The first start is over. */
  readonly finished = output<Landing>();

  constructor() {
    const view = inject(ViewContainerRef);
    let shown = true;
    inject(DestroyRef).onDestroy(() => (shown = false));
    effect(() => {
      const name = this.name();
      void parts[name]().then((component) => {
        if (!shown) return;
        const bindings =
          name === 'onboarding' ? [outputBinding<Landing>('finished', (result) => this.finished.emit(result))] : [];
        view.createComponent(component, { bindings });
      });
    });
  }
}
