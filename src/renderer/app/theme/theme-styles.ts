import { DOCUMENT } from '@angular/common';
import { effect, inject, Service, signal, untracked } from '@angular/core';
import { TrustQuestions } from '../../ui/behaviour/secure-root.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { EngineService } from '../engine/engine-service.ts';
import { errorSentence } from '../failure-sentences.ts';
import { isContained } from './contained.ts';
import { ThemeService } from './theme-service.ts';
import { hidesScreen, screenThere } from './usable-screen.ts';

/** Puts the style sheet that the applied theme brings into the page. */
@Service()
export class ThemeStyles {
  readonly #engine = inject(EngineService);
  readonly #toast = inject(ToastService);
  readonly #document = inject(DOCUMENT);
  readonly #edition = signal(0);
  readonly #sheet = signal<HTMLStyleElement | null>(null);

  constructor() {
    const { installedTheme } = inject(ThemeService);
    effect((onCleanup) => {
      const name = installedTheme();
      this.#edition();
      if (name === undefined) return;
      const left = new AbortController();
      onCleanup(() => left.abort());
      untracked(() => void this.#show(name, left.signal));
    });
    // No rule can keep a sheet from hiding, covering or rewording a question from outside. Without it none does.
    const { open } = inject(TrustQuestions);
    effect(() => {
      const sheet = this.#sheet();
      if (sheet) sheet.disabled = open() > 0;
    });
  }

  /** After the theme's files have changed. */
  reload(): void {
    this.#edition.update((edition) => edition + 1);
  }

  async #show(name: string, left: AbortSignal): Promise<void> {
    try {
      const theme = await this.#engine.themeCss(name);
      if (left.aborted || !theme) return;
      if (theme.dropped.length > 0) console.info(`left out of the theme "${name}":`, theme.dropped);
      if (!theme.css) return;
      if (!isContained(theme.css))
        throw new Error('This theme’s own styles reach too far, so only its colours are used.');
      const sheet = this.#document.createElement('style');
      sheet.id = 'cvl-theme-css';
      sheet.textContent = theme.css;
      this.#document.head.append(sheet);
      this.#sheet.set(sheet);
      left.addEventListener('abort', () => {
        sheet.remove();
        this.#sheet.set(null);
      });
      await screenThere(left);
      if (left.aborted || !hidesScreen(sheet)) return;
      sheet.remove();
      this.#sheet.set(null);
      throw new Error('This theme’s own styles hide the window, so only its colours are used.');
    } catch (error) {
      if (!left.aborted) this.#toast.error(errorSentence(error));
    }
  }
}
