import { NgComponentOutlet } from '@angular/common';
import { Component, computed, input, type Type } from '@angular/core';
import { CARDS } from './cards-table.ts';
import { type TranscriptCard, waitsForPerson } from './transcript-card.ts';

/** A card in its frame, marked so that what waits for the person can be found. */
@Component({
  selector: 'cvl-card-frame',
  imports: [NgComponentOutlet],
  host: { class: 'cvl-review', '[attr.data-review]': 'waits() ? card().id : null' },
  template: `<ng-container *ngComponentOutlet="component(); inputs: { card: card() }" />`,
})
export class CardFrame {
  readonly card = input.required<TranscriptCard>();
  protected readonly component = computed((): Type<unknown> | null => CARDS[this.card().kind]);
  protected readonly waits = computed(() => waitsForPerson(this.card()));
}
