import { CdkMenuTrigger } from '@angular/cdk/menu';
import { Directive, ElementRef, inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';

/** The button of a menu that, opened by the pointer, gives the focus back to the editor instead of taking it. */
@Directive({ selector: '[cvlFocusBack]', host: { '(pointerdown)': 'note()', '(focus)': 'before?.focus()' } })
export class FocusBack {
  protected before: HTMLElement | null = null;
  readonly #trigger = inject(CdkMenuTrigger);
  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  constructor() {
    // The menu gives the focus to its button right after it has closed.
    this.#trigger.closed.pipe(takeUntilDestroyed()).subscribe(() => queueMicrotask(() => (this.before = null)));
  }

  protected note(): void {
    const focused = document.activeElement;
    if (!this.#trigger.isOpen() && focused instanceof HTMLElement && focused !== this.#host) this.before = focused;
  }
}
