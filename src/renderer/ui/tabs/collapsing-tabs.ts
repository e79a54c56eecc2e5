/*
 * Decides whether a strip of tabs has room for its labels and marks it as collapsed if not. It
 * measures when the strip changes size and when the list of tabs changes, and it scrolls the
 * selected tab into view.
 */
import { afterRenderEffect, DestroyRef, Directive, ElementRef, inject, input, signal } from '@angular/core';

/** A strip of tabs that shows icons alone while it is too narrow: labels of class `cvl-tab-label` go. */
@Directive({
  selector: '[cvlCollapsingTabs]',
  exportAs: 'cvlCollapsingTabs',
  host: { class: 'cvl-collapsing-tabs' },
})
export class CollapsingTabs {
  readonly tabs = input.required<readonly unknown[]>({ alias: 'cvlCollapsingTabs' });
  readonly activeTab = input<unknown>();
  /** The tabs then need tooltips. */
  readonly collapsed = signal(false);
  readonly #strip = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  constructor() {
    const observer = new ResizeObserver(() => this.#measure());
    observer.observe(this.#strip);
    inject(DestroyRef).onDestroy(() => observer.disconnect());
    afterRenderEffect(() => {
      // Read only so that the effect depends on it; the observer sees the strip's own size, not a
      // change in its contents.
      this.tabs();
      this.#measure();
    });
    afterRenderEffect(() => {
      this.activeTab();
      const selected = this.#strip.querySelector('[role="tab"][aria-selected="true"]');
      selected?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    });
  }

  #measure(): void {
    const { dataset, clientWidth } = this.#strip;
    // A strip that is not laid out has no width, so the last state is kept.
    if (clientWidth === 0) return;
    // Measured with the labels back in place, or a collapsed strip would seem to fit and flip back
    // and forth. With a width of 300, content of 301 still fits and 302 collapses.
    delete dataset['collapsed'];
    const isTooNarrow = this.#strip.scrollWidth > clientWidth + 1;
    if (isTooNarrow) dataset['collapsed'] = 'true';
    this.collapsed.set(isTooNarrow);
  }
}
