import { Component, inject, input } from '@angular/core';
import type { BacklinkHit } from '@corvelane/protocol';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';

/** The pages that lead here. */
@Component({
  selector: 'cvl-backlinks',
  host: { class: 'block' },
  template: `
    <h3 class="cvl-panel-heading">Backlinks ({{ backlinks().length }})</h3>
    @for (link of backlinks(); track $index) {
      <button class="cvl-panel-item" (click)="ui.open(link.fromPath)">
        <span class="cvl-label">{{ link.fromPath }}</span>
        @if (link.snippet) {
          <span class="cvl-meta line-clamp-2">{{ link.snippet }}</span>
        }
      </button>
    } @empty {
      <p class="text-muted-foreground">No pages link here yet.</p>
    }
  `,
})
export class Backlinks {
  readonly backlinks = input.required<readonly BacklinkHit[]>();
  protected readonly ui = inject(UiStateService);
}
