import { Component, computed, inject, input } from '@angular/core';
import { settingsSectionLabel } from '@corvelane/protocol/model/settings/settings-sections';
import { UiStateService } from '../../../app/navigation/ui-state-service.ts';
import { Button } from '../../../ui/controls/button.ts';
import { Icon } from '../../../ui/icons/icon.ts';
import type { CardOf } from './transcript-card.ts';

/** An agent pointed the person to a page of the settings. */
@Component({
  selector: 'cvl-settings-card',
  imports: [Button, Icon],
  host: { class: 'flex items-center gap-2', '[attr.data-settings-card]': 'card().section' },
  template: `
    <cvl-icon name="lucideSettings" size="14" />
    <span class="cvl-label">Settings → {{ label() }}</span>
    <button cvlButton variant="outline" size="sm" (click)="open()">Open</button>
  `,
})
export class SettingsCardComponent {
  readonly card = input.required<CardOf<'settings'>>();
  protected readonly label = computed(() => settingsSectionLabel(this.card().section));
  readonly #ui = inject(UiStateService);

  protected open(): void {
    void this.#ui.openSettings(this.card().section);
  }
}
