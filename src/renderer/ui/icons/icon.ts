import { Component, effect, ElementRef, inject, input, numberAttribute } from '@angular/core';
import { lucideSquare } from '@ng-icons/lucide';
import { ownEntry } from '@corvelane/protocol/util/schema';
import * as appIcons from './app-icons.ts';
import { loadIconCatalog } from './icon-catalog.ts';

/** A Lucide icon by its export name: 16 px in navigation and icon buttons, 14 beside text, 12 for chevrons and badges. */
@Component({
  selector: 'cvl-icon',
  template: '',
  host: { class: 'cvl-icon', 'aria-hidden': 'true', '[attr.data-size]': 'size()' },
})
export class Icon {
  readonly name = input.required<string | null | undefined>();
  readonly size = input(16, { transform: numberAttribute });

  constructor() {
    const host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    effect(() => {
      const name = this.name();
      const own = name ? ownEntry<string>(appIcons, name) : undefined;
      host.replaceChildren(...(own ? [drawing(own)] : []));
      if (!name || own) return;
      loadIconCatalog().then(
        (catalog) => {
          if (this.name() === name) host.replaceChildren(drawing(ownEntry(catalog, name) ?? lucideSquare));
        },
        (error: unknown) => console.warn(error),
      );
    });
  }
}

const drawings = new Map<string, Element>();

/** A copy of the drawing: a screen may hold the same icon hundreds of times, and copying is cheaper than parsing. */
function drawing(svg: string): Node {
  let element = drawings.get(svg);
  if (!element) {
    const template = document.createElement('template');
    template.innerHTML = svg;
    element = template.content.firstElementChild!;
    element.removeAttribute('style'); // the stylesheet sets the stroke for each size
    drawings.set(svg, element);
  }
  return element.cloneNode(true);
}
