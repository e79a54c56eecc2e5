import { Directive, input } from '@angular/core';

type PanelSpacing = 'default' | 'sm' | 'flush';

/** A card: something that can be decided, switched or opened by itself. Everything else is a list without a frame. */
@Directive({ selector: '[cvlPanel]', host: { class: 'cvl-card', '[attr.data-spacing]': 'spacing()' } })
export class Panel {
  readonly spacing = input('default', {
    alias: 'cvlPanel',
    transform: (spacing: PanelSpacing | '') => spacing || 'default',
  });
}
