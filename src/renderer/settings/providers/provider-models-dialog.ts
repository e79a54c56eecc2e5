import { Component, computed, inject, signal } from '@angular/core';
import { ownEntry, type ProviderModels } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { Badge } from '../../ui/status/badge.ts';
import { Button } from '../../ui/controls/button.ts';
import { Switch } from '../../ui/controls/choices.ts';
import { DIALOG, injectDialog } from '../../ui/overlays/dialog.ts';
import { SettingsRow } from '../../ui/layout/settings.ts';
import { modelHint, offeredIds, withModel } from './offered-models.ts';
import type { ProviderCard } from './provider-cards.ts';

/** Which of a provider's models agents and pickers are offered in this workspace. */
@Component({
  selector: 'cvl-provider-models',
  imports: [Badge, Button, DIALOG, SettingsRow, Switch],
  template: `
    <h2 cvlDialogTitle>{{ card.label }} models</h2>
    <p class="text-muted-foreground">Choose which models are available in this workspace.</p>
    <div class="-mx-1 my-4 max-h-[50vh] overflow-y-auto px-1">
      @for (model of rows(); track model.id) {
        <label cvlSettingsRow>
          <span class="min-w-0">
            <span class="flex items-center gap-2">
              <span class="truncate">{{ model.label }}</span>
              @if (provider()!.recommended.includes(model.id)) {
                <span cvlBadge>Default</span>
              }
            </span>
            <span class="cvl-hint">{{ hint(model) }}</span>
          </span>
          <input
            type="checkbox"
            cvlSwitch
            [attr.aria-label]="'Offer ' + model.label"
            [checked]="on().includes(model.id)"
            (change)="toggle(model.id)"
          />
        </label>
      } @empty {
        <p class="cvl-meta" role="status">
          {{ problem() || (provider() ? 'This provider published no models we can run.' : 'Loading the catalog…') }}
        </p>
      }
    </div>
    <footer cvlPlainFooter>
      <span class="cvl-meta grow">{{ on().length }} of {{ rows().length }} models offered</span>
      @if (chosen()) {
        <button cvlButton variant="outline" (click)="settings.setProviderModels(card.id, null)">
          Use the defaults
        </button>
      }
      <button cvlButton (click)="dialog.close()">Done</button>
    </footer>
  `,
})
export class ProviderModelsDialog {
  protected readonly dialog = injectDialog<ProviderCard>();
  protected readonly card = this.dialog.context;
  protected readonly settings = inject(SettingsService);
  protected readonly hint = modelHint;
  protected readonly provider = signal<ProviderModels | null>(null);
  protected readonly problem = signal('');
  protected readonly chosen = computed(() => ownEntry(this.settings.enabledModels(), this.card.id));
  protected readonly on = computed(() => {
    const provider = this.provider();
    return provider ? offeredIds(provider, this.chosen()) : [];
  });
  protected readonly rows = computed(() => {
    const { models = [], recommended = [] } = this.provider() ?? {};
    const isFirst = ({ id }: { id: string }): boolean => recommended.includes(id);
    return [...models.filter(isFirst), ...models.filter((model) => !isFirst(model))];
  });

  constructor() {
    inject(EngineService)
      .modelChoices()
      .then(
        (all) => {
          const nothing = { providerId: this.card.id, label: this.card.label, models: [], recommended: [] };
          this.provider.set(all.find(({ providerId }) => providerId === this.card.id) ?? nothing);
        },
        (error: unknown) => this.problem.set(errorSentence(error)),
      );
  }

  protected toggle(model: string): void {
    const isOn = this.on().includes(model);
    this.settings.setProviderModels(this.card.id, withModel(this.provider()!, this.chosen(), model, !isOn));
  }
}
