import { Component, inject } from '@angular/core';
import { buildConfig } from '@corvelane/shared/build-config';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { TelemetrySettingsService } from '../../app/monitoring/telemetry-settings-service.ts';
import { Switch } from '../../ui/controls/choices.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { SettingsHeaderComponent, SettingsRow, SettingsSectionComponent } from '../../ui/layout/settings.ts';
import { ToastService } from '../../ui/overlays/toast.ts';

@Component({
  selector: 'cvl-privacy-settings',
  imports: [SettingsHeaderComponent, SettingsRow, SettingsSectionComponent, Switch],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header
      title="Privacy"
      description="Reports never include your pages, your files or anything you type."
    />
    <cvl-settings-section>
      @for (choice of choices; track choice.id) {
        <label cvlSettingsRow>
          <span> {{ choice.label }}<span class="cvl-hint">{{ choice.hint }}</span> </span>
          <input
            type="checkbox"
            cvlSwitch
            [attr.aria-label]="choice.label"
            [checked]="telemetry[choice.id]()"
            (change)="set(choice.id, $any($event.target))"
          />
        </label>
      }
    </cvl-settings-section>
    <p><a class="cvl-link" target="_blank" rel="noopener" [href]="policy">Privacy policy</a></p>
  `,
})
export class PrivacySettings {
  protected readonly telemetry = inject(TelemetrySettingsService);
  readonly #toast = inject(ToastService);
  protected readonly policy = `${buildConfig.website}/privacy`;
  protected readonly choices = [
    {
      id: 'crashReports',
      label: 'Crash reports',
      hint: 'When the app stops unexpectedly: what went wrong, where and the app version.',
    },
    { id: 'analytics', label: 'Usage analytics', hint: 'Which features are used, under a random id.' },
  ] as const;

  constructor() {
    inBackground('Reading the privacy choices', this.telemetry.load());
  }

  protected async set(id: 'crashReports' | 'analytics', control: HTMLInputElement): Promise<void> {
    try {
      await this.telemetry.set({ [id]: control.checked });
    } catch (error) {
      console.warn('a privacy choice could not be stored', error);
      control.checked = this.telemetry[id]();
      this.#toast.error('That privacy setting could not be saved. The switch has gone back to its stored position.');
    }
  }
}
