import { Component, input } from '@angular/core';
import { Icon } from '../../ui/icons/icon.ts';

/** One lane of the board: how much is in it, and its cards, which scroll by themselves. */
@Component({
  selector: 'cvl-board-lane',
  imports: [Icon],
  host: { class: 'cvl-lane', role: 'region', '[attr.aria-label]': 'name()' },
  template: `
    <h2><cvl-icon [name]="icon()" size="14" />{{ name() }}<span class="num">{{ count() }}</span></h2>
    <div class="cvl-scroll">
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
}
