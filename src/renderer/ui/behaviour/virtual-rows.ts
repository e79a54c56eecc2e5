import {
  afterNextRender,
  afterRenderEffect,
  computed,
  DestroyRef,
  Directive,
  ElementRef,
  inject,
  input,
  numberAttribute,
  signal,
} from '@angular/core';

/** The drawn part changes by this many rows at once, and reaches as far past what is visible. */
const BLOCK = 8;

/**
 * Makes room for any number of rows of one height inside a part that scrolls, and has only those drawn that are near:
 * `@for (index of list.shown(); track index)`, each placed by `[style.top.px]="list.topOf(index)"`.
 */
@Directive({
  selector: '[cvlVirtualRows]',
  exportAs: 'cvlVirtualRows',
  host: { class: 'cvl-virtual-rows', '[style.height.px]': 'topOf(count())' },
})
export class VirtualRows {
  readonly count = input.required<number>({ alias: 'cvlVirtualRows' });
  readonly rowHeight = input.required({ transform: numberAttribute });
  /** Rows that stay drawn wherever the list is scrolled to, such as the one with the focus. */
  readonly kept = input<readonly number[]>([]);

  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  readonly #first = signal(0);
  readonly #end = signal(4 * BLOCK);
  #scroller: HTMLElement = this.#host;

  readonly shown = computed(() => {
    const [first, end] = [this.#first(), Math.min(this.#end(), this.count())];
    const outside = this.kept().filter(
      (index) => index >= 0 && index < this.count() && (index < first || index >= end),
    );
    const near = Array.from({ length: Math.max(0, end - first) }, (_, place) => first + place);
    return outside.length ? [...new Set([...near, ...outside])].toSorted((a, b) => a - b) : near;
  });

  constructor() {
    const measure = (): void => this.#measure();
    const sizes = new ResizeObserver(measure);
    afterNextRender(() => {
      this.#scroller = scrollerAround(this.#host);
      this.#scroller.addEventListener('scroll', measure, { passive: true });
      // What stands above the rows moves them without any scrolling.
      for (const element of [this.#scroller, this.#host.parentElement!]) sizes.observe(element);
    });
    afterRenderEffect(() => {
      this.count();
      measure();
    });
    inject(DestroyRef).onDestroy(() => {
      sizes.disconnect();
      this.#scroller.removeEventListener('scroll', measure);
    });
  }

  /**
   * The shown rows with their items, for `track line.item.id`. A loop over the numbers alone keeps each element at its
   * place, whatever it is tracked by, so that the focus would pass to another item when one is put in above.
   */
  shownOf<Item>(items: readonly Item[]): { index: number; item: Item }[] {
    return this.shown().flatMap((index) => (index < items.length ? [{ index, item: items[index]! }] : []));
  }

  topOf(index: number): number {
    return index * this.rowHeight();
  }

  /** Whether a row is drawn among its neighbours, not merely kept. */
  isNear(index: number): boolean {
    return index >= this.#first() && index < this.#end();
  }

  /** How many whole rows there is room for. */
  rowsInView(): number {
    return Math.max(1, Math.floor(this.#scroller.clientHeight / this.rowHeight()));
  }

  /** Scrolls a row into view: no further than needed, or into the middle. */
  reveal(index: number, { centred = false } = {}): void {
    const hidden = this.#scroller.getBoundingClientRect().top - this.#host.getBoundingClientRect().top;
    const above = this.topOf(index) - hidden;
    const below = above + this.rowHeight() - this.#scroller.clientHeight;
    if (centred) this.#scroller.scrollTop += (above + below) / 2;
    else this.#scroller.scrollTop += Math.min(above, 0) || Math.max(below, 0);
    this.#measure();
  }

  #measure(): void {
    const [outer, inner] = [this.#scroller.getBoundingClientRect(), this.#host.getBoundingClientRect()];
    const blockAt = (y: number): number => Math.floor((y - inner.top) / this.rowHeight() / BLOCK);
    this.#first.set(Math.max(0, blockAt(outer.top) - 1) * BLOCK);
    this.#end.set(Math.max(0, blockAt(outer.bottom) + 2) * BLOCK);
  }
}

function scrollerAround(element: HTMLElement): HTMLElement {
  for (let around = element.parentElement; around; around = around.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(around).overflowY)) return around;
  }
  return document.documentElement;
}
