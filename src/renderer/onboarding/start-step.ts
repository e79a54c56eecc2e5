import { Component, inject, output } from '@angular/core';
import { Icon } from '../ui/icons/icon.ts';
import { OnboardingState } from './onboarding-state.ts';
import type { StartChoice } from './steps.ts';

interface StartCard {
  choice: StartChoice;
  icon: string;
  title: string;
  body: string;
}

@Component({
  selector: 'cvl-start-step',
  imports: [Icon],
  host: { class: 'cvl-ask' },
  template: `
    <h1>How would you like to start?</h1>
    @if (state.folderHasNotes()) {
      <p class="cvl-lead">
        This folder already has notes in it. Whichever option you choose, they stay where they are.
      </p>
    }
    <div class="cvl-start-cards">
      @for (card of cards; track card.choice) {
        <button type="button" class="cvl-card" [attr.data-start]="card.choice" (click)="chosen.emit(card.choice)">
          <cvl-icon [name]="card.icon" />
          <b>{{ card.title }}</b>
          <span class="text-muted-foreground">{{ card.body }}</span>
        </button>
      }
    </div>
  `,
})
export class StartStepComponent {
  readonly chosen = output<StartChoice>();
  protected readonly state = inject(OnboardingState);
  protected readonly cards: readonly StartCard[] = [
    {
      choice: 'template',
      icon: 'lucideLayoutTemplate',
      title: 'From a template',
      body: 'A workspace set up for one kind of work, like a job search or a product team, with its agents already in place.',
    },
    {
      choice: 'notes',
      icon: 'lucideFolderInput',
      title: 'With my notes',
      body: 'Bring in an Obsidian vault, a Logseq graph, a Notion export or a folder of notes.',
    },
    {
      choice: 'empty',
      icon: 'lucideFile',
      title: 'Empty',
      body: 'A blank workspace. The assistant can set it up with you.',
    },
  ];
}
