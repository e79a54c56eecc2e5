import { booleanAttribute, Directive, ElementRef, HOST_TAG_NAME, inject, input, signal } from '@angular/core';

export type ButtonVariant = 'default' | 'outline' | 'secondary' | 'ghost' | 'destructive';
type ButtonSize = 'default' | 'sm' | 'lg' | 'icon' | 'icon-xs';

/**
 * One filled button in a group; the next best is "outline", the rest "ghost".
 * A button that is disabled while it has the focus keeps it until the person goes on: "Save" stays where they are.
 */
@Directive({
  selector: 'button[cvlButton], a[cvlButton]',
  host: {
    class: 'cvl-button',
    '[attr.data-variant]': 'variant()',
    '[attr.data-size]': 'size()',
    '[attr.data-edge]': 'edge()',
    '[attr.type]': 'type()',
    '[attr.disabled]': "disabled() && !focused() ? '' : null",
    '[attr.aria-disabled]': 'disabled() && focused() || null',
    '(focus)': 'focused.set(true)',
    '(blur)': 'focused.set(false)',
  },
})
export class Button {
  readonly variant = input<ButtonVariant>('default');
  readonly size = input<ButtonSize>('default');
  /** For a ghost button at an edge of its column: brings its text in line with the text above and below. */
  readonly edge = input<'start' | 'end'>();
  readonly type = input(inject(HOST_TAG_NAME) === 'button' ? 'button' : undefined);
  readonly disabled = input(false, { transform: booleanAttribute });
  protected readonly focused = signal(false);

  constructor() {
    const host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    const refuse = (event: Event): void => {
      if (!this.disabled()) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    host.addEventListener('click', refuse, { capture: true }); // before whoever else listens
  }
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
