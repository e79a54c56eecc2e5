import { computed, effect, inject, Service, signal, untracked } from '@angular/core';
import { AccountInstallsService } from '../../app/account/account-installs-service.ts';
import type { InstallOffer } from '../../app/account/account-installs.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { WindowStart } from '../../app/start/window-start.ts';
import { InstalledThemes } from '../../app/theme/installed-themes.ts';
import { DialogHold } from '../../ui/overlays/dialog-hold.ts';
import { DialogService } from '../../ui/overlays/dialog.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import type { OffersContext } from './account-offers-dialog.ts';
import { themeChanges } from './theme-changes.ts';

/** Offers each plugin and theme that the account lists, and this workspace lacks, once in this workspace. */
@Service()
export class AccountOffersService {
  readonly #engine = inject(EngineService);
  readonly #settings = inject(SettingsService);
  readonly #dialogs = inject(DialogService);
  readonly #toast = inject(ToastService);
  readonly #themes = inject(InstalledThemes);
  readonly #changes = themeChanges(this.#engine);
  /** Until the last of what was agreed to is installed. */
  readonly #asking = signal(false);

  constructor() {
    const account = inject(AccountInstallsService);
    const { askedPlugins, askedThemes, loaded } = this.#settings;
    const start = inject(WindowStart);
    const hold = inject(DialogHold);
    const offers = computed<OffersContext>(() => ({
      plugins: account.offeredPlugins().filter(({ key }) => !askedPlugins().includes(key)),
      themes: account.offeredThemes().filter(({ key }) => !askedThemes().includes(key)),
    }));
    effect(() => {
      const { plugins, themes } = offers();
      // Somebody who is still setting up the workspace, or at another question, is asked later.
      const isBusy = this.#asking() || hold.active() || start.onboarding() !== false || !loaded();
      if (isBusy || plugins.length + themes.length === 0) return;
      untracked(() => inBackground('Offering plugins and themes of the account', this.#ask({ plugins, themes })));
    });
  }

  async #ask(context: OffersContext): Promise<void> {
    this.#asking.set(true);
    try {
      const { AccountOffersDialogComponent } = await import('./account-offers-dialog.ts');
      const answer = await this.#dialogs.open<'review', OffersContext>(AccountOffersDialogComponent, {
        context,
        closeButton: false,
      });
      const keys = (offers: readonly InstallOffer[]): string[] => offers.map(({ key }) => key);
      this.#settings.markAsked(keys(context.plugins), keys(context.themes));
      if (answer === 'review') await this.#install(context);
    } finally {
      this.#asking.set(false);
    }
  }

  /** A plugin is approved in its own dialog; a theme may do nothing that would need it. */
  async #install({ plugins, themes }: OffersContext): Promise<void> {
    const { openOffer } = await import('./open-offer.ts');
    /* oxlint-disable no-await-in-loop -- one question after the other */
    for (const plugin of plugins) {
      await openOffer(this.#dialogs, 'plugins', plugin);
      await this.#engine.refreshPluginRows();
    }
    for (const theme of themes) await this.#installTheme(theme);
    /* oxlint-enable no-await-in-loop */
    if (themes.length > 0) await this.#themes.refreshAfterInstall();
  }

  async #installTheme({ key, source }: InstallOffer): Promise<void> {
    await attempt({ told: this.#toast }, async () => {
      const { id, entries, error } = await this.#changes.previewThemeImport(source);
      if (!id || !entries.some((entry) => entry.name === key && !entry.error)) {
        throw new Error(error ?? 'This source no longer holds the theme your account lists.');
      }
      await this.#changes.importThemes(id, [key]);
    });
  }
}
