import { Component, computed, inject } from '@angular/core';
import { ownEntry, type ThemeVariable } from '@corvelane/protocol';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { ThemeService } from '../../app/theme/theme-service.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { TextInput } from '../../ui/controls/input.ts';
import type { Option } from '../../ui/controls/options.ts';
import { Select } from '../../ui/controls/select.ts';
import { SettingsRow, SettingsSectionComponent } from '../../ui/layout/settings.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';

/** What the chosen theme lets the person adjust. */
@Component({
  selector: 'cvl-theme-variables',
  imports: [IconButton, Select, SettingsRow, SettingsSectionComponent, TextInput, Tooltip],
  host: { class: 'empty:hidden' },
  template: `
    @if (theme()?.variables; as variables) {
      <cvl-settings-section [title]="'Adjust ' + theme()!.label">
        @for (variable of variables; track variable.name) {
          <div cvlSettingsRow>
            <label class="grow" [attr.for]="'theme-var-' + variable.name">{{ variable.title }}</label>
            @if (valueOf(variable) !== variable.default) {
              <button
                cvlIconButton="lucideRotateCcw"
                small
                cvlTooltip="Back to the theme's default"
                [attr.aria-label]="'Reset ' + variable.title"
                (click)="set(variable, null)"
              ></button>
            }
            @if (variable.options; as options) {
              <button
                cvlSelect
                class="w-32"
                [id]="'theme-var-' + variable.name"
                [options]="optionsOf(options)"
                [value]="valueOf(variable)"
                (valueChange)="set(variable, $event ?? null)"
              ></button>
            } @else {
              <input
                cvlInput
                [class.w-32]="variable.type !== 'color'"
                [type]="variable.type"
                [id]="'theme-var-' + variable.name"
                [value]="valueOf(variable)"
                (input)="set(variable, $any($event.target).value)"
              />
            }
          </div>
        }
      </cvl-settings-section>
    }
  `,
})
export class ThemeVariables {
  readonly #settings = inject(SettingsService);
  readonly #themes = inject(ThemeService).themes;
  protected readonly theme = computed(() => {
    if (this.#settings.theme() === 'system') return undefined;
    return this.#themes().find(({ name }) => name === this.#settings.activeTheme())?.manifest;
  });

  protected optionsOf(values: readonly string[]): Option[] {
    return values.map((value) => ({ value, label: value }));
  }

  protected valueOf({ name, default: initial }: ThemeVariable): string {
    const changed = ownEntry(this.#settings.themeVars(), this.#settings.activeTheme()) ?? {};
    return ownEntry(changed, name) ?? initial;
  }

  protected set({ name, default: initial }: ThemeVariable, value: string | null): void {
    this.#settings.setThemeVar(this.#settings.activeTheme(), name, value === initial ? null : value);
  }
}
