import { computed, effect, inject, Service, signal, untracked } from '@angular/core';
import type { TemplateIndex, TemplateIndexEntry, TemplateInstallRecord } from '@corvelane/protocol';
import { turns } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { groupByCategory, isNewerVersion } from './catalogue.ts';
import { templateGallery } from './template-gallery.ts';

interface Catalogue {
  index: TemplateIndex;
  fetchedAt: string | null;
  fromCache: boolean;
}

/** The catalogue of templates. Once it was read it stays, whatever becomes of later reads. */
@Service()
export class TemplatesService {
  readonly #engine = inject(EngineService);
  readonly #gallery = templateGallery(this.#engine);
  readonly #begin = turns();
  readonly #catalogue = signal<Catalogue | null>(null);
  readonly #failed = signal(false);

  readonly index = computed(() => this.#catalogue()?.index ?? null);
  readonly fetchedAt = computed(() => this.#catalogue()?.fetchedAt ?? null);
  /** The catalogue was out of reach, and this is the last copy. */
  readonly fromCache = computed(() => this.#catalogue()?.fromCache ?? false);
  /** There is nothing to show, and the last attempt to read it failed. */
  readonly error = computed(() => this.#failed() && !this.#catalogue());
  readonly aiConnected = inject(SettingsService).providerConfigured;

  readonly entries = computed<readonly TemplateIndexEntry[]>(() => this.index()?.templates ?? []);
  readonly featured = computed(() => Array.from(new Set(this.index()?.featured)).flatMap((id) => this.entry(id) ?? []));
  readonly categories = computed(() => groupByCategory(this.entries()));

  constructor() {
    effect(() => {
      if (this.#engine.connectionId()) untracked(() => void this.#load(false));
    });
  }

  /** Asks the cloud itself, however new the engine's own copy is. */
  retry(): void {
    void this.#load(true);
  }

  entry(id: string): TemplateIndexEntry | null {
    return this.entries().find((entry) => entry.id === id) ?? null;
  }

  installed(id: string): TemplateInstallRecord | null {
    return this.#engine.templateInstalls().find((record) => record.id === id) ?? null;
  }

  /** The catalogue's version, if it came after the one that is installed. */
  newerAvailable(id: string): string | null {
    const [entry, record] = [this.entry(id), this.installed(id)];
    return entry && record && isNewerVersion(entry.version, record.version) ? entry.version : null;
  }

  /** Who answers in the conversation that a template began. */
  async firstRunAgentId(threadId: string, agentName: string): Promise<string | null> {
    await this.#engine.refreshPersonas();
    const named = this.#engine.personas().find(({ name }) => name === agentName);
    if (named) return named.id;
    return (await this.#engine.allRuns()).find((run) => run.threadId === threadId)?.agentId ?? null;
  }

  async #load(refresh: boolean): Promise<void> {
    const isNewest = this.#begin();
    this.#failed.set(false);
    try {
      const { index, ...read } = await this.#gallery.templateIndex(refresh);
      if (!isNewest()) return;
      if (index) this.#catalogue.set({ index, ...read });
      else this.#failed.set(true);
    } catch (error) {
      console.warn('the template index could not be loaded', error);
      if (isNewest()) this.#failed.set(true);
    }
  }
}
