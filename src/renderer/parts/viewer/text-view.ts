import { Component, input, output } from '@angular/core';
import { PreviewEnd } from './preview-end.ts';
import type { ReadText } from './read-file.ts';

@Component({
  selector: 'cvl-text-view',
  imports: [PreviewEnd],
  host: { class: 'cvl-scroll block h-full px-4 py-3', tabindex: '0' },
  template: `
    <pre class="cvl-file-text" [style.zoom]="zoom()">{{ content().text }}</pre>
    @if (content().truncated) {
      <cvl-preview-end class="mt-4" at="512 KB" (openExternally)="openExternally.emit()" />
    }
  `,
})
export class TextView {
  readonly content = input.required<ReadText>();
  readonly zoom = input(1);
  readonly openExternally = output();
}
