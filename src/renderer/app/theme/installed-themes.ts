import { effect, inject, Service, untracked } from '@angular/core';
import { inBackground } from '../engine/connection/reads.ts';
import { EngineService } from '../engine/engine-service.ts';
import { ThemeService } from './theme-service.ts';

/** Lists the themes that the workspace and its plugins bring, so that a chosen one is applied from the start. */
@Service()
export class InstalledThemes {
  readonly #engine = inject(EngineService);
  readonly #theme = inject(ThemeService);

  constructor() {
    effect(() => {
      if (this.#engine.ready()) untracked(() => inBackground('Reading the themes', this.refresh()));
    });
  }

  async refresh(): Promise<void> {
    this.#theme.themes.set(await this.#engine.listThemes());
  }
}
