import type { InputSignal, Type } from '@angular/core';
import { OfferCardComponent } from './offer-card.ts';
import { SettingsCardComponent } from './settings-card.ts';
import { RunRemedyComponent } from './run-remedy.ts';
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

/** The component of each card, one line each; null for one that is still to come. */
export const CARDS: { readonly [Kind in CardKind]: Type<CardComponent<Kind>> | null } = {
  change: ChangeCardComponent,
  'hand-off': HandOffCardComponent,
  'handed-off': HandedOffCardComponent,
  question: QuestionInChatComponent,
  settings: SettingsCardComponent,
  offer: OfferCardComponent,
};

/**
 * Says below the conversation why its last run ended badly or why nothing was sent. Its inputs: run, threadId, agentId,
 * sendError, sendErrorCode.
 */
export const REMEDY: Type<unknown> | null = RunRemedyComponent;
