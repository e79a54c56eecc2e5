import type { InputSignal, Type } from '@angular/core';
import { OfferCardComponent } from './offer-card.ts';
import { SettingsCardComponent } from './settings-card.ts';
import type { CardKind, CardOf } from './transcript-card.ts';
import {
  ChangeCardComponent,
  HandedOffCardComponent,
  HandOffCardComponent,
  QuestionInChatComponent,
} from './waiting-cards.ts';

/** A card has its subject as its one input, and may inject `CHAT`. The transcript frames and places it. */
interface CardComponent<Kind extends CardKind> {
  readonly card: InputSignal<CardOf<Kind>>;
}

/** The component of each card, one line each. */
export const CARDS: { readonly [Kind in CardKind]: Type<CardComponent<Kind>> } = {
  change: ChangeCardComponent,
  'hand-off': HandOffCardComponent,
  'handed-off': HandedOffCardComponent,
  question: QuestionInChatComponent,
  settings: SettingsCardComponent,
  offer: OfferCardComponent,
};
