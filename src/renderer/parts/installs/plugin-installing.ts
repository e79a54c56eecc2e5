import { computed, inject, Injectable, signal } from '@angular/core';
import type { PluginManifest } from '@corvelane/protocol/model/plugins/plugins';
import { installSheet } from '@corvelane/protocol/model/plugins/permission-sentences';
import { AccountInstallsService } from '../../app/account/account-installs-service.ts';
import { BRIDGE } from '../../app/bridge.ts';
import type { Answer } from '../../app/engine/contract.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { injectDialog } from '../../ui/overlays/dialog.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { pluginChanges } from './plugin-changes.ts';
import { type OfferedSource, sourceLookUp } from './source-look-up.ts';

export interface PluginInstallContext {
  /** A plugin that the person uses elsewhere, as the account lists it. */
  readonly offer?: OfferedSource & { readonly pluginId: string; readonly fingerprint: string | undefined };
  /** A plugin that is installed and waits to be allowed on this computer. */
  readonly regrant?: { pluginId: string; fingerprint: string; manifest: PluginManifest; runsProgram: boolean };
}

type Found = Answer<'plugin.importPreview'>['entries'][number];

/** Finds plugins at a source, and installs one with what the person allows it. */
@Injectable()
export class PluginInstalling {
  readonly #engine = inject(EngineService);
  readonly #changes = pluginChanges(this.#engine, inject(BRIDGE));
  readonly #account = inject(AccountInstallsService);
  readonly #toast = inject(ToastService);
  readonly #dialog = injectDialog<PluginInstallContext, number>();

  readonly isRegrant = this.#dialog.context.regrant !== undefined;
  readonly installing = signal(false);
  readonly selectedId = signal<string | null>(null);
  readonly lookUp = sourceLookUp<Found>({
    look: this.#changes.previewPluginImport,
    folder: ['Choose a plugin folder', 'Install from this folder'],
    found: (usable) => {
      const { offer } = this.#dialog.context;
      const chosen = offer ? usable.find(({ id }) => id === offer.pluginId) : usable.length === 1 && usable[0];
      this.selectedId.set(chosen ? chosen.id : null);
    },
  });

  readonly #installed = this.#toRegrant();
  readonly selected = computed(
    () => this.#installed ?? this.lookUp.entries().find(({ id }) => id === this.selectedId()),
  );
  readonly offerDiffers = computed(() => {
    const { offer } = this.#dialog.context;
    const { id, fingerprint } = this.selected() ?? {};
    return (
      offer !== undefined && id === offer.pluginId && fingerprint !== undefined && fingerprint !== offer.fingerprint
    );
  });
  readonly offerGone = computed(() => {
    const { offer } = this.#dialog.context;
    const { id, entries } = this.lookUp;
    return offer !== undefined && id() !== null && !entries().some((entry) => entry.id === offer.pluginId);
  });
  readonly canInstall = computed(() => {
    const selected = this.selected();
    return selected !== undefined && selected.error === undefined && !this.installing();
  });

  constructor() {
    const { offer } = this.#dialog.context;
    if (offer) this.lookUp.begin(offer);
  }

  async install(): Promise<void> {
    const entry = this.selected();
    if (!entry || !this.canInstall()) return;
    await attempt({ told: this.lookUp.error, busy: this.installing }, async () => {
      const fingerprint = this.#dialog.context.regrant?.fingerprint ?? (await this.#import(entry));
      await this.#changes.allowPlugin(entry.id, fingerprint, entry.permissions);
      this.#toast.success(`${this.isRegrant ? 'Enabled' : 'Installed'} ${entry.name}.`);
      void this.#account.publishPlugin(entry.id);
      this.#dialog.close(1);
    });
  }

  #toRegrant(): Found | undefined {
    const { regrant } = this.#dialog.context;
    if (!regrant) return undefined;
    const { pluginId: id, manifest, runsProgram } = regrant;
    const { name, version, description, permissions = {} } = manifest;
    return { id, name, version, description, replaces: false, sheet: installSheet(manifest, runsProgram), permissions };
  }

  /** Answers the fingerprint of what is installed now, which need not be what was looked at. */
  async #import({ id, name }: Found): Promise<string> {
    await this.#changes.importPlugins(this.lookUp.id()!, [id]);
    const installed = (await this.#engine.listPlugins()).find((row) => row.name === id);
    if (installed?.fingerprint !== undefined) return installed.fingerprint;
    throw new Error(`${name} installed, but Corvelane could not confirm its files. Uninstall it and install it again.`);
  }
}
