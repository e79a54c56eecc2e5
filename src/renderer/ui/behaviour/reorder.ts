import { LiveAnnouncer } from '@angular/cdk/a11y';
import { CdkDrag, CdkDragHandle, CdkDropList } from '@angular/cdk/drag-drop';
import { ApplicationRef, contentChildren, Directive, ElementRef, inject, output } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';

export interface Reordered {
  previousIndex: number;
  currentIndex: number;
}

/**
 * A list whose rows can be put in another order, by dragging their handle or with the arrow keys on it.
 * The owner moves the row; a row dropped on its own place is not reported.
 */
@Directive({
  selector: '[cvlReorder]',
  hostDirectives: [CdkDropList],
  host: { class: 'cvl-reorder' },
})
export class Reorder {
  readonly reordered = output<Reordered>();
  private readonly items = contentChildren<ReorderItem>(ReorderItem, { descendants: true });
  readonly #announcer = inject(LiveAnnouncer);

  constructor() {
    const list = inject(CdkDropList);
    list.lockAxis = 'y';
    list.dropped.pipe(takeUntilDestroyed()).subscribe((drop) => this.#report(drop.previousIndex, drop.currentIndex));
  }

  move(item: ReorderItem, by: -1 | 1): void {
    const from = this.items().indexOf(item);
    const to = from + by;
    if (!this.items()[to]) return;
    this.#report(from, to);
    void this.#announcer.announce(`Moved to place ${to + 1} of ${this.items().length}`);
  }

  #report(previousIndex: number, currentIndex: number): void {
    if (previousIndex !== currentIndex) this.reordered.emit({ previousIndex, currentIndex });
  }
}

@Directive({ selector: '[cvlReorderItem]', hostDirectives: [CdkDrag], host: { class: 'cvl-reorder-item' } })
export class ReorderItem {}

/** The only part of a row that starts a drag. */
@Directive({
  selector: 'button[cvlReorderHandle]',
  hostDirectives: [CdkDragHandle],
  host: { class: 'cvl-reorder-handle', type: 'button', '(keydown)': 'onKey($event)' },
})
export class ReorderHandle {
  readonly #list = inject(Reorder);
  readonly #item = inject(ReorderItem);
  readonly #host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  readonly #app = inject(ApplicationRef);

  protected onKey(event: KeyboardEvent): void {
    const by = ({ ArrowUp: -1, ArrowDown: 1 } as const)[event.key as 'ArrowUp'];
    if (!by) return;
    event.preventDefault();
    this.#list.move(this.#item, by);
    // At once, so that a held key counts from the new place; a row that is put elsewhere loses the focus.
    this.#app.tick();
    this.#host.focus();
  }
}

export const REORDER = [Reorder, ReorderItem, ReorderHandle] as const;
