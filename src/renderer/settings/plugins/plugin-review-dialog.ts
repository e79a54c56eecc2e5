/*
 * Lists what an update newly asks for and records the person's approval. The card hands over a
 * context with the row's values, which the template shows and approve() sends on. Approval covers
 * the fingerprint and the manifest's whole set of permissions, after which the dialog reports
 * success, publishes the plugin to the account and closes with 1. Cancelling closes it without a
 * result and changes nothing.
 */
import { Component, inject, signal } from '@angular/core';
import type { PluginManifest } from '@corvelane/protocol/model/plugins/plugins';
import { AccountInstallsService } from '../../app/account/account-installs-service.ts';
import { BRIDGE } from '../../app/bridge.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { SecureRoot } from '../../ui/behaviour/secure-root.ts';
import { Button } from '../../ui/controls/button.ts';
import { DIALOG, injectDialog } from '../../ui/overlays/dialog.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { Note } from '../../ui/status/note.ts';
import { PermissionSentence } from '../../parts/installs/permission-sentence.ts';
import { pluginChanges } from '../../parts/installs/plugin-changes.ts';

export interface PluginReviewContext {
  pluginId: string;
  name: string;
  /**
   * Names the files the approval is for; it comes from the same row as the manifest, and the two
   * have to stay together.
   */
  fingerprint: string;
  manifest: PluginManifest;
  /** The sentences for what the update newly asks for. */
  added: readonly string[];
  /**
   * Adds a line about the connector to the list and has no part in the approval itself.
   */
  runsProgram: boolean;
}

/** Asks before an update may do more than was approved. */
@Component({
  selector: 'cvl-plugin-review-permissions-dialog',
  hostDirectives: [SecureRoot],
  imports: [Button, DIALOG, Note, PermissionSentence],
  template: `
    <h2 cvlDialogTitle>Review permissions for {{ plugin.name }}</h2>
    <div class="mt-4 grid grid-cols-1 gap-4">
      <section class="cvl-grants" aria-labelledby="plugin-added">
        <h3 id="plugin-added">This update asks for these new permissions:</h3>
        <ul class="cvl-added">
          @for (sentence of plugin.added; track sentence) {
            <li><cvl-permission-sentence [sentence]="sentence" [permissions]="plugin.manifest.permissions" /></li>
          }
        </ul>
        @if (plugin.runsProgram) {
          <p class="cvl-meta">Its connector runs as a program on your computer.</p>
        }
      </section>
      @if (error(); as error) {
        <p cvlNote="error">{{ error }}</p>
      }
    </div>
    <footer cvlPlainFooter>
      <button cvlButton variant="outline" (click)="dialog.close()">Cancel</button>
      <button cvlButton [disabled]="approving()" (click)="approve()">
        {{ approving() ? 'Approving…' : 'Approve' }}
      </button>
    </footer>
  `,
})
export class PluginReviewPermissionsDialogComponent {
  protected readonly dialog = injectDialog<PluginReviewContext, number>();
  /**
   * A plain object taken when the dialog opens, so what is approved is what was on display, even
   * if the plugin's row changes meanwhile.
   */
  protected readonly plugin = this.dialog.context;
  readonly #changes = pluginChanges(inject(EngineService), inject(BRIDGE));
  readonly #account = inject(AccountInstallsService);
  readonly #toast = inject(ToastService);
  protected readonly approving = signal(false);
  protected readonly error = signal<string | null>(null);

  protected async approve(): Promise<void> {
    // Keeps a second click from approving twice while the first is still under way.
    if (this.approving()) return;
    await attempt({ told: this.error, busy: this.approving }, async () => {
      const { pluginId, fingerprint, manifest, name } = this.plugin;
      // All permissions of the manifest are passed, not just the new ones: the added sentences are
      // text for display and cannot stand for a grant.
      await this.#changes.allowPlugin(pluginId, fingerprint, manifest.permissions);
      this.#toast.success(`Approved new permissions for ${name}.`);
      // Left to run by itself, so closing does not wait for the account. This line and its
      // neighbours are reached only when the approval went through; otherwise the dialog stays
      // open with the error.
      void this.#account.publishPlugin(pluginId);
      this.dialog.close(1);
    });
  }
}
