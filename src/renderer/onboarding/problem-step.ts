import { Component, inject, output } from '@angular/core';
import { Button } from '../ui/controls/button.ts';
import { FirstTemplate } from './first-template.ts';

/** Says what of the template is missing, when everything else is set up. */
@Component({
  selector: 'cvl-problem-step',
  imports: [Button],
  host: { class: 'cvl-ask' },
  template: `
    @if (chosen.outcome(); as outcome) {
      <div class="cvl-account">
        @if (outcome.error === null || outcome.firstRunFailed) {
          <h1>The first run didn't start</h1>
          <p class="cvl-lead">Your template is installed. You can start the first run from the template page.</p>
        } @else {
          <h1>The template didn't fully install</h1>
          <p class="cvl-lead">
            @if (outcome.total !== null) {
              Installed {{ outcome.written.length }} of {{ outcome.total }}.
            }
            {{ outcome.error }}
          </p>
        }
        <button cvlButton size="lg" variant="outline" (click)="openTemplate.emit()">Open the template page</button>
      </div>
    }
  `,
})
export class ProblemStepComponent {
  readonly openTemplate = output();
  protected readonly chosen = inject(FirstTemplate);
}
