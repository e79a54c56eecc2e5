/*
 * Installs a bundle's program for a connector that already exists. BundleForm fills the
 * BundleDraft held here; install() then lets the draft install the file, writes the resulting
 * settings to the connector, resets the draft and starts a test. The panel reads the same draft to
 * decide whether the Install button is shown and enabled.
 */
import { Component, inject, input, signal } from '@angular/core';
import { type Connector, ownEntry } from '@corvelane/protocol';
import { inBackground } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { ConnectorTestService } from '../../parts/connectors/connector-test-service.ts';
import { Button } from '../../ui/controls/button.ts';
import { SettingsSectionComponent } from '../../ui/layout/settings.ts';
import { Note } from '../../ui/status/note.ts';
import { BundleDraft } from '../bundle/bundle-draft.ts';
import { BundleForm } from '../bundle/bundle-form.ts';
import { connectorChanges } from '../connector-changes.ts';

/** For a connector whose program somebody else installed: the same file brings it to this computer. */
@Component({
  selector: 'cvl-bundle-panel',
  imports: [BundleForm, Button, Note, SettingsSectionComponent],
  template: `
    <cvl-settings-section title="Install this bundle on this computer" [description]="purpose()">
      <cvl-bundle-form chooseLabel="Choose .mcpb file" [draft]="bundle" />
      @if (bundle.preview()) {
        <button cvlButton class="mt-4" [disabled]="installing() || !bundle.complete()" (click)="install()">
          {{ installing() ? 'Installing…' : 'Install' }}
        </button>
      }
      @if (error(); as error) {
        <p cvlNote="error" class="mt-4">{{ error }}</p>
      }
    </cvl-settings-section>
  `,
})
export class BundlePanel {
  readonly connector = input.required<Connector>();

  readonly #engine = inject(EngineService);
  readonly #changes = connectorChanges(this.#engine);
  readonly #tests = inject(ConnectorTestService);
  protected readonly installing = signal(false);
  protected readonly error = signal<string | null>(null);
  /**
   * Given as a function because the required connector input has no value yet while the fields are
   * set up, and reading it then would throw.
   */
  protected readonly bundle = new BundleDraft(() => {
    const { id } = this.connector();
    // A connector without a connection entry counts as having no secrets set.
    return { id, secretsSet: ownEntry(this.#engine.connectorConnections(), id)?.secretsSet ?? [] };
  });

  protected purpose(): string {
    return `${this.connector().name} runs a program that was shared with your team as an .mcpb file. Install the same file here to use this connector on this computer.`;
  }

  protected async install(): Promise<void> {
    // The template reads both signals, for the button and the error note; nothing else in this
    // class sets them.
    await attempt({ told: this.error, busy: this.installing }, async () => {
      // The title is left out of the patch, so the connector's name is not replaced by the
      // bundle's. What remains after id and title is written as it is.
      const { id, title: _, ...program } = await this.bundle.install();
      await this.#changes.updateConnector(id, program);
      // Comes after the update, so a failure in either step above skips it and the person's
      // answers are not cleared here.
      this.bundle.reset();
      // Not awaited: the install is over before the test is, and a failed test is not reported as
      // a failed install.
      inBackground('Testing an installed bundle', this.#tests.afterConnected(id));
    });
  }
}
