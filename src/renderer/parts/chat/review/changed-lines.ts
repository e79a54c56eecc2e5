import { Component, input } from '@angular/core';
import type { ChangeRow } from './change-diff.ts';

/** Lines of a change below each other, the old one before the one that takes its place. */
@Component({
  selector: 'cvl-changed-lines',
  host: { class: 'cvl-diff' },
  template: `
    @for (row of rows(); track $index) {
      @if (row.kind === 'context') {
        <span>{{ row.left }}</span>
      } @else {
        @if (row.left !== null) {
          <del>{{ row.left }}</del>
        }
        @if (row.right !== null) {
          <ins>{{ row.right }}</ins>
        }
      }
    }
  `,
})
export class ChangedLines {
  readonly rows = input.required<readonly ChangeRow[]>();
}
