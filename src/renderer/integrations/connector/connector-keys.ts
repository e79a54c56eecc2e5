/*
 * Shows a small form for each secret that the connector lists, and stores one at a time over the
 * bridge. Typed text lives in #drafts, while the 'Set' badge follows the names in the engine's
 * connection entry. A save sends the trimmed draft, empties it, tells the parent through temporary
 * how it was stored, rereads the connections and starts a test.
 */
import { Component, computed, inject, input, signal, type WritableSignal } from '@angular/core';
import { type Connector, ownEntry } from '@corvelane/protocol';
import { BRIDGE } from '../../app/bridge.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { ConnectorTestService } from '../../parts/connectors/connector-test-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Badge } from '../../ui/status/badge.ts';
import { Note } from '../../ui/status/note.ts';
import { secretLabel } from './secret-labels.ts';

/** One field for each key that the connector needs. What is stored is never shown again. */
@Component({
  selector: 'cvl-connector-keys',
  imports: [Badge, Button, Note, TextInput],
  host: { class: 'grid gap-4' },
  template: `
    @for (secret of secrets(); track secret.name) {
      <form class="grid gap-1" (submit)="$event.preventDefault(); save(secret.name)">
        <div class="flex items-center gap-2">
          <label class="font-medium" [attr.for]="secret.field">{{ secret.label }}</label>
          <span cvlBadge>{{ isSet(secret.name) ? 'Set' : 'Not set' }}</span>
        </div>
        <div class="flex gap-2">
          <input
            cvlInput
            type="password"
            autocomplete="off"
            [id]="secret.field"
            [readonly]="saving() === secret.name"
            [value]="draftFor(secret.name)"
            (input)="type(secret.name, $any($event.target).value)"
          />
          <button
            cvlButton
            type="submit"
            [attr.aria-label]="'Save ' + secret.label"
            [disabled]="saving() !== null || !draftFor(secret.name).trim()"
          >
            {{ saving() === secret.name ? 'Saving…' : 'Save' }}
          </button>
        </div>
      </form>
    }
    @if (error(); as error) {
      <p cvlNote="error">{{ error }}</p>
    }
  `,
})
export class ConnectorKeys {
  readonly connector = input.required<Connector>();
  /** Told whether the key that was saved last is in no keychain. */
  readonly temporary = input<WritableSignal<boolean>>();

  readonly #bridge = inject(BRIDGE);
  readonly #engine = inject(EngineService);
  readonly #tests = inject(ConnectorTestService);
  /**
   * Kept by secret name, so text typed in one field survives the saving of another.
   */
  readonly #drafts = signal<Readonly<Record<string, string>>>({});
  /**
   * The name of the key being saved, or null. Its own field turns read-only meanwhile, and every
   * Save button is disabled.
   */
  protected readonly saving = signal<string | null>(null);
  protected readonly error = signal<string | null>(null);
  /**
   * The field value is both the input's id and the target of its label: API_KEY becomes
   * cvl-cnx-secret-API_KEY. A connector without secrets gives an empty list and so no forms.
   */
  protected readonly secrets = computed(() => {
    const { secrets = [], catalog } = this.connector();
    return secrets.map((name) => ({ name, label: secretLabel(name, catalog), field: `cvl-cnx-secret-${name}` }));
  });

  /**
   * A missing entry or a missing list counts as not set.
   */
  protected isSet(name: string): boolean {
    const known = ownEntry(this.#engine.connectorConnections(), this.connector().id);
    return known?.secretsSet?.includes(name) === true;
  }

  protected draftFor(name: string): string {
    return this.#drafts()[name] ?? '';
  }

  protected type(name: string, text: string): void {
    // Copied and not changed in place, or the signal would not notify the template.
    this.#drafts.update((drafts) => ({ ...drafts, [name]: text }));
  }

  protected async save(name: string): Promise<void> {
    const value = this.draftFor(name).trim();
    // Blank text is never sent, and a save of any key holds off the others, since saving has room
    // for one name.
    if (!value || this.saving() !== null) return;
    // Read before the wait, so the test at the end concerns the connector that the key was stored
    // for.
    const { id, url } = this.connector();
    this.saving.set(name);
    await attempt({ told: this.error }, async () => {
      const { error, storedIn } = await this.#bridge.connectorSetSecret(id, name, value, url);
      // Skips everything below: a refused key stays in its field for another try, and temporary
      // keeps its value.
      if (error) throw new Error(error);
      this.type(name, '');
      // The signal belongs to the parent, which shows the warning; without one, nothing is told.
      this.temporary()?.set(storedIn === 'session');
      // The badge changes only through this, since a save marks nothing as set by itself.
      await this.#engine.refreshConnectorConnections();
      inBackground('Testing a connector', this.#tests.afterConnected(id));
    });
    // Also needed after a failure, or no key could be saved any more.
    this.saving.set(null);
  }
}
