import { Component, input, output } from '@angular/core';
import { Button } from '../../ui/controls/button.ts';
import { EmptyState } from '../../ui/status/empty-state.ts';
import { Icon } from '../../ui/icons/icon.ts';

/** Stands in for a file's content until it is there, or because it cannot be. */
@Component({
  selector: 'cvl-file-waiting',
  imports: [Button, EmptyState, Icon],
  host: { class: 'block h-full' },
  template: `
    @if (failed()) {
      <div cvlEmptyState role="alert">
        <cvl-icon name="lucideTriangleAlert" size="24" />This file could not be opened. {{ reason() }}
        <button cvlButton variant="outline" (click)="openExternally.emit()">Open in default app</button>
      </div>
    } @else {
      <div cvlEmptyState role="status"><span class="cvl-spinner"></span>Loading…</div>
    }
  `,
})
export class FileWaiting {
  readonly failed = input(false);
  /** In a sentence of its own, where it is known. */
  readonly reason = input('');
  readonly openExternally = output();
}
