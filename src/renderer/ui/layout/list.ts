import { Directive, inject, input, output } from '@angular/core';

/** Lets a focusable card or row answer to Enter and Space, but not what stands inside it. */
@Directive({ selector: '[cvlCardActivate]', host: { '(keydown)': 'onKey($event)' } })
export class CardActivate {
  readonly activate = output();

  protected onKey(event: KeyboardEvent): void {
    if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return;
    event.preventDefault();
    this.activate.emit();
  }
}

/** A row that opens something. */
@Directive({
  selector: '[cvlListRow]',
  hostDirectives: [CardActivate],
  host: { class: 'cvl-item cvl-list-row', role: 'button', tabindex: '0', '(click)': 'open.emit()' },
})
export class ListRow {
  readonly open = output();

  constructor() {
    inject(CardActivate).activate.subscribe(() => this.open.emit());
  }
}

const LIST_META_WIDTHS = { age: '3.5rem', count: '6rem', moment: '8rem', schedule: '12.5rem' } as const;

/** A column of a list's rows, as wide in each of them. */
@Directive({ selector: '[cvlListMeta]', host: { class: 'cvl-list-meta', '[style.width]': 'widths[kind()]' } })
export class ListMeta {
  readonly kind = input.required<keyof typeof LIST_META_WIDTHS>({ alias: 'cvlListMeta' });
  protected readonly widths = LIST_META_WIDTHS;
}

/** The line above a list: what it holds at one end, what can be done at the other. */
@Directive({ selector: '[cvlListToolbar]', host: { class: 'cvl-list-toolbar' } })
export class ListToolbar {}

/** How much a list holds, its figure in bold. */
@Directive({ selector: '[cvlListCount]', host: { class: 'cvl-list-count' } })
export class ListCount {}

export const LIST = [CardActivate, ListRow, ListMeta, ListToolbar, ListCount] as const;
