import { Component, computed, inject } from '@angular/core';
import { Button } from '../../ui/controls/button.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { UpdatesService } from './updates-service.ts';

const LABELS = {
  available: 'Update available',
  downloading: 'Downloading update',
  ready: 'Restart to update',
};
const NEWS = 'A new version of Corvelane is available';

/** Offers the newer version in the header, and installs it. */
@Component({
  selector: 'cvl-update-pill',
  imports: [Button, Icon, Tooltip],
  host: { class: 'contents' },
  template: `
    @if (updates.pill(); as pill) {
      <button
        cvlButton
        variant="outline"
        size="sm"
        [cvlTooltip]="tooltip()"
        [attr.aria-disabled]="pill === 'downloading' || null"
        (click)="choose()"
      >
        @switch (pill) {
          @case ('available') {
            <cvl-icon name="lucideDownload" size="12" />
          }
          @case ('downloading') {
            <i class="cvl-spinner"></i>
          }
          @case ('ready') {
            <cvl-icon name="lucideRefreshCw" size="12" />
          }
        }
        {{ label() }}
      </button>
    }
    <span class="sr-only" aria-live="polite">{{ label() }}</span>
  `,
})
export class UpdatePillComponent {
  protected readonly updates = inject(UpdatesService);
  protected readonly label = computed(() => {
    const pill = this.updates.pill();
    return pill ? LABELS[pill] : '';
  });
  protected readonly tooltip = computed(() => {
    const version = this.updates.version();
    return version ? `Corvelane ${version}` : NEWS;
  });

  protected choose(): void {
    const pill = this.updates.pill();
    if (pill === 'available') this.updates.engage();
    if (pill === 'ready') this.updates.install();
  }
}
