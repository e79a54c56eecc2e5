import { computed, DestroyRef, effect, inject, Injectable, signal } from '@angular/core';
import type { ProviderModels } from '@corvelane/protocol';
import type { ProviderProfileState } from '@corvelane/shared/bridge/providers';
import { BRIDGE } from '../../app/bridge.ts';
import { inBackground, turns } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import type { NoteTone } from '../../ui/status/note.ts';
import { ProviderKeys } from '../../parts/providers/provider-keys.ts';
import { type ProviderCard, providerCards } from './provider-cards.ts';

/** The providers of the section, and the one whose key is being changed or tried. */
@Injectable()
export class ProviderDesk {
  readonly #bridge = inject(BRIDGE);
  readonly #engine = inject(EngineService);
  readonly #settings = inject(SettingsService);
  readonly #keys = inject(ProviderKeys);
  readonly #confirm = inject(ConfirmService);

  readonly #reads = turns();
  readonly #profiles = signal<readonly ProviderProfileState[]>([]);
  readonly #models = signal<readonly ProviderModels[]>([]);
  readonly cards = computed(() => providerCards(this.#profiles(), this.#engine.modelCatalog(), this.#models()));
  readonly canPersist = signal(true);
  /** Keys are there that nobody can read before the keychain is open. */
  readonly locked = signal(false);
  readonly failing = this.#keys.failing;
  /** Whose key field is open. */
  readonly editing = signal<string | null>(null);
  readonly key = signal('');
  readonly busy = signal<string | null>(null);
  /** What came of the last operation. */
  readonly note = signal<{ id: string; tone: NoteTone; text: string } | null>(null);

  constructor() {
    const keychainOpened = (): void => inBackground('Reading the keys', this.refresh());
    inject(DestroyRef).onDestroy(this.#bridge.onKeychainOpened(keychainOpened));
    // An endpoint lists its models some time after its key was saved.
    const begin = turns();
    effect(() => {
      this.#engine.modelCatalog();
      const isNewest = begin();
      const reading = this.#engine.modelChoices().then((models) => isNewest() && this.#models.set(models));
      inBackground('Reading the models', reading);
    });
  }

  async refresh(): Promise<void> {
    const isNewest = this.#reads();
    const { profiles, canPersist, locked } = await this.#bridge.providerState();
    if (!isNewest()) return; // it may not know yet of a key that is gone
    this.canPersist.set(canPersist);
    this.locked.set(locked);
    this.#profiles.set(profiles);
    inBackground('Reading the offered models', this.#engine.refreshModelCatalogs());
    await this.#settings.refreshProviderConfigured();
  }

  async openKeychain(): Promise<void> {
    await this.#bridge.openKeychain();
  }

  toggleEditing(id: string): void {
    this.editing.update((open) => (open === id ? null : id));
    this.key.set('');
    this.note.set(null);
  }

  save({ id }: ProviderCard): Promise<void> {
    const key = this.key().trim();
    if (!key) return Promise.resolve();
    return this.#work(id, async () => {
      const text = await this.#keys.save(id, key);
      this.key.set('');
      this.editing.set(null);
      await this.refresh();
      return this.#tried(id, text);
    });
  }

  async remove({ id, label }: ProviderCard): Promise<void> {
    const agreed = await this.#confirm.ask({
      title: `Remove the ${label} key?`,
      body: 'Agents using this provider stop running until you add one.',
      confirmLabel: 'Remove the key',
    });
    if (!agreed) return;
    await this.#work(id, async () => {
      const text = await this.#keys.remove(id);
      await this.refresh();
      return { text };
    });
  }

  test({ id }: ProviderCard): Promise<void> {
    return this.#work(id, () => this.#tried(id));
  }

  /** What was entered is of use only if the provider answers. */
  async #tried(id: string, saved = ''): Promise<{ text: string; tone: NoteTone }> {
    const { ok, text } = await this.#keys.test(id);
    return { text: `${saved} ${text}`.trim(), tone: ok ? 'success' : 'error' };
  }

  saveEndpoint({ id }: ProviderCard, address: string): Promise<void> {
    return this.#work(id, async () => {
      const { baseUrl } = await this.#bridge.setProviderBaseUrl(id, address);
      await this.refresh();
      return baseUrl ? this.#tried(id, 'Endpoint saved.') : { text: 'Endpoint cleared.' };
    });
  }

  async #work(id: string, work: () => Promise<{ text: string; tone?: NoteTone }>): Promise<void> {
    if (this.busy() !== null) return;
    this.busy.set(id);
    this.note.set(null);
    try {
      this.note.set({ id, tone: 'plain', ...(await work()) });
    } catch (error) {
      this.note.set({ id, tone: 'error', text: errorSentence(error) });
    } finally {
      this.busy.set(null);
    }
  }
}
