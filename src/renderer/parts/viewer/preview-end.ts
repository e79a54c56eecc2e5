import { Component, input, output } from '@angular/core';
import { Button } from '../../ui/controls/button.ts';

/** Says below a preview that the file goes on. */
@Component({
  selector: 'cvl-preview-end',
  imports: [Button],
  host: { class: 'flex items-center gap-2 text-meta text-muted-foreground' },
  template: `
    This preview stops at {{ at() }}.
    <button cvlButton variant="outline" size="sm" (click)="openExternally.emit()">Open the whole file</button>
  `,
})
export class PreviewEnd {
  readonly at = input.required<string>();
  readonly openExternally = output();
}
