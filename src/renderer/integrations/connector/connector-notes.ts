import { Component, computed, inject, input, linkedSignal, signal, untracked } from '@angular/core';
import type { Connector } from '@corvelane/protocol';
import { z } from '@corvelane/protocol/util/schema';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { Button } from '../../ui/controls/button.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { SettingsSectionComponent } from '../../ui/layout/settings.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { connectorChanges } from '../connector-changes.ts';

/** What every agent that uses the connector reads. A text that is not saved is still here when somebody comes back. */
@Component({
  selector: 'cvl-connector-notes',
  imports: [Button, SettingsSectionComponent, TextInput],
  template: `
    <cvl-settings-section title="Notes for agents" description="Every agent using this connector sees this.">
      <textarea
        cvlInput
        rows="4"
        placeholder="How agents should use this connector…"
        aria-label="Notes for agents"
        [value]="draft() ?? connector().notes"
        (input)="edit($any($event.target).value)"
      ></textarea>
      <footer class="mt-3 flex items-center gap-2">
        <button cvlButton variant="secondary" [disabled]="draft() === null || saving()" (click)="save()">
          {{ saving() ? 'Saving…' : 'Save' }}
        </button>
        @if (draft() !== null) {
          <button cvlButton variant="ghost" (click)="discard()">Discard</button>
        }
        <span class="cvl-meta" role="status">{{ saved() ? 'Saved.' : '' }}</span>
      </footer>
    </cvl-settings-section>
  `,
})
export class ConnectorNotes {
  readonly connector = input.required<Connector>();

  readonly #engine = inject(EngineService);
  readonly #changes = connectorChanges(this.#engine);
  readonly #toast = inject(ToastService);
  readonly #id = computed(() => this.connector().id);
  readonly #kept = computed(() => {
    const name = `connector-notes:${this.#id()}`;
    return untracked(() => this.#engine.keptForm(name, z.string()));
  });
  /** Null while nothing was changed. */
  protected readonly draft = linkedSignal(() => this.#kept().left);
  protected readonly saving = signal(false);
  protected readonly saved = signal(false);

  protected edit(text: string): void {
    this.draft.set(text);
    this.saved.set(false);
    this.#kept().keep(text);
  }

  protected discard(): void {
    this.draft.set(null);
    this.#kept().drop();
  }

  protected async save(): Promise<void> {
    const notes = this.draft();
    if (notes === null || this.saving()) return;
    await attempt({ told: this.#toast, busy: this.saving }, async () => {
      await this.#changes.updateConnector(this.#id(), { notes });
      await this.#engine.refreshConnectorDetail(this.#id());
      if (this.draft() !== notes) return; // typed on meanwhile
      this.discard();
      this.saved.set(true);
    });
  }
}
