import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject } from '@angular/core';
import type { ThemeRow } from '@corvelane/protocol';
import { EngineService } from '../../app/engine/engine-service.ts';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { DEFAULT_DARK_THEME, DEFAULT_LIGHT_THEME } from '../../app/theme/built-in-themes.ts';
import { InstalledThemes } from '../../app/theme/installed-themes.ts';
import { ThemeService } from '../../app/theme/theme-service.ts';
import { AccountInstallsService } from '../../app/account/account-installs-service.ts';
import { themeChanges } from '../../parts/installs/theme-changes.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { Note } from '../../ui/status/note.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { type ThemeCard, themeCards } from './theme-cards.ts';
import { ThemeSample } from './theme-sample.ts';

@Component({
  selector: 'cvl-theme-choice',
  imports: [Icon, IconButton, NgTemplateOutlet, Note, ThemeSample, Tooltip],
  template: `
    <div class="cvl-themes" role="radiogroup" aria-label="Theme">
      <label class="cvl-theme">
        <input type="radio" name="theme" [checked]="followsSystem()" (change)="settings.setSystemTheme()" />
        <cvl-theme-sample [cards]="pair()" />
        <span>
          Auto<cvl-icon name="lucideCheck" size="12" />
          <span class="cvl-meta truncate">{{ pair()[0]?.label }} · {{ pair()[1]?.label }}</span>
        </span>
      </label>
      <div class="cvl-section">Light</div>
      <ng-container [ngTemplateOutlet]="some" [ngTemplateOutletContext]="{ $implicit: light() }" />
      <div class="cvl-section">Dark</div>
      <ng-container [ngTemplateOutlet]="some" [ngTemplateOutletContext]="{ $implicit: dark() }" />
    </div>
    <ng-template #some let-cards>
      @for (card of $any(cards); track card.name) {
        <div>
          <label class="cvl-theme">
            <input type="radio" name="theme" [checked]="isPicked(card)" (change)="pick(card)" />
            <cvl-theme-sample [cards]="[card]" />
            <span>
              <span class="truncate">{{ card.label }}</span><cvl-icon name="lucideCheck" size="12" />
              @if (card.from) {
                <span class="cvl-meta truncate">from {{ card.from }}</span>
              }
            </span>
          </label>
          @if (card.removable) {
            <button
              cvlIconButton="lucideX"
              small
              cvlTooltip="Remove this theme"
              [attr.aria-label]="'Remove ' + card.label"
              (click)="remove(card.name, card.label)"
            ></button>
          }
        </div>
      }
    </ng-template>
    @for (row of broken(); track row.name) {
      <div cvlNote="error" class="mb-3 flex items-center gap-3">
        <p class="grow">
          <b>{{ row.plugin?.name ?? row.name }}</b><br />This theme's details could not be read: {{ row.error }}
        </p>
        @if (!row.plugin) {
          <button
            cvlIconButton="lucideX"
            small
            cvlTooltip="Remove this theme"
            [attr.aria-label]="'Remove ' + row.name"
            (click)="remove(row.name, row.name)"
          ></button>
        }
      </div>
    }
  `,
})
export class ThemeChoice {
  protected readonly settings = inject(SettingsService);
  readonly #changes = themeChanges(inject(EngineService));
  readonly #theme = inject(ThemeService);
  readonly #installed = inject(InstalledThemes);
  readonly #account = inject(AccountInstallsService);
  readonly #confirm = inject(ConfirmService);
  readonly #toast = inject(ToastService);

  protected readonly light = computed(() => themeCards('light', this.#theme.themes()));
  protected readonly dark = computed(() => themeCards('dark', this.#theme.themes()));
  protected readonly pair = computed(() =>
    [...this.light(), ...this.dark()].filter(({ name }) => name === DEFAULT_LIGHT_THEME || name === DEFAULT_DARK_THEME),
  );
  protected readonly broken = computed(() => this.#theme.themes().filter((row: ThemeRow) => !row.manifest));
  protected readonly followsSystem = computed(() => this.settings.theme() === 'system');

  constructor() {
    inBackground('Reading the themes', this.#installed.refresh());
  }

  protected isPicked({ name }: ThemeCard): boolean {
    return !this.followsSystem() && this.settings.activeTheme() === name;
  }

  protected pick({ name, type }: ThemeCard): void {
    this.settings.setNamedTheme(name, type);
  }

  protected async remove(name: string, label: string): Promise<void> {
    const agreed = await this.#confirm.ask({
      title: `Remove the theme “${label}”?`,
      body: 'This theme is installed for you alone, in this workspace folder. Removing it deletes its files here and changes nothing for anyone else.',
      confirmLabel: 'Remove',
    });
    if (!agreed) return;
    await attempt({ told: this.#toast }, async () => {
      await this.#changes.deleteTheme(name);
      this.#account.forgetTheme(name);
      if (this.settings.activeTheme() === name) this.#pickDefault();
      await this.#installed.refresh();
    });
  }

  #pickDefault(): void {
    const type = this.#theme.resolved();
    this.settings.setNamedTheme(type === 'dark' ? DEFAULT_DARK_THEME : DEFAULT_LIGHT_THEME, type);
  }
}
