import { Component, input, output } from '@angular/core';
import type { TemplateIndexEntry } from '@corvelane/protocol';
import { TemplateCardBodyComponent } from '../parts/templates/template-card-body.ts';

@Component({
  selector: 'cvl-template-choice',
  imports: [TemplateCardBodyComponent],
  host: { class: 'grid min-w-0' },
  template: `
    <button
      type="button"
      class="cvl-card cvl-template"
      [attr.data-template]="entry().id"
      [attr.aria-pressed]="selected()"
      (click)="picked.emit(entry())"
    >
      <cvl-template-card-body [entry]="entry()" />
    </button>
  `,
})
export class TemplateChoiceComponent {
  readonly entry = input.required<TemplateIndexEntry>();
  readonly selected = input(false);
  readonly picked = output<TemplateIndexEntry>();
}
