import { Component, input } from '@angular/core';
import type { DiffRow } from './diff-rows.ts';

const MARKS = { add: '+', remove: '-', context: ' ' };

@Component({
  selector: 'cvl-diff-lines',
  host: { class: 'cvl-diff' },
  template: `
    @for (row of rows(); track $index) {
      <span [attr.data-kind]="row.kind">{{ marks[row.kind] + ' ' + row.text }}</span>
    }
  `,
})
export class DiffLines {
  readonly rows = input.required<readonly DiffRow[]>();
  protected readonly marks = MARKS;
}
