import { Component, computed, input } from '@angular/core';
import { DiffLines } from './diff-lines.ts';
import { diffRows } from './diff-rows.ts';

/** How one text became another, line by line. */
@Component({
  selector: 'cvl-line-diff',
  imports: [DiffLines],
  host: { class: 'block' },
  template: `<cvl-diff-lines [rows]="rows()" />`,
})
export class LineDiffComponent {
  readonly before = input.required<string>();
  readonly after = input.required<string>();
  protected readonly rows = computed(() => diffRows(this.before(), this.after()));
}
