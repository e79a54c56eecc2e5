import { Component, computed, inject } from '@angular/core';
import { Button } from '../ui/controls/button.ts';
import { importSourceName } from '../ui/format/labels.ts';
import { Icon } from '../ui/icons/icon.ts';
import { Panel } from '../ui/layout/panel.ts';
import { ImportOutcome } from './import-outcome.ts';
import { OnboardingState } from './onboarding-state.ts';

@Component({
  selector: 'cvl-import-step',
  imports: [Button, Icon, ImportOutcome, Panel],
  host: { class: 'cvl-ask' },
  template: `
    <h1>Which notes should we bring in?</h1>
    <p class="cvl-lead">
      Choose a folder or a .zip file. Corvelane copies your notes in and leaves the originals as they are.
    </p>
    <div cvlPanel class="cvl-answer">
      <button
        cvlButton
        class="justify-self-start"
        [variant]="state.importSource() === null ? 'default' : 'outline'"
        [disabled]="state.busy()"
        (click)="pick()"
      >
        <cvl-icon name="lucideDownload" size="14" />Choose folder or .zip…
      </button>
      @if (state.importSource(); as source) {
        <div>
          <p class="truncate font-mono" [title]="source">{{ source }}</p>
          <p class="cvl-meta" role="status">{{ found() }}</p>
        </div>
      }
      <cvl-import-outcome />
    </div>
  `,
})
export class ImportStepComponent {
  protected readonly state = inject(OnboardingState);
  protected readonly found = computed(() => {
    const kind = this.state.importKind();
    return kind === null ? 'Checking…' : `Found ${importSourceName(kind)}.`;
  });

  protected pick(): void {
    void this.state.pickImport();
  }
}
