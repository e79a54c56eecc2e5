import { ApplicationRef, Component, computed, inject, input } from '@angular/core';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { Badge } from '../../ui/status/badge.ts';
import { Button } from '../../ui/controls/button.ts';
import { Switch } from '../../ui/controls/choices.ts';
import { DialogService } from '../../ui/overlays/dialog.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Note } from '../../ui/status/note.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { ProviderKeyInput } from '../../parts/providers/provider-key-input.ts';
import { CloudKeyRow } from './cloud-key-row.ts';
import { type ProviderCard, sourceLine } from './provider-cards.ts';
import { ProviderDesk } from './provider-desk.ts';
import { ProviderModelsDialog } from './provider-models-dialog.ts';

@Component({
  selector: 'article[cvlProvider]',
  imports: [Badge, Button, CloudKeyRow, IconButton, Note, ProviderKeyInput, Switch, TextInput, Tooltip],
  hostDirectives: [Panel],
  host: { class: 'cvl-provider', '[attr.data-off]': "isOff() ? '' : null", '[attr.aria-label]': 'card().label' },
  template: `
    <header>
      <div class="min-w-0 grow">
        <h2 class="font-semibold">{{ card().label }}</h2>
        <p class="cvl-meta truncate">{{ card().blurb }}</p>
      </div>
      @if (!card().configured) {
        <span cvlBadge>Not connected</span>
      } @else if (isOff()) {
        <span cvlBadge>Off</span>
      } @else {
        @if (desk.failing().includes(card().id)) {
          <span cvlBadge="destructive">Not working</span>
        } @else {
          <span cvlBadge="success">Connected</span>
        }
        <button
          cvlIconButton="lucideSlidersHorizontal"
          small
          cvlTooltip="Choose which models this workspace offers"
          [attr.aria-label]="'Choose ' + card().label + ' models'"
          (click)="chooseModels()"
        ></button>
      }
      @if (card().configured) {
        <input
          type="checkbox"
          cvlSwitch
          [attr.aria-label]="'Use ' + card().label"
          [checked]="!isOff()"
          (change)="settings.setProviderEnabled(card().id, isOff())"
        />
      }
    </header>
    <p class="cvl-meta cvl-source">{{ source() }}</p>
    @if (card().id === 'custom') {
      <form class="cvl-endpoint" (submit)="$event.preventDefault(); desk.saveEndpoint(card(), address.value)">
        <label for="url-custom">Endpoint</label>
        <input
          #address
          cvlInput
          id="url-custom"
          placeholder="http://localhost:11434/v1"
          [value]="card().baseUrl ?? ''"
        />
        <button cvlButton variant="outline" type="submit" [disabled]="desk.busy() !== null">Save</button>
      </form>
    }
    @if (!card().account && card().source !== 'env') {
      <form class="cvl-secret" (submit)="$event.preventDefault(); desk.save(card())">
        @if (isEditing()) {
          <input [(cvlProviderKey)]="desk.key" placeholder="API key" aria-label="API key" [attr.id]="keyField" />
          <button cvlButton type="submit" [disabled]="desk.busy() !== null || !desk.key().trim()">
            {{ isBusy() ? 'Saving…' : 'Save' }}
          </button>
        }
        <button
          cvlButton
          variant="ghost"
          size="sm"
          [edge]="card().configured || hasKey() ? undefined : 'end'"
          (click)="toggleEditing()"
        >
          {{ isEditing() ? 'Cancel' : hasKey() ? 'Replace the key' : 'Add a key' }}
        </button>
        @if (card().configured) {
          <button
            cvlButton
            variant="ghost"
            size="sm"
            [edge]="hasKey() ? undefined : 'end'"
            [disabled]="desk.busy() !== null"
            (click)="desk.test(card())"
          >
            {{ isBusy() && !isEditing() ? 'Testing…' : 'Test' }}
          </button>
        }
        @if (hasKey()) {
          <button
            cvlButton
            variant="ghost"
            size="sm"
            edge="end"
            class="text-warning"
            [disabled]="desk.busy() !== null"
            (click)="desk.remove(card())"
          >
            Remove
          </button>
        }
      </form>
    }
    @if (note(); as note) {
      <p [cvlNote]="note.tone">{{ note.text }}</p>
    }
    <cvl-cloud-key-row [card]="card()" />
  `,
})
export class ProviderCardComponent {
  readonly card = input.required<ProviderCard>();

  protected readonly desk = inject(ProviderDesk);
  protected readonly settings = inject(SettingsService);
  readonly #dialogs = inject(DialogService);
  readonly #app = inject(ApplicationRef);
  protected readonly keyField = 'provider-key';

  protected readonly isOff = computed(
    () => this.card().configured && this.settings.disabledProviders().includes(this.card().id),
  );
  protected readonly hasKey = computed(() => this.card().source !== 'none');
  protected readonly source = computed(() => sourceLine(this.card(), this.desk.locked()));
  protected readonly isEditing = computed(() => this.desk.editing() === this.card().id);
  protected readonly isBusy = computed(() => this.desk.busy() === this.card().id);
  protected readonly note = computed(() => {
    const note = this.desk.note();
    return note?.id === this.card().id ? note : null;
  });

  protected toggleEditing(): void {
    this.desk.toggleEditing(this.card().id);
    // At once, since the next key may already be the first of the secret.
    this.#app.tick();
    document.getElementById(this.keyField)?.focus();
  }

  protected async chooseModels(): Promise<void> {
    await this.#dialogs.open(ProviderModelsDialog, { context: this.card(), size: 'md' });
    await this.settings.flushNow();
    inBackground('Reading the providers', this.desk.refresh());
  }
}
