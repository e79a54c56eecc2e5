import { Component, inject } from '@angular/core';
import { Field } from '../ui/controls/field.ts';
import { TextInput } from '../ui/controls/input.ts';
import { Panel } from '../ui/layout/panel.ts';
import { OnboardingState } from './onboarding-state.ts';

@Component({
  selector: 'cvl-profile-step',
  imports: [Field, Panel, TextInput],
  host: { class: 'cvl-ask' },
  template: `
    <h1>What should we call you?</h1>
    <p class="cvl-lead">Your name shows on Home and in the history of the pages you change.</p>
    <div cvlPanel class="cvl-answer">
      <cvl-field label="Your name">
        <input
          cvlInput
          cvlInputSize="lg"
          data-answer
          placeholder="Mara"
          autocomplete="off"
          [value]="state.name()"
          (input)="state.name.set($any($event.target).value)"
        />
      </cvl-field>
    </div>
  `,
})
export class ProfileStepComponent {
  protected readonly state = inject(OnboardingState);
}
