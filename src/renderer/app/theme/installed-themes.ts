import { computed, effect, inject, Service, signal, untracked } from '@angular/core';
import { inBackground } from '../engine/connection/reads.ts';
import { EngineService } from '../engine/engine-service.ts';
import { ThemeService } from './theme-service.ts';

/** Lists the themes that the workspace and its plugins bring, so that a chosen one is applied from the start. */
@Service()
export class InstalledThemes {
  readonly #engine = inject(EngineService);
  readonly #theme = inject(ThemeService);
  readonly #loaded = signal(false);

  /** Null until they have been read once. */
  readonly themes = computed(() => (this.#loaded() ? this.#theme.themes() : null));

  constructor() {
    effect(() => {
      if (this.#engine.ready()) untracked(() => inBackground('Reading the themes', this.refresh()));
    });
  }

  async refresh(): Promise<void> {
    this.#theme.themes.set(await this.#engine.listThemes());
    this.#loaded.set(true);
  }
}
