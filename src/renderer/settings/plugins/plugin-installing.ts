/*
 * Holds the state of the install dialog, from the source a person types or picks to the approved
 * plugin. Text goes through setSource, which drops earlier results and waits for a pause before
 * preview looks the source up; a picked folder or an offer skips the wait. The preview fills found
 * and may select an entry, and install imports that entry, reads back its fingerprint and approves
 * it. A regrant starts with its one entry in place and goes directly to approval. Each lookup
 * takes a turn, and an answer whose turn has passed is dropped.
 */
import { computed, DestroyRef, inject, Injectable, signal } from '@angular/core';
import type { PluginManifest } from '@corvelane/protocol/model/plugins/plugins';
import { installSheet } from '@corvelane/protocol/model/plugins/permission-sentences';
import { AccountInstallsService } from '../../app/account/account-installs-service.ts';
import { BRIDGE } from '../../app/bridge.ts';
import { turns } from '../../app/engine/connection/reads.ts';
import type { Answer } from '../../app/engine/contract.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { injectDialog } from '../../ui/overlays/dialog.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { pluginChanges } from './plugin-changes.ts';

/** Whoever pauses for so long has finished typing. */
const TYPING_MS = 500;

export interface PluginInstallContext {
  /** A plugin that the person uses elsewhere, as the account lists it. */
  readonly offer?: { pluginId: string; source: string; fingerprint: string | undefined; chooseFolder: boolean };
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
  /** An answer to what the box no longer says is nobody's. */
  readonly #lookUps = turns();
  #typing: ReturnType<typeof setTimeout> | undefined;

  /**
   * Fixed for the life of the dialog, as the context does not change, so a plain value does
   * instead of a signal.
   */
  readonly isRegrant = this.#dialog.context.regrant !== undefined;
  readonly source = signal('');
  readonly previewing = signal(false);
  readonly installing = signal(false);
  readonly error = signal<string | null>(null);
  /** What the engine calls the source that was looked at. */
  readonly #previewedId = signal<string | null>(null);
  readonly found = signal<readonly Found[]>([]);
  readonly selectedId = signal<string | null>(null);

  readonly selected = computed(() => this.found().find(({ id }) => id === this.selectedId()));
  /**
   * True when the selected entry is the offered plugin but its files are not the ones the account
   * listed. An entry found without a fingerprint does not count as different, because there is
   * nothing to compare.
   */
  readonly offerDiffers = computed(() => {
    const { offer } = this.#dialog.context;
    const { id, fingerprint } = this.selected() ?? {};
    return (
      offer !== undefined && id === offer.pluginId && fingerprint !== undefined && fingerprint !== offer.fingerprint
    );
  });
  /**
   * Waits for a finished lookup: while #previewedId is null, an empty list means that nobody has
   * looked yet. An entry with an error still counts as present.
   */
  readonly offerGone = computed(() => {
    const { offer } = this.#dialog.context;
    return offer !== undefined && this.#previewedId() !== null && !this.found().some(({ id }) => id === offer.pluginId);
  });
  readonly canPreview = computed(() => this.source().trim() !== '' && !this.previewing());
  readonly canInstall = computed(() => {
    const selected = this.selected();
    return selected !== undefined && selected.error === undefined && !this.installing();
  });

  constructor() {
    // Stops a lookup that has not begun and outdates one that has, so that a late answer writes
    // nothing after the dialog is gone.
    inject(DestroyRef).onDestroy(() => {
      clearTimeout(this.#typing);
      this.#lookUps();
    });
    const { offer, regrant } = this.#dialog.context;
    if (offer?.chooseFolder) void this.browse();
    else if (offer) void this.#choose(offer.source);
    if (!regrant) return;
    const { pluginId: id, manifest, runsProgram } = regrant;
    const { name, version, description, permissions = {} } = manifest;
    const sheet = installSheet(manifest, runsProgram);
    // Built from the manifest in the shape a preview would answer, so that selection and install()
    // work the same way for a regrant.
    this.found.set([{ id, name, version, description, replaces: false, sheet, permissions }]);
    this.selectedId.set(id);
  }

  /** For every key typed. */
  setSource(source: string): void {
    clearTimeout(this.#typing);
    // Taking a turn without keeping it makes a running lookup outdated.
    this.#lookUps();
    // The outdated lookup will not reset this flag itself, and canPreview would stay false for the
    // new text.
    this.previewing.set(false);
    this.source.set(source);
    this.#previewedId.set(null);
    this.found.set([]);
    this.selectedId.set(null);
    this.error.set(null);
    if (source.trim()) this.#typing = setTimeout(() => void this.preview(), TYPING_MS);
  }

  async browse(): Promise<void> {
    const folder = await this.#engine.pickFolder('Choose a plugin folder', 'Install from this folder');
    // Null means that no folder was picked, and the source then stays as it was.
    if (folder !== null) await this.#choose(`local:${folder}`);
  }

  async preview(): Promise<void> {
    // A preview started by hand replaces the one the timer would start for the same text.
    clearTimeout(this.#typing);
    if (!this.canPreview()) return;
    const isNewest = this.#lookUps();
    this.previewing.set(true);
    this.error.set(null);
    try {
      const { id, entries, error = null } = await this.#changes.previewPluginImport(this.source().trim());
      if (!isNewest()) return;
      this.#previewedId.set(id);
      this.found.set(entries);
      const usable = entries.filter((entry) => entry.error === undefined);
      const { offer } = this.#dialog.context;
      // With an offer, only the offered plugin may be selected. Otherwise a single usable entry
      // is: of three entries with two in error, the third is selected, while two usable ones leave
      // the choice to the person.
      const chosen = offer ? usable.find((entry) => entry.id === offer.pluginId) : usable.length === 1 && usable[0];
      this.selectedId.set(chosen ? chosen.id : null);
      this.error.set(error);
    } catch (error) {
      if (isNewest()) this.error.set(errorSentence(error));
    } finally {
      // An outdated lookup must leave the flag alone, since it may now belong to a newer one.
      if (isNewest()) this.previewing.set(false);
    }
  }

  async install(): Promise<void> {
    const entry = this.selected();
    if (!entry || !this.canInstall()) return;
    this.installing.set(true);
    this.error.set(null);
    try {
      // The import is skipped for a regrant, whose fingerprint came with the context.
      const fingerprint = this.#dialog.context.regrant?.fingerprint ?? (await this.#import(entry));
      await this.#changes.allowPlugin(entry.id, fingerprint, entry.permissions);
      this.#toast.success(`${this.isRegrant ? 'Enabled' : 'Installed'} ${entry.name}.`);
      // Not awaited, so the dialog closes without waiting for the account.
      void this.#account.publishPlugin(entry.id);
      this.#dialog.close(1);
    } catch (error) {
      this.error.set(errorSentence(error));
    } finally {
      this.installing.set(false);
    }
  }

  #choose(source: string): Promise<void> {
    this.setSource(source);
    return this.preview();
  }

  /** Answers the fingerprint of what is installed now, which need not be what was looked at. */
  async #import({ id, name }: Found): Promise<string> {
    // The id is set by the preview that also filled the selection, and setSource clears both
    // together, so it is present for an entry that was selected from a lookup.
    await this.#changes.importPlugins(this.#previewedId()!, [id]);
    const installed = (await this.#engine.listPlugins()).find((row) => row.name === id);
    if (installed?.fingerprint !== undefined) return installed.fingerprint;
    throw new Error(`${name} installed, but Corvelane could not confirm its files. Uninstall it and install it again.`);
  }
}
