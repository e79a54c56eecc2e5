import { booleanAttribute, Directive, ElementRef, HOST_TAG_NAME, inject, input, signal } from '@angular/core';

export type ButtonVariant = 'default' | 'outline' | 'secondary' | 'ghost' | 'destructive';
type ButtonSize = 'default' | 'sm' | 'lg' | 'icon' | 'icon-xs';

/** A button that is disabled while it has the focus keeps it until the person goes on: "Save" stays where they are. */
@Directive({
  host: {
    class: 'cvl-button',
    '[attr.data-variant]': 'variant()',
    '[attr.data-edge]': 'edge()',
    '[attr.type]': 'type()',
    '[attr.disabled]': "disabled() && !focused() ? '' : null",
    '[attr.aria-disabled]': 'disabled() && focused() || null',
    '(focus)': 'focused.set(true)',
    '(blur)': 'focused.set(false)',
  },
})
export abstract class AnyButton {
  readonly variant = input<ButtonVariant>('default');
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

/** One filled button in a group; the next best is "outline", the rest "ghost". */
@Directive({ selector: 'button[cvlButton], a[cvlButton]', host: { '[attr.data-size]': 'size()' } })
export class Button extends AnyButton {
  readonly size = input<ButtonSize>('default');
}
