import { NgComponentOutlet } from '@angular/common';
import { Component, computed, input, type Type } from '@angular/core';
import { CARDS } from './cards-table.ts';
import { type CardKind, type TranscriptCard, waitsForPerson } from './transcript-card.ts';

const NAMES: Readonly<Partial<Record<CardKind, string>>> = {
  change: 'Proposed change',
  'hand-off': 'Work to hand over',
  question: 'Question',
  offer: 'Offer',
};

/** A card in its frame, marked so that what waits for the person can be found. */
@Component({
  selector: 'cvl-card-frame',
  imports: [NgComponentOutlet],
  host: {
    class: 'cvl-review',
    '[attr.data-review]': 'waits() ? card().id : null',
    '[attr.data-item]': "waits() ? '' : null",
    '[attr.tabindex]': 'waits() ? -1 : null',
    '[attr.role]': "waits() ? 'group' : null",
    '[attr.aria-label]': 'waits() ? names[card().kind] : null',
  },
  template: `<ng-container *ngComponentOutlet="component(); inputs: { card: card() }" />`,
})
export class CardFrame {
  readonly card = input.required<TranscriptCard>();
  protected readonly component = computed((): Type<unknown> => CARDS[this.card().kind]);
  protected readonly names = NAMES;
  protected readonly waits = computed(() => waitsForPerson(this.card()));
}
