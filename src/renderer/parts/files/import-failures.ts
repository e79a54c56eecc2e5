import { Component, input } from '@angular/core';
import type { EngineContract, ResultOf } from '@corvelane/protocol';

export type ImportResult = ResultOf<EngineContract, 'import.run'>;

/** What an import could not bring, and why. */
@Component({
  selector: 'cvl-import-failures',
  template: `
    @if (errors().length) {
      <p class="mt-2">{{ errors().length }} failed:</p>
      <ul class="max-h-30 overflow-y-auto font-mono text-meta" tabindex="0" aria-label="Failed">
        @for (failure of errors(); track failure.path) {
          <li>{{ failure.path }}: {{ failure.message }}</li>
        }
      </ul>
    }
  `,
})
export class ImportFailures {
  readonly errors = input.required<ImportResult['errors']>();
}
