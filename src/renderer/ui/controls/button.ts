import { Directive, HOST_TAG_NAME, inject, input } from '@angular/core';

export type ButtonVariant = 'default' | 'outline' | 'secondary' | 'ghost' | 'destructive';
export type ButtonSize = 'default' | 'sm' | 'lg' | 'icon' | 'icon-xs';

/** One filled button in a group; the next best is "outline", the rest "ghost". */
@Directive({
  selector: 'button[cvlButton], a[cvlButton]',
  host: {
    class: 'cvl-button',
    '[attr.data-variant]': 'variant()',
    '[attr.data-size]': 'size()',
    '[attr.data-edge]': 'edge()',
    '[attr.type]': 'type()',
  },
})
export class Button {
  readonly variant = input<ButtonVariant>('default');
  readonly size = input<ButtonSize>('default');
  /** For a ghost button at an edge of its column: brings its text in line with the text above and below. */
  readonly edge = input<'start' | 'end'>();
  readonly type = input(inject(HOST_TAG_NAME) === 'button' ? 'button' : undefined);
}

/** A small icon button that stays marked while `aria-pressed` is true. */
@Directive({
  selector: 'button[cvlIconToggle]',
  host: {
    class: 'cvl-button',
    type: 'button',
    'data-variant': 'ghost',
    '[attr.data-size]': 'size()',
    '[attr.data-edge]': 'edge()',
  },
})
export class IconToggle {
  readonly size = input<'icon' | 'icon-xs'>('icon-xs');
  readonly edge = input<'start' | 'end'>();
}
