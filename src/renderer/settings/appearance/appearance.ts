import { Component, inject } from '@angular/core';
import type { EditorLineWidth } from '@corvelane/protocol';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { Switch } from '../../ui/controls/choices.ts';
import type { Option } from '../../ui/controls/options.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { Select } from '../../ui/controls/select.ts';
import { SettingsHeaderComponent, SettingsRow, SettingsSectionComponent } from '../../ui/layout/settings.ts';
import { AccountOffersComponent } from '../../parts/installs/account-offers.ts';
import { ThemeImportDialogComponent } from '../../parts/installs/theme-import-dialog.ts';
import { DialogService } from '../../ui/overlays/dialog.ts';
import { ThemeChoice } from './theme-choice.ts';
import { ThemeVariables } from './theme-variables.ts';

const LINE_WIDTHS: readonly Option<EditorLineWidth>[] = [
  { value: 'narrow', label: 'Narrow' },
  { value: 'normal', label: 'Normal' },
  { value: 'wide', label: 'Wide' },
];

@Component({
  selector: 'cvl-appearance-settings',
  imports: [
    AccountOffersComponent,
    Button,
    Select,
    SettingsHeaderComponent,
    SettingsRow,
    SettingsSectionComponent,
    Switch,
    ThemeChoice,
    ThemeVariables,
  ],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header title="Appearance">
      <button cvlButton variant="outline" (click)="importTheme()">Add theme…</button>
    </cvl-settings-header>
    <cvl-theme-choice />
    <cvl-account-offers kind="themes" />
    <cvl-theme-variables />
    <cvl-settings-section title="Editor">
      <div cvlSettingsRow>
        Text size
        <span class="cvl-stepper" role="group" aria-label="Text size">
          <button cvlButton variant="ghost" size="icon-xs" aria-label="Smaller text" (click)="resize(-1)">−</button>
          <span aria-live="polite">{{ settings.editorFontSize() }} px</span>
          <button cvlButton variant="ghost" size="icon-xs" aria-label="Larger text" (click)="resize(1)">+</button>
        </span>
      </div>
      <div cvlSettingsRow>
        <span>Line width</span>
        <button
          cvlSelect
          class="w-32"
          aria-label="Line width"
          [options]="lineWidths"
          [value]="settings.editorLineWidth()"
          (valueChange)="$event && settings.setEditorLineWidth($event)"
        ></button>
      </div>
      @for (aid of aids; track aid.preference) {
        <label cvlSettingsRow>
          {{ aid.label }}
          <input
            type="checkbox"
            cvlSwitch
            [checked]="aid.on()"
            (change)="settings.setEditorPreference(aid.preference, !aid.on())"
          />
        </label>
      }
    </cvl-settings-section>
    <cvl-settings-section title="Sidebar">
      <label cvlSettingsRow>
        Folder lines
        <input
          type="checkbox"
          cvlSwitch
          [checked]="settings.sidebarFolderLines()"
          (change)="settings.setSidebarFolderLines(!settings.sidebarFolderLines())"
        />
      </label>
    </cvl-settings-section>
  `,
})
export class AppearanceSettings {
  readonly #dialogs = inject(DialogService);
  protected readonly settings = inject(SettingsService);
  protected readonly lineWidths = LINE_WIDTHS;
  protected readonly aids = [
    { preference: 'lineNumbers', label: 'Line numbers', on: this.settings.editorLineNumbers },
    { preference: 'foldHeadings', label: 'Fold headings', on: this.settings.editorFoldHeadings },
    { preference: 'foldLists', label: 'Fold lists', on: this.settings.editorFoldLists },
    { preference: 'autoPairBrackets', label: 'Auto-pair brackets', on: this.settings.editorAutoPairBrackets },
    { preference: 'spellcheck', label: 'Spellcheck', on: this.settings.editorSpellcheck },
  ] as const;

  protected async importTheme(): Promise<void> {
    await this.#dialogs.open<number>(ThemeImportDialogComponent, { size: 'md', closeButton: false });
  }

  protected resize(by: number): void {
    this.settings.setEditorFontSize(this.settings.editorFontSize() + by);
  }
}
