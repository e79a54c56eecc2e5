import { Component, inject, input, output } from '@angular/core';
import { Button } from '../ui/controls/button.ts';
import { Checkbox } from '../ui/controls/choices.ts';
import { Icon } from '../ui/icons/icon.ts';
import { Panel } from '../ui/layout/panel.ts';
import { OnboardingState } from './onboarding-state.ts';

@Component({
  selector: 'cvl-welcome-step',
  imports: [Button, Checkbox, Icon, Panel],
  host: { class: 'cvl-beside' },
  template: `
    <section cvlPanel class="cvl-entry">
      <header>
        <svg class="cvl-brand-mark" viewBox="0 0 48 48" role="img" aria-label="Corvelane mark">
          <path data-part="beak" d="M36 11l11 6.5-10 3.5z" />
          <path data-part="bird" d="M3 42C4 21 14 7 29 7a10 10 0 0 1 10 10C39 32 26 42 3 42z" />
          <path data-part="wing" d="M11 37c1-12 8-18 18-18 0 11-7 17-18 18z" />
          <circle data-part="eye" cx="31" cy="14.5" r="1.8" />
        </svg>
        <b>corvelane</b><span>kor-vuh-layn</span>
      </header>
      <ol>
        @for (sense of senses; track sense.tag; let index = $index) {
          <li>
            <i>{{ index + 1 }}.</i>
            <p><small class="cvl-tag">{{ sense.tag }}</small>{{ sense.meaning }}</p>
            <q>{{ sense.example }}</q>
          </li>
        }
      </ol>
    </section>
    <section>
      <h1>Welcome to Corvelane</h1>
      <p class="cvl-lead">
        Let's get your workspace ready. You'll pick a folder for your files, choose how you'd like to start, and connect
        the AI your agents will use.
      </p>
      <button cvlButton size="lg" [disabled]="busy()" (click)="start.emit()">
        Get started<cvl-icon name="lucideArrowRight" size="14" />
      </button>
      <div class="cvl-choice">
        <input
          type="checkbox"
          cvlCheckbox
          id="onboarding-diagnostics"
          aria-describedby="onboarding-diagnostics-later"
          [checked]="state.sendDiagnostics()"
          (change)="state.answerDiagnostics($any($event.target).checked)"
        />
        <label for="onboarding-diagnostics">Send crash reports, session replays and anonymous usage statistics</label>
        <span class="cvl-meta" id="onboarding-diagnostics-later">
          You can change this later in Settings → Privacy.
        </span>
      </div>
    </section>
  `,
})
export class WelcomeStepComponent {
  readonly busy = input(false);
  readonly start = output();
  protected readonly state = inject(OnboardingState);
  protected readonly senses = [
    {
      tag: 'Noun',
      meaning: 'The straight way a crow flies back to something it hid last autumn.',
      example: 'No idea how I found the keys. I took the corvelane.',
    },
    {
      tag: 'Team',
      meaning: "A knowledge base kept as files on every teammate's own computer.",
      example: 'No signal on the train, so I read the corvelane.',
    },
    {
      tag: 'Software',
      meaning: 'A knowledge base where AI agents read what you know and do the work you hand them.',
      example: 'I gave the corvelane the launch and went to lunch.',
    },
  ];
}
