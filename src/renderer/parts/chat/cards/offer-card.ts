import { Component, computed, inject, input, signal } from '@angular/core';
import type { OfferAnswer } from '@corvelane/protocol';
import { EngineService } from '../../../app/engine/engine-service.ts';
import { errorSentence } from '../../../app/failure-sentences.ts';
import { UiStateService } from '../../../app/navigation/ui-state-service.ts';
import { Button } from '../../../ui/controls/button.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import { ToastService } from '../../../ui/overlays/toast.ts';
import { CHAT } from '../chat-around.ts';
import { offerQuestion } from './open-offer.ts';
import type { CardOf } from './transcript-card.ts';

/** An agent drafted an agent or a skill, and asks whether to set it up. */
@Component({
  selector: 'cvl-offer-card',
  imports: [Button, Icon],
  host: { class: 'grid gap-2' },
  template: `
    <p class="flex gap-2"><cvl-icon class="mt-0.5" name="lucideSparkles" size="14" /><b>{{ line() }}</b></p>
    <div class="flex gap-2">
      <button cvlButton [disabled]="busy()" (click)="answer('yes')">Set it up</button>
      <button cvlButton variant="ghost" [disabled]="busy()" (click)="answer('no')">Not now</button>
    </div>
  `,
})
export class OfferCardComponent {
  readonly card = input.required<CardOf<'offer'>>();
  readonly #engine = inject(EngineService);
  readonly #ui = inject(UiStateService);
  readonly #toast = inject(ToastService);
  readonly #chat = inject(CHAT);
  protected readonly busy = signal(false);
  protected readonly line = computed(() => offerQuestion(this.card().offer, this.#engine.personas()));

  protected async answer(answer: OfferAnswer): Promise<void> {
    if (this.busy()) return;
    this.busy.set(true);
    const { offer } = this.card();
    const place = { threadId: this.#chat.threadId(), messageId: offer.messageId };
    try {
      await this.#engine.resolveOffer(place.threadId, place.messageId, answer);
    } catch (error) {
      this.busy.set(false);
      this.#toast.error(errorSentence(error));
      return;
    }
    if (answer === 'no') return;
    // The editor tells the conversation what was made of the draft.
    if (offer.kind === 'agent') await this.#ui.openAgentDraft(offer.draft, place);
    else await this.#ui.openSkillDraft(offer.draft, place);
  }
}
