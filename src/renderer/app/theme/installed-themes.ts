import { computed, DestroyRef, effect, inject, Service, signal, untracked } from '@angular/core';
import { inBackground, logged } from '../engine/connection/reads.ts';
import { EngineService } from '../engine/engine-service.ts';
import { FirstPage } from '../start/first-page.ts';
import { ThemeService } from './theme-service.ts';
import { ThemeStyles } from './theme-styles.ts';

/** Longer than the engine takes to list them, if all is well. */
const LONGEST_WAIT_MS = 1000;

/** Lists the themes that the workspace and its plugins bring, so that a chosen one is applied from the start. */
@Service()
export class InstalledThemes {
  readonly #engine = inject(EngineService);
  readonly #firstPage = inject(FirstPage);
  readonly #theme = inject(ThemeService);
  readonly #styles = inject(ThemeStyles);
  readonly #loaded = signal(false);
  /** The plugins whose files may be others since the last listing. */
  readonly #changedPlugins = new Set<string>();

  /** Null until they have been read once. */
  readonly themes = computed(() => (this.#loaded() ? this.#theme.themes() : null));

  constructor() {
    const stop = this.#engine.onEngineEvent((event) => {
      if (event.type === 'plugin.changed') this.#changedPlugins.add(event.id);
    });
    inject(DestroyRef).onDestroy(stop);
    effect(() => {
      this.#engine.pluginRows();
      if (this.#engine.ready() && this.#firstPage.shown())
        untracked(() => inBackground('Reading the themes', this.refresh()));
    });
  }

  /** So that nobody sees the window in other colours first. */
  async readChosen(): Promise<void> {
    if (!this.#theme.needsInstalled()) return;
    const read = this.refresh().catch(logged('The themes could not be read'));
    await Promise.race([read, new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT_MS))]);
  }

  async refresh(): Promise<void> {
    const changed = new Set(this.#changedPlugins);
    this.#changedPlugins.clear();
    const themes = await this.#engine.listThemes();
    this.#theme.themes.set(themes);
    this.#loaded.set(true);
    const applied = themes.find(({ name }) => name === this.#theme.installedTheme());
    if (applied?.plugin && changed.has(applied.plugin.id)) this.#styles.reload();
  }

  /** One may have come in place of another of the same name. */
  async refreshAfterInstall(): Promise<void> {
    this.#styles.reload();
    await this.refresh();
  }
}
