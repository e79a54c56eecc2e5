import { Component, input } from '@angular/core';
import type { DiffRow } from './diff-rows.ts';

@Component({
  selector: 'cvl-diff-lines',
  host: { class: 'cvl-diff' },
  template: `
    @for (row of rows(); track $index) {
      @switch (row.kind) {
        @case ('add') {
          <ins>{{ row.text }}</ins>
        }
        @case ('remove') {
          <del>{{ row.text }}</del>
        }
        @default {
          <span>{{ row.text }}</span>
        }
      }
    }
  `,
})
export class DiffLines {
  readonly rows = input.required<readonly DiffRow[]>();
}
