import { computed, inject, Injectable, signal } from '@angular/core';
import type {
  TemplateIndexEntry,
  TemplateInstallPreview,
  TemplateInstallResult,
  TemplateSettings,
  TemplateWrite,
} from '@corvelane/protocol';
import { START_HERE_PAGE } from '@corvelane/protocol/model/plugins/templates';
import { EngineService } from '../app/engine/engine-service.ts';
import { errorSentence } from '../app/failure-sentences.ts';
import type { Landing } from '../app/start/landing.ts';
import { plannedWriteCount } from '../parts/templates/catalogue.ts';
import { scheduleSwitchKey } from '../parts/templates/install-writes.ts';
import { templateGallery } from '../parts/templates/template-gallery.ts';
import { defaultTemplateSettings } from '../parts/templates/template-settings.ts';

interface TemplateOutcome {
  written: readonly TemplateWrite[];
  /** How much was to be written; null where not even that became known. */
  total: number | null;
  error: string | null;
  /** Everything is there, and only its agent did not begin. */
  firstRunFailed?: true;
  firstRun: Landing['firstRun'];
}

/** The template that a person begins with: what it asks, what it brings, and what became of its install. */
@Injectable()
export class FirstTemplate {
  readonly #gallery = templateGallery(inject(EngineService));

  readonly #entry = signal<TemplateIndexEntry | null>(null);
  readonly entry = this.#entry.asReadonly();
  readonly settings = signal<TemplateSettings | null>(null);
  readonly #view = signal<'pick' | 'asks' | 'plan'>('pick');
  readonly view = this.#view.asReadonly();
  readonly #plan = signal<TemplateInstallPreview | null>(null);
  /** All that the template would bring and be allowed, as the person has seen it. */
  readonly plan = this.#plan.asReadonly();
  readonly switches = signal<Readonly<Record<string, boolean>>>({});
  readonly #outcome = signal<TemplateOutcome | null>(null);
  readonly outcome = this.#outcome.asReadonly();

  readonly #hasAsks = computed(() => (this.#entry()?.asks.length ?? 0) > 0);

  choose(entry: TemplateIndexEntry | null): void {
    this.#entry.set(entry);
    this.settings.set(entry && defaultTemplateSettings(entry));
    this.#plan.set(null);
    this.switches.set({});
    this.#view.set('pick');
  }

  /** Shows what comes next of the template; false when the person has seen everything. */
  async goOn(): Promise<boolean> {
    if (this.#view() === 'plan') return false;
    if (this.#view() === 'pick' && this.#hasAsks()) this.#view.set('asks');
    else {
      this.#plan.set(await this.#preview());
      this.#view.set('plan');
    }
    return true;
  }

  /** False at the first view. */
  goBack(): boolean {
    if (this.#view() === 'pick') return false;
    this.#view.set(this.#view() === 'plan' && this.#hasAsks() ? 'asks' : 'pick');
    return true;
  }

  /** Once, and only what the person has seen. A failure is part of the outcome: the workspace is there without it. */
  async install(): Promise<void> {
    if (!this.#plan() || this.#outcome()) return;
    let total: number | null = null;
    try {
      const plan = await this.#preview(); // the one that was shown may have been given up meanwhile
      total = plannedWriteCount(plan);
      const switches = plan.schedules.map(scheduleSwitchKey).map((key) => [key, this.switches()[key] ?? true] as const);
      const result = await this.#gallery.installTemplate(plan.previewId, Object.fromEntries(switches));
      this.#outcome.set({
        written: result.written,
        total,
        error: result.error ?? null,
        ...(result.firstRunFailed && { firstRunFailed: true }),
        firstRun: this.#firstRunOf(result),
      });
    } catch (error) {
      this.#outcome.set({ written: [], total, error: errorSentence(error), firstRun: null });
    }
  }

  /** Its first page; or its own page for somebody who wants that, or has not seen yet what it would bring. */
  landing(wantsItsPage = false): Landing {
    const entry = this.#entry();
    const firstRun = this.#outcome()?.firstRun ?? null;
    if (entry && (wantsItsPage || !this.#outcome())) return { open: { kind: 'template', id: entry.id }, firstRun };
    const start = this.#outcome()?.written.find(
      ({ kind, target }) => kind === 'page' && `/${target}`.endsWith(`/${START_HERE_PAGE}`),
    );
    return { open: start ? { kind: 'page', path: start.target } : null, firstRun };
  }

  #preview(): Promise<TemplateInstallPreview> {
    const [entry, settings] = [this.#entry(), this.settings()];
    if (!entry || !settings) throw new Error('No template is chosen.');
    return this.#gallery.previewTemplateInstall({ kind: 'catalog', id: entry.id }, settings);
  }

  #firstRunOf({ firstRun, written }: TemplateInstallResult): Landing['firstRun'] {
    const name = this.#entry()?.firstRunAgent;
    if (!firstRun || firstRun === 'pending' || name === undefined) return null;
    // It has another name where an agent of that name was there.
    const agent = written.find(({ kind, target }) => kind === 'agent' && target === name)?.as ?? name;
    return { threadId: firstRun, agent };
  }
}
