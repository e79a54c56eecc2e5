/*
 * Shows one plugin as a card and carries out what its buttons ask. Nearly everything on the card
 * is computed from the row input: the status code decides the switch position, the reason for a
 * locked switch and the tone, so a new row is enough to redraw it. Switching and uninstalling go
 * straight through the plugin changes object, while allowing a plugin or an update opens a dialog
 * that gets the row's values as they stand at that moment. Uninstalling asks first, then revokes,
 * then removes, and that order matters.
 */
import { Component, computed, inject, input, signal } from '@angular/core';
import type { PluginRow } from '@corvelane/protocol';
import type { PluginStatusCode } from '@corvelane/protocol/model/plugins/plugins';
import { AccountInstallsService } from '../../app/account/account-installs-service.ts';
import { BRIDGE } from '../../app/bridge.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { Switch } from '../../ui/controls/choices.ts';
import { IconButton } from '../../ui/controls/icon-button.ts';
import { Panel } from '../../ui/layout/panel.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { DialogService } from '../../ui/overlays/dialog.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Tooltip } from '../../ui/overlays/tooltip.ts';
import { PermissionSentence } from '../../parts/installs/permission-sentence.ts';
import { pluginChanges } from '../../parts/installs/plugin-changes.ts';
import { PluginInstallDialogComponent } from '../../parts/installs/plugin-install-dialog.ts';
import type { PluginInstallContext } from '../../parts/installs/plugin-installing.ts';
import { PluginNotes } from './plugin-notes.ts';
import { PluginReviewPermissionsDialogComponent, type PluginReviewContext } from './plugin-review-dialog.ts';
import { hasPluginSettings, pluginTitle } from './plugin-title.ts';

/** Why a plugin cannot simply be switched on. */
const LOCKED: Readonly<Partial<Record<PluginStatusCode, string>>> = {
  'not-enabled-here': 'Enable it from the button above, so you can review what it asks for.',
  'update-needs-approval': 'This update asks for wider permissions. Review them before enabling.',
  'stopped-files-changed': 'Its files changed since you approved it. Review it before enabling.',
};
/**
 * A code without an entry has no tone. Being locked and having a tone are separate matters:
 * 'not-enabled-here' locks the switch, yet its sentence stays plain.
 */
const TONES: Readonly<Partial<Record<PluginStatusCode, string>>> = {
  'update-needs-approval': 'warning',
  'stopped-files-changed': 'warning',
  'disabled-session-errors': 'warning',
  'broken-package': 'error',
  'broken-manifest': 'error',
};

/** One plugin, with the one button that leads on when it waits for the person. */
@Component({
  selector: 'cvl-plugin-card',
  imports: [Button, IconButton, Panel, PermissionSentence, PluginNotes, Switch, Tooltip],
  template: `
    <article cvlPanel class="cvl-plugin" [attr.aria-label]="title()">
      <header>
        <h2>{{ title() }}</h2>
        @if (row().manifest; as manifest) {
          <span class="cvl-meta">Version: {{ manifest.version }} · By {{ manifest.author.name }}</span>
        }
        <div>
          @if (hasSettings()) {
            <button
              cvlIconButton="lucideSettings"
              small
              [cvlTooltip]="'Settings for ' + title()"
              (click)="ui.goPluginSettings(row().name)"
            ></button>
          }
          <button
            cvlIconButton="lucideTrash2"
            small
            [cvlTooltip]="'Uninstall ' + title()"
            [disabled]="busy()"
            (click)="uninstall()"
          ></button>
          @if (!row().error) {
            <span [title]="locked() ?? ''">
              <input
                cvlSwitch
                type="checkbox"
                [attr.aria-label]="(isOn() ? 'Disable ' : 'Enable ') + title()"
                [attr.aria-description]="locked()"
                [checked]="isOn()"
                [disabled]="locked() !== undefined"
                (change)="toggle($any($event.target))"
              />
            </span>
          }
        </div>
      </header>
      @if (row().manifest; as manifest) {
        <p>{{ manifest.description }}</p>
      }
      <p class="cvl-meta" [attr.data-tone]="tone()">{{ status().sentence }}</p>
      <cvl-plugin-notes [pluginId]="row().name" />
      @if (status().code === 'not-enabled-here' && canAllow()) {
        <button cvlButton variant="outline" size="sm" (click)="enable()">Enable…</button>
      }
      @if (status().code === 'update-needs-approval') {
        @if (status().added; as added) {
          <ul class="cvl-added">
            @for (sentence of added; track sentence) {
              <li><cvl-permission-sentence [sentence]="sentence" [permissions]="row().manifest?.permissions" /></li>
            }
          </ul>
        }
        @if (canAllow()) {
          <button cvlButton variant="outline" size="sm" (click)="review()">Review permissions</button>
        }
      }
    </article>
  `,
})
export class PluginCard {
  readonly row = input.required<PluginRow>();

