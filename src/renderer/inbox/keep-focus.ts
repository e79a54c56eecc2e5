import { DestroyRef, Directive, ElementRef, inject } from '@angular/core';

/** When what the person has just settled goes away, the focus moves to what has taken its place. */
@Directive({ selector: '[cvlKeepFocus]', host: { '(focusin)': 'note($event)', '(focusout)': 'leave($event)' } })
export class KeepFocus {
  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  /** The item with the focus, and its place among all. */
  #held: { item: Element; index: number } | null = null;

  constructor() {
    const changes = new MutationObserver(() => this.#follow());
    changes.observe(this.#host, { childList: true, subtree: true });
    inject(DestroyRef).onDestroy(() => changes.disconnect());
  }

  protected note({ target }: FocusEvent): void {
    const item = (target as Element).closest('[data-item]');
    this.#held = item && { item, index: this.#items().indexOf(item as HTMLElement) };
  }

  /** The person went somewhere else; an element that is removed or disabled loses the focus to nothing. */
  protected leave({ relatedTarget }: FocusEvent): void {
    if (relatedTarget && !this.#host.contains(relatedTarget as Node)) this.#held = null;
  }

  #follow(): void {
    if (!this.#held || this.#held.item.isConnected) return;
    const items = this.#items();
    const next = items[Math.min(this.#held.index, items.length - 1)];
    this.#held = null;
    if (document.activeElement === document.body) next?.focus();
  }

  #items(): HTMLElement[] {
    return Array.from(this.#host.querySelectorAll<HTMLElement>('[data-item]'));
  }
}
