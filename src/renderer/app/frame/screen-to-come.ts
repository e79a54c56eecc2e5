import { Component, input } from '@angular/core';
import { EmptyState } from '../../ui/status/empty-state.ts';
import { Icon } from '../../ui/icons/icon.ts';

/** Stands where a screen is still being built. */
@Component({
  selector: 'cvl-screen-to-come',
  imports: [EmptyState, Icon],
  template: `<div cvlEmptyState><cvl-icon [name]="icon()" size="24" />This screen is still being built.</div>`,
})
export class ScreenToCome {
  readonly icon = input.required<string>();
}
