import { afterRenderEffect, Component, type ElementRef, input, signal, viewChild } from '@angular/core';
import { Icon } from '../../ui/icons/icon.ts';

/** So many more cards are drawn at once. */
const BLOCK = 8;

/**
 * One lane of the board: how much is in it, and its cards, which scroll by themselves. Those far below are drawn when
 * the person comes near them: `@for (task of lane.near(tasks); …)`, with what stands above them as the second list.
 */
@Component({
  selector: 'cvl-board-lane',
  imports: [Icon],
  host: { class: 'cvl-lane', role: 'region', '[attr.aria-label]': 'name()' },
  template: `
    <h2><cvl-icon [name]="icon()" size="14" />{{ name() }}<span class="num">{{ count() }}</span></h2>
    <div #cards class="cvl-scroll" (scroll)="drawMore()">
      @if (count() === 0) {
        <p class="cvl-meta">{{ empty() }}</p>
      }
      <ng-content />
    </div>
  `,
})
export class BoardLane {
  readonly icon = input.required<string>();
  readonly name = input.required<string>();
  /** What an empty lane says. */
  readonly empty = input.required<string>();
  readonly count = input.required<number>();

  readonly #drawn = signal(BLOCK);
  protected readonly cards = viewChild.required<ElementRef<HTMLElement>>('cards');

  constructor() {
    afterRenderEffect(() => this.drawMore());
  }

  near<Item>(items: readonly Item[], above: readonly unknown[] = []): readonly Item[] {
    return items.slice(0, Math.max(0, this.#drawn() - above.length));
  }

  protected drawMore(): void {
    if (this.#drawn() >= this.count()) return;
    const { scrollTop, scrollHeight, clientHeight } = this.cards().nativeElement;
    if (scrollHeight < scrollTop + 3 * clientHeight) this.#drawn.update((drawn) => drawn + BLOCK);
  }
}
