import { Component, inject, signal } from '@angular/core';
import type { AppState } from '@corvelane/shared/bridge/window';
import { BRIDGE } from '../../app/bridge.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { LICENCES } from '../../generated/licences.ts';
import { Button } from '../../ui/controls/button.ts';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { SettingsHeaderComponent, SettingsSectionComponent } from '../../ui/layout/settings.ts';

@Component({
  selector: 'cvl-about-settings',
  imports: [Button, SettingsHeaderComponent, SettingsSectionComponent],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header title="About" />
    <cvl-settings-section title="Build">
      <dl class="cvl-facts">
        <dt>Version</dt>
        <dd>{{ state()?.version }}</dd>
        <dt>Workspace</dt>
        <dd>{{ workspace() }}</dd>
        @if (state()?.runtime; as runtime) {
          <dt>Desktop</dt>
          <dd>{{ runtime.desktop }}</dd>
          <dt>Browser</dt>
          <dd>{{ runtime.browser }}</dd>
          <dt>Node</dt>
          <dd>{{ runtime.node }}</dd>
        }
      </dl>
    </cvl-settings-section>
    <cvl-settings-section
      title="Open-source licenses"
      [description]="'Corvelane is built on ' + licences.length + ' open-source packages.'"
    >
      <div class="-mx-[14px] max-h-45 overflow-y-auto" tabindex="0" role="region" aria-label="Open-source licenses">
        <table class="cvl-table">
          @for (row of licences; track $index) {
            <tr>
              <td class="w-1/2 font-mono wrap-anywhere">{{ row[0] }}</td>
              <td>{{ row[1] }}</td>
              <td class="end">{{ row[2] }}</td>
            </tr>
          }
        </table>
      </div>
    </cvl-settings-section>
    <cvl-settings-section
      title="Reset Corvelane"
      description="Returns to onboarding: forgets the open workspace and the stored API key. Your files are not touched."
    >
      <button sectionActions cvlButton variant="destructive" (click)="reset()">Reset…</button>
    </cvl-settings-section>
  `,
})
export class AboutSettings {
  readonly #bridge = inject(BRIDGE);
  readonly #confirm = inject(ConfirmService);
  protected readonly workspace = inject(EngineService).workspaceName;
  protected readonly licences = LICENCES;
  protected readonly state = signal<AppState | null>(null);

  constructor() {
    void this.#bridge.appState().then((state) => this.state.set(state));
  }

  protected async reset(): Promise<void> {
    const agreed = await this.#confirm.ask({
      title: 'Reset Corvelane?',
      body: 'Returns to onboarding: forgets the open workspace and the stored API key.\n\nYour files are not touched.',
      confirmLabel: 'Reset',
    });
    if (agreed) await this.#bridge.resetApp();
  }
}
