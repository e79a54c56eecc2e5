/*
 * Draws the settings of one plugin: its fields, its icons in the header, its monthly AI limit and
 * a closing sentence when there is something to explain. The id input is passed to a PluginValues
 * of the page's own, which reads the values and writes the changes, while the visibility of icons
 * is kept by the frame. The template picks a control by the field's type, but checks for a
 * sensitive field first, since such a value is saved by its own form and never shown. Other fields
 * are saved on each change.
 */
import { Component, computed, effect, inject, input } from '@angular/core';
import type { PluginSettingField } from '@corvelane/protocol/model/plugins/plugin-contributions';
import { type HeaderIconKey, PLUGINS_IN_FRAME } from '../../app/frame/plugins-in-frame.ts';
import { Button } from '../../ui/controls/button.ts';
import { Checkbox, Switch } from '../../ui/controls/choices.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Select } from '../../ui/controls/select.ts';
import { formatUsdAmount } from '../../ui/format/costs.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { SettingsHeaderComponent, SettingsRow, SettingsSectionComponent } from '../../ui/layout/settings.ts';
import { Badge } from '../../ui/status/badge.ts';
import { Note } from '../../ui/status/note.ts';
import { pluginTitle } from './plugin-title.ts';
import { PluginValues } from './plugin-values.ts';

/** What one plugin lets the person set up. */
@Component({
  selector: 'cvl-plugin-settings-page',
  imports: [
    Badge,
    Button,
    Checkbox,
    Icon,
    Note,
    Select,
    SettingsHeaderComponent,
    SettingsRow,
    SettingsSectionComponent,
    Switch,
    TextInput,
  ],
  hostDirectives: [PageShell],
  providers: [PluginValues],
  template: `
    <cvl-settings-header [title]="title()" [description]="plugin.row()?.manifest?.description" />
    @if (plugin.error(); as error) {
      <p cvlNote="error">{{ error }}</p>
    }
    @if (plugin.fields().length && plugin.values()) {
      <cvl-settings-section title="Settings">
        @for (field of plugin.fields(); track field.name) {
          <div cvlSettingsRow [class.items-start]="isLong(field)">
            @if (field.sensitive) {
              <label [for]="controlId(field)">
                {{ field.title }} <span cvlBadge>{{ plugin.secretsSet()[field.name] ? 'Set' : 'Not set' }}</span>
              </label>
              <form class="flex w-68 gap-2" (submit)="$event.preventDefault(); plugin.saveSecret(field.name)">
                <input
                  cvlInput
                  type="password"
                  autocomplete="off"
                  class="min-w-0 flex-1"
                  [id]="controlId(field)"
                  [value]="plugin.drafts()[field.name] ?? ''"
                  (input)="plugin.setDraft(field.name, $any($event.target).value)"
                />
                <button
                  cvlButton
                  type="submit"
                  [attr.aria-label]="'Save ' + field.title"
                  [disabled]="plugin.savingSecret() !== null || !plugin.drafts()[field.name]?.trim()"
                >
                  {{ plugin.savingSecret() === field.name ? 'Saving…' : 'Save' }}
                </button>
              </form>
            } @else if (field.type === 'checkbox') {
              <label [for]="controlId(field)">{{ field.title }}</label>
              <input
                cvlCheckbox
                type="checkbox"
                [id]="controlId(field)"
                [checked]="plugin.values()![field.name] === true"
                (change)="plugin.set(field.name, $any($event.target).checked)"
              />
            } @else if (field.type === 'dropdown') {
              <label [for]="controlId(field)">{{ field.title }}</label>
              <button
                cvlSelect
                class="w-68"
                [id]="controlId(field)"
                [options]="choices()[field.name]!"
                [value]="textOf(field)"
                (valueChange)="plugin.set(field.name, $event!)"
              ></button>
            } @else if (field.type === 'folder') {
              <label [for]="controlId(field)">
                {{ field.title }}<span class="cvl-hint block">{{ textOf(field) || 'No folder chosen' }}</span>
              </label>
              <button cvlButton variant="outline" [id]="controlId(field)" (click)="plugin.pickFolder(field.name)">
                {{ textOf(field) ? 'Change…' : 'Choose folder…' }}
              </button>
            } @else if (isLong(field)) {
              <label [for]="controlId(field)">{{ field.title }}</label>
              <textarea
                cvlInput
                class="w-68"
                rows="4"
                [id]="controlId(field)"
                [value]="textOf(field)"
                (change)="plugin.set(field.name, $any($event.target).value)"
              ></textarea>
            } @else {
              <label [for]="controlId(field)">{{ field.title }}</label>
              <input
                cvlInput
                class="w-68"
                [type]="field.type === 'password' ? 'password' : 'text'"
                [id]="controlId(field)"
                [value]="textOf(field)"
                (change)="plugin.set(field.name, $any($event.target).value)"
              />
            }
          </div>
        }
      </cvl-settings-section>
    }
    @if (icons().length) {
      <cvl-settings-section title="Header icons" description="Hidden commands remain in the command palette.">
        @for (item of icons(); track item.key.kind + item.key.id) {
          <div cvlSettingsRow>
            <span class="flex items-center gap-2"><cvl-icon [name]="item.icon" />{{ item.title }}</span>
            <input
              cvlSwitch
              type="checkbox"
              [attr.aria-label]="'Show ' + item.title + ' in the header'"
              [checked]="!frame.headerIconHidden(item.key)"
              (change)="frame.setHeaderIconHidden(item.key, !$any($event.target).checked)"
            />
          </div>
        }
      </cvl-settings-section>
    }
    @if (plugin.usesAi()) {
      <cvl-settings-section
        title="AI"
        description="A monthly limit for this plugin, shared by the workspace. Blank uses the app default."
      >
        @if (plugin.spend(); as spend) {
          <span sectionActions class="cvl-meta tabular-nums">
            {{ money(spend.spentUsd) }} of {{ money(spend.capUsd) }} this month
          </span>
        }
        <div cvlSettingsRow>
          <label for="cvl-plugin-monthly-cap">Monthly AI limit (USD)</label>
          <input
            cvlInput
            class="w-32 tabular-nums"
            id="cvl-plugin-monthly-cap"
            inputmode="decimal"
            placeholder="Default"
            [value]="plugin.spend()?.capUsd ?? ''"
            [disabled]="!plugin.spend()"
            (change)="setLimit($any($event.target))"
          />
        </div>
      </cvl-settings-section>
    }
    @if (closing(); as sentence) {
      <p class="text-muted-foreground">{{ sentence }}</p>
    }
  `,
})
export class PluginSettingsPageComponent {
  readonly id = input.required<string>();

