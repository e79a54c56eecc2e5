import { Component, computed, inject, signal } from '@angular/core';
import { EngineService } from '../../app/engine/engine-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { TextInput } from '../../ui/controls/input.ts';
import { Icon } from '../../ui/icons/icon.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { SettingsHeaderComponent } from '../../ui/layout/settings.ts';
import { DialogService } from '../../ui/overlays/dialog.ts';
import { EmptyState } from '../../ui/status/empty-state.ts';
import { AccountOffersComponent } from '../../parts/installs/account-offers.ts';
import { PluginCard } from './plugin-card.ts';
import { PluginInstallDialogComponent } from '../../parts/installs/plugin-install-dialog.ts';
import type { PluginInstallContext } from '../../parts/installs/plugin-installing.ts';
import { pluginTitle } from './plugin-title.ts';

/** The plugins of the workspace: what state each is in, and what the person can do about it. */
@Component({
  selector: 'cvl-plugins-settings',
  imports: [AccountOffersComponent, Button, EmptyState, Icon, PluginCard, SettingsHeaderComponent, TextInput],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header title="Installed plugins">
      <button cvlButton variant="outline" (click)="install()">Install plugin…</button>
    </cvl-settings-header>
    <label class="cvl-search-box">
      <cvl-icon name="lucideSearch" size="14" />
      <input
        cvlInput
        placeholder="Search plugins…"
        aria-label="Search plugins"
        [value]="search()"
        (input)="search.set($any($event.target).value)"
      />
    </label>
    @if (rows().length) {
      <ul class="grid gap-3" aria-label="Installed plugins">
        @for (row of rows(); track row.name) {
          <li><cvl-plugin-card [row]="row" /></li>
        }
      </ul>
    } @else {
      <p cvlEmptyState class="h-50" role="status">
        <cvl-icon name="lucidePuzzle" size="24" />
        No plugins installed yet.
      </p>
    }
    <cvl-account-offers kind="plugins" />
  `,
})
export class PluginsSettings {
  readonly #engine = inject(EngineService);
  readonly #dialogs = inject(DialogService);
  protected readonly search = signal('');
  protected readonly rows = computed(() => {
    const wanted = this.search().trim().toLowerCase();
    return this.#engine
      .pluginRows()
      .filter(
        (row) =>
          row.status &&
          [pluginTitle(row), row.manifest?.description ?? ''].some((text) => text.toLowerCase().includes(wanted)),
      );
  });

  protected async install(): Promise<void> {
    await this.#dialogs.open<number, PluginInstallContext>(PluginInstallDialogComponent, {
      size: 'md',
      closeButton: false,
      context: {},
    });
  }
}
