import { Component } from '@angular/core';
import { Icon } from '../ui/icons/icon.ts';
import { Panel } from '../ui/layout/panel.ts';
import { TourText } from './tour-text.ts';

@Component({
  selector: 'cvl-tour-agents-step',
  imports: [Icon, Panel, TourText],
  host: { class: 'cvl-beside' },
  template: `
    <section cvlPanel="flush" class="cvl-tour-agent">
      <header>
        <span class="cvl-avatar" data-size="lg" aria-hidden="true"><cvl-icon name="lucideLibrary" /></span>
        <div>
          <b>Librarian</b>
          <p class="cvl-meta">At 08:00, only on Monday</p>
        </div>
        <span class="cvl-tour-state">ready</span>
      </header>
      <ol>
        @for (row of rows; track row.title) {
          <li>
            <i>{{ $index + 1 }}</i>
            <b><cvl-icon [name]="row.icon" size="14" />{{ row.title }}</b>
            <p class="text-muted-foreground">{{ row.text }}</p>
          </li>
        }
      </ol>
      <footer class="cvl-meta">
        Defined by <span class="font-mono">Team/Agents/Librarian.md</span>, an ordinary page you can rewrite.
      </footer>
    </section>
    <cvl-tour-text tag="02 · Agents" heading="Your AI team">
      Your agents can read everything in your folder, so you don't have to explain your work each time. Whatever they
      write is saved there too, so nothing gets lost in a chat.
    </cvl-tour-text>
  `,
})
export class TourAgentsStepComponent {
  protected readonly rows = [
    { title: 'Agent', icon: 'lucideBrain', text: '“Keeps the workspace linked, tagged and findable.”' },
    {
      title: 'Tools',
      icon: 'lucideFileSearch',
      text: 'Search, read, and propose changes to pages, inside this workspace only.',
    },
    {
      title: 'Review',
      icon: 'lucideGitPullRequestArrow',
      text: 'Every edit arrives as a proposal you apply or reject.',
    },
  ];
}
