import { booleanAttribute, Component, DestroyRef, inject, input } from '@angular/core';
import { ProgramCardComponent } from './program-card.ts';
import { ProgramDesk } from './program-desk.ts';

/** The agent programs of other makers, which run on subscriptions that the person has there. */
@Component({
  selector: 'cvl-plan-agents',
  imports: [ProgramCardComponent],
  host: { class: 'cvl-programs' },
  template: `
    <header>
      @if (!compact()) {
        <h2 class="font-semibold">Experimental</h2>
      }
      <p class="cvl-meta">
        Use your Claude, ChatGPT or SuperGrok subscription. The vendor's program runs on this computer and handles the
        sign-in.
      </p>
    </header>
    @for (card of desk.cards(); track card.id) {
      <article cvlProgram [card]="card"></article>
    }
  `,
})
export class PlanAgentsComponent {
  readonly compact = input(false, { transform: booleanAttribute });
  protected readonly desk = inject(ProgramDesk);

  constructor() {
    inject(DestroyRef).onDestroy(this.desk.show());
  }
}
