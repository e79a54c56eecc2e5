import { Component, inject } from '@angular/core';
import { ImportFailures } from '../parts/files/import-failures.ts';
import { Icon } from '../ui/icons/icon.ts';
import { Note } from '../ui/status/note.ts';
import { OnboardingState } from './onboarding-state.ts';

/** What the last import brought. */
@Component({
  selector: 'cvl-import-outcome',
  imports: [Icon, ImportFailures, Note],
  host: { class: 'contents' },
  template: `
    @if (state.importResult(); as result) {
      <p cvlNote="success" class="flex items-center gap-1.5">
        <cvl-icon name="lucideCheck" size="14" />Imported {{ result.pages }} pages and {{ result.assets }} other files.
      </p>
      <cvl-import-failures [errors]="result.errors" />
    }
  `,
})
export class ImportOutcome {
  protected readonly state = inject(OnboardingState);
}
