import { Component, computed, effect, inject, signal, untracked } from '@angular/core';
import { AccountService } from '../../app/account/account-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { ModelPickerComponent } from '../../parts/chat/composer/model-picker.ts';
import { PlanAgentsComponent } from '../../parts/programs/plan-agents.ts';
import { Button } from '../../ui/controls/button.ts';
import { Note } from '../../ui/status/note.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { SettingsHeaderComponent, SettingsSectionComponent } from '../../ui/layout/settings.ts';
import { Approvals } from './approvals.ts';
import { ProviderCardComponent } from './provider-card.ts';
import { ProviderDesk } from './provider-desk.ts';

@Component({
  selector: 'cvl-providers-settings',
  imports: [
    Approvals,
    Button,
    ModelPickerComponent,
    Note,
    PlanAgentsComponent,
    ProviderCardComponent,
    SettingsHeaderComponent,
    SettingsSectionComponent,
  ],
  providers: [ProviderDesk],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header
      title="AI providers"
      description="Agents use Corvelane AI, or a provider you add a key for. Keys stay on this computer."
    />
    <cvl-settings-section title="Default model" description="For agents that do not set their own.">
      <cvl-model-picker
        sectionActions
        class="w-58 flex-none"
        emptyLabel="No workspace default"
        emptyTriggerLabel="No workspace default"
        [value]="settings.defaultModel()"
        (valueChange)="settings.setDefaultModel($event)"
      />
    </cvl-settings-section>
    @if (problem(); as problem) {
      <p cvlNote="error">{{ problem }}</p>
    }
    @if (desk.locked()) {
      <p cvlNote class="flex items-center gap-3">
        The keychain of this computer is locked, and so are the keys in it.
        <button cvlButton variant="outline" size="sm" (click)="openKeychain()">Unlock</button>
      </p>
    }
    @for (card of desk.cards(); track card.id) {
      <article cvlProvider [card]="card"></article>
    }
    @if (!desk.canPersist() && !desk.locked()) {
      <p class="cvl-meta">
        No keychain on this computer, so a key lasts until the app closes. Set the provider's environment variable to
        keep one.
      </p>
    }
    <cvl-plan-agents />
    <cvl-approvals />
  `,
})
export class ProvidersSettings {
  protected readonly desk = inject(ProviderDesk);
  protected readonly settings = inject(SettingsService);
  protected readonly problem = signal('');

  constructor() {
    // Who signs in or out has one provider more or less.
    const { user } = inject(AccountService);
    const userId = computed(() => user()?.id);
    effect(() => {
      userId();
      untracked(() => this.#tell(this.desk.refresh()));
    });
  }

  protected openKeychain(): void {
    this.#tell(this.desk.openKeychain());
  }

  #tell(work: Promise<void>): void {
    work.catch((error: unknown) => this.problem.set(errorSentence(error)));
  }
}
