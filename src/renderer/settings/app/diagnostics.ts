import { Component, inject, signal } from '@angular/core';
import { BRIDGE } from '../../app/bridge.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { Button } from '../../ui/controls/button.ts';
import { Note } from '../../ui/status/note.ts';
import { PageShell } from '../../ui/layout/page-shell.ts';
import { SettingsHeaderComponent, SettingsSectionComponent } from '../../ui/layout/settings.ts';

@Component({
  selector: 'cvl-diagnostics-settings',
  imports: [Button, Note, SettingsHeaderComponent, SettingsSectionComponent],
  hostDirectives: [PageShell],
  template: `
    <cvl-settings-header title="Diagnostics" />
    <cvl-settings-section title="Export diagnostics" description="Versions, page counts and index sizes.">
      <button sectionActions cvlButton variant="outline" [disabled]="busy()" (click)="export()">
        {{ busy() ? 'Writing…' : 'Export…' }}
      </button>
      @if (note(); as note) {
        <p cvlNote class="break-all">{{ note }}</p>
      }
    </cvl-settings-section>
  `,
})
export class DiagnosticsSettings {
  readonly #bridge = inject(BRIDGE);
  protected readonly busy = signal(false);
  protected readonly note = signal('');

  protected async export(): Promise<void> {
    this.busy.set(true);
    this.note.set('');
    try {
      const path = await this.#bridge.exportDiagnostics();
      if (path !== null) this.note.set(`Written to ${path}.`);
    } catch (error) {
      this.note.set(errorSentence(error));
    } finally {
      this.busy.set(false);
    }
  }
}
