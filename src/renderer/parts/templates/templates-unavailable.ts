import { Component, inject } from '@angular/core';
import { Button } from '../../ui/controls/button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { EmptyState } from '../../ui/status/empty-state.ts';
import { TemplatesService } from './templates-service.ts';

/** Stands where the catalogue would be. */
@Component({
  selector: 'cvl-templates-unavailable',
  imports: [Button, EmptyState, Icon],
  template: `
    <div cvlEmptyState role="status">
      <cvl-icon name="lucideCloudOff" size="24" />
      Templates could not be loaded. Check your connection and try again.
      <button cvlButton variant="outline" size="sm" (click)="templates.retry()">Try again</button>
    </div>
  `,
})
export class TemplatesUnavailableComponent {
  protected readonly templates = inject(TemplatesService);
}