  protected readonly ui = inject(UiStateService);
  readonly #engine = inject(EngineService);
  /**
   * Field initialisers run from top to bottom, so #engine has to stand above this line.
   */
  readonly #changes = pluginChanges(this.#engine, inject(BRIDGE));
  readonly #account = inject(AccountInstallsService);
  readonly #dialogs = inject(DialogService);
  readonly #confirm = inject(ConfirmService);
  readonly #toast = inject(ToastService);

  /**
   * Disables the uninstall button while an uninstall is under way, from the question about data
   * until the last step, so that a second click cannot start another run.
   */
  protected readonly busy = signal(false);
  protected readonly title = computed(() => pluginTitle(this.row()));
  /**
   * The template reads the code and the sentence on every render, so a row handed to this card has
   * to carry a status.
   */
  protected readonly status = computed(() => this.row().status!);
  protected readonly isOn = computed(() => this.status().code === 'enabled');
  /**
   * Undefined for a code that LOCKED does not list, such as 'disabled', and the template takes
   * undefined as leave to use the switch.
   */
  protected readonly locked = computed(() => LOCKED[this.status().code]);
  /**
   * Null rather than undefined text, since Angular removes an attribute that is bound to null.
   */
  protected readonly tone = computed(() => TONES[this.status().code] ?? null);
  protected readonly hasSettings = computed(() => hasPluginSettings(this.row()));
  /**
   * The same two values that enable() and review() insist on. Without this check the card would
   * offer a button that does nothing when pressed.
   */
  protected readonly canAllow = computed(() => {
    const { manifest, fingerprint } = this.row();
    return manifest !== undefined && fingerprint !== undefined;
  });

  protected async toggle(control: HTMLInputElement): Promise<void> {
    // The browser has already flipped the box when the change event arrives, so checked is the
    // state the person wants, and disabled is its opposite: ticking the box gives checked true and
    // sends false.
    await attempt({ told: this.#toast }, () => this.#changes.setPluginDisabled(this.row().name, !control.checked));
    // The binding writes to the box only when isOn() changes. After a failed attempt to enable,
    // isOn() is still false as before, so without this line the box would stay ticked.
    control.checked = this.isOn(); // whatever came of it
  }

  protected async enable(): Promise<void> {
    // A row that does not say whether the plugin runs a program counts as one that does not.
    const { name: pluginId, manifest, fingerprint, runsProgram = false } = this.row();
    if (!manifest || !fingerprint) return;
    // Passing regrant instead of offer tells the dialog that the files are already here, so it has
    // nothing to look up or import and approves exactly this fingerprint.
    await this.#dialogs.open<number, PluginInstallContext>(PluginInstallDialogComponent, {
      size: 'md',
      closeButton: false,
      context: { regrant: { pluginId, fingerprint, manifest, runsProgram } },
    });
  }

  protected async review(): Promise<void> {
    const { name: pluginId, manifest, fingerprint, runsProgram = false, status } = this.row();
    if (!manifest || !fingerprint) return;
    // The title is worked out here, because the dialog shows a name and does not see the row. A
    // status without added sentences gives an empty list.
    const context = { pluginId, name: this.title(), fingerprint, manifest, added: status?.added ?? [], runsProgram };
    await this.#dialogs.open<number, PluginReviewContext>(PluginReviewPermissionsDialogComponent, {
      size: 'md',
      closeButton: false,
      context,
    });
  }

  protected async uninstall(): Promise<void> {
    const { name } = this.row();
    this.busy.set(true);
    try {
      // Asked before the question is put, because the answer decides whether the question has a
      // checkbox at all.
      const keepsData = await this.#changes.pluginDataExists(name);
      // Spreading false adds no properties, so without stored data the checkbox key is absent from
      // the options.
      const { confirmed, checked } = await this.#confirm.askWithCheckbox({
        title: `Uninstall ${this.title()}?`,
        body: 'This plugin is installed for you alone, in this workspace folder. Uninstalling it deletes its files here and changes nothing for anyone else.',
        confirmLabel: 'Uninstall',
        ...(keepsData && { checkbox: { label: 'Also delete its data' } }),
      });
      // Returning here still runs the finally block, which frees the button, but skips the refresh
      // at the end, as nothing has changed.
      if (!confirmed) return;
      // First what it may do, so that nothing of it runs while its files go.
      await this.#changes.revokePlugin(name);
      // Reached only once the revoke has succeeded; if that throws, the files stay where they are.
      await this.#changes.removePlugin(name, checked);
      this.#account.forgetPlugin(name);
    } catch (error) {
      // A failure at whichever step ends up here, and the method then goes on to the refresh
      // below, so a plugin that was revoked but not removed is shown as it now stands.
      this.#toast.error(errorSentence(error));
    } finally {
      this.busy.set(false);
    }
    await this.#engine.refreshPluginRows();
  }
}
