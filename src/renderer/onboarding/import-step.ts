import { Component, computed, inject } from '@angular/core';
import { Button } from '../ui/controls/button.ts';
import { importSourceName } from '../ui/format/labels.ts';
import { Icon } from '../ui/icons/icon.ts';
import { Note } from '../ui/status/note.ts';
import { Panel } from '../ui/layout/panel.ts';
import { OnboardingState } from './onboarding-state.ts';

@Component({
  selector: 'cvl-import-step',
  imports: [Button, Icon, Note, Panel],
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
      @if (state.importResult(); as result) {
        <p cvlNote="success" class="flex items-center gap-1.5">
          <cvl-icon name="lucideCheck" size="14" />Imported {{ result.pages }} pages and {{ result.assets }} other
          files.
        </p>
      }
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
