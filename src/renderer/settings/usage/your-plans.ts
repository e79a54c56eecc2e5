/*
 * Shows a card for each plan that is both installed and signed in, or a hint with a button to the
 * provider settings when there is none. The engine's external state is read live under
 * 'external.changed', filtered here, and rendered by the template.
 */
import { Component, computed, inject } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';
import { liveRead } from '../../app/engine/live-read.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { PlanCardComponent } from './plan-card.ts';

/** The subscriptions of other makers that agents run on here. */
@Component({
  selector: 'cvl-your-plans',
  imports: [PlanCardComponent],
  template: `
    <div class="cvl-plans">
      @for (card of signedIn(); track card.id) {
        <article cvlPlan [card]="card"></article>
      }
    </div>
    @if (signedIn()?.length === 0) {
      <p class="text-muted-foreground">
        Agents can run on your Claude, ChatGPT or SuperGrok subscription.
        <button class="cvl-link" (click)="ui.openSettings('providers')">Set it up in AI providers</button>
      </p>
    }
  `,
})
export class YourPlansComponent {
  protected readonly ui = inject(UiStateService);
  readonly #engine = inject(EngineService);
  readonly #cards = liveRead(() => this.#engine.externalState(), ['external.changed']);
  /**
   * Stays undefined while #cards holds nothing, which differs from an empty list: the hint needs a
   * length of exactly 0, so it does not show before there is an answer.
   */
  protected readonly signedIn = computed(() => this.#cards()?.filter((card) => card.installed && card.signedIn));
}