  /**
   * Comes from this component's own providers, so drafts and errors belong to this page and are
   * gone when it closes.
   */
  protected readonly plugin = inject(PluginValues);
  protected readonly frame = inject(PLUGINS_IN_FRAME);
  /**
   * Templates can reach members of the class but not imported functions, hence this field.
   */
  protected readonly money = formatUsdAmount;
  /**
   * Falls back to the id while there is no row, so the header has a title even for a plugin that
   * is not installed.
   */
  protected readonly title = computed(() => pluginTitle(this.plugin.row() ?? { name: this.id() }));
  /**
   * Options by field name, with the value serving as its own label: data of a and b gives two
   * options reading a and b. A field without data gets an empty list. As a computed signal it
   * hands the select the same arrays until the fields change.
   */
  protected readonly choices = computed(() =>
    Object.fromEntries(
      this.plugin.fields().map(({ name, data = [] }) => [name, data.map((value) => ({ value, label: value }))]),
    ),
  );
  /** Its views first, as they stand in the header. */
  protected readonly icons = computed(() => {
    // The frame lists the views and commands of all plugins together, so both lists are narrowed
    // to this one.
    const isOwn = ({ pluginId }: { pluginId: string }): boolean => pluginId === this.id();
    const views = this.frame.paneViews().filter(isOwn);
    const commands = this.frame.header().filter(isOwn);
    return [
      ...views.map(({ viewId, title, icon }) => ({ key: this.#key('view', viewId), title, icon })),
      ...commands.map(({ command, title, icon }) => ({ key: this.#key('command', command), title, icon })),
    ];
  });
  /**
   * The order of the checks decides which sentence wins. A missing row comes first, then a plugin
   * that is switched off, then other states in the words of their own status. Only after those
   * does an empty page mean that there is nothing to configure.
   */
  protected readonly closing = computed(() => {
    const status = this.plugin.row()?.status;
    if (!this.plugin.row()) return 'This plugin is not installed on this computer.';
    if (status?.code === 'disabled') return 'Turn the plugin on to change its settings.';
    if (status && status.code !== 'enabled') return status.sentence;
    // The three sections are counted together: no fields and no icons still leaves something to
    // set up when the plugin may use AI.
    const isEmpty = this.plugin.fields().length + this.icons().length === 0 && !this.plugin.usesAi();
    return isEmpty ? 'This plugin has nothing to configure.' : null;
  });

  constructor() {
    // A required input cannot be read while the constructor runs. The effect runs later, once the
    // input is set, and again when the page is reused for another plugin, which makes PluginValues
    // load anew.
    effect(() => this.plugin.id.set(this.id()));
  }

  /**
   * Ties each label to its control. Field names have to differ within a plugin, and the list is
   * tracked by them as well.
   */
  protected controlId({ name }: PluginSettingField): string {
    return `cvl-plugin-setting-${name}`;
  }

  protected textOf({ name }: PluginSettingField): string {
    const value = this.plugin.values()?.[name];
    // A value that is missing, null or a boolean gives an empty string, so text controls never
    // show the word null or false.
    return typeof value === 'string' ? value : '';
  }

  /**
   * Decides between a textarea and a one-line box. A field declared multiline is long, and so is
   * one whose stored text already has a line break: "a\nb" in a one-line box would lose its break,
   * because browsers strip it there.
   */
  protected isLong(field: PluginSettingField): boolean {
    return (
      field.type === 'textfield' && !field.sensitive && (field.multiline === true || this.textOf(field).includes('\n'))
    );
  }

  /** The box shows the limit in force again, whatever was typed, unless it has to be corrected. */
  protected async setLimit(box: HTMLInputElement): Promise<void> {
    await this.plugin.setLimit(box.value);
    // Written by hand because the binding does nothing when the limit stays equal. With a limit of
    // 5 and "5.00" typed, capUsd is still 5, and the box would keep "5.00". After an error the
    // typed text is left in place for the person to correct.
    if (this.plugin.error() === null) box.value = String(this.plugin.spend()?.capUsd ?? '');
  }

  /**
   * The kind is part of the key so that a view and a command with the same id can be hidden
   * separately.
   */
  #key(kind: HeaderIconKey['kind'], id: string): HeaderIconKey {
    return { pluginId: this.id(), kind, id };
  }
}
