/*
 * Loads and saves the settings of the plugin whose id is set from outside. A change of that id, or
 * of whether the plugin is enabled, clears everything and starts a new load. Plain values, secrets
 * and the spending limit take three separate ways out, and each compares the id after waiting, so
 * that an answer for one plugin does not land on another. Plain values are queued by plugin and
 * written one at a time.
 */
import { computed, effect, inject, Injectable, signal, untracked } from '@angular/core';
import type { PluginSettingField } from '@corvelane/protocol/model/plugins/plugin-contributions';
import type { PluginSpendSummary } from '@corvelane/protocol/model/plugins/plugin-spend';
import { BRIDGE } from '../../app/bridge.ts';
import { inBackground, turns } from '../../app/engine/connection/reads.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { errorSentence } from '../../app/failure-sentences.ts';
import { SettingsService } from '../../app/settings/settings-service.ts';
import { pluginChanges } from '../../parts/installs/plugin-changes.ts';

type Values = Readonly<Record<string, string | boolean | null>>;

/** What a plugin's settings say, each kept where it belongs: the workspace, the keychain, the workspace's limits. */
@Injectable()
export class PluginValues {
  readonly #engine = inject(EngineService);
  readonly #bridge = inject(BRIDGE);
  readonly #changes = pluginChanges(this.#engine, this.#bridge);
  readonly #settings = inject(SettingsService);
  readonly #loads = turns();

  readonly id = signal('');
  readonly row = computed(() => this.#engine.pluginRows().find(({ name }) => name === this.id()));
  readonly enabled = computed(() => this.row()?.status?.code === 'enabled');
  /**
   * Empty unless the plugin is enabled and its row has no error, so the page offers no controls
   * for a plugin that could not use them.
   */
  readonly fields = computed<readonly PluginSettingField[]>(() => {
    const row = this.row();
    return this.enabled() && row?.error === undefined ? (row?.manifest?.contributes?.settings ?? []) : [];
  });
  readonly usesAi = computed(() => this.enabled() && this.row()?.manifest?.permissions?.ai === true);

  /** Null until they are read. */
  readonly values = signal<Values | null>(null);
  readonly error = signal<string | null>(null);
  /** Which secrets have a value; the values stay with the shell. */
  readonly secretsSet = signal<Readonly<Record<string, boolean>>>({});
  readonly drafts = signal<Readonly<Record<string, string>>>({});
  readonly savingSecret = signal<string | null>(null);
  readonly spend = signal<PluginSpendSummary | null>(null);
  /** By plugin, what is still to be written. */
  readonly #owed = new Map<string, Record<string, string | boolean>>();
  #writing = false;

  constructor() {
    effect(() => {
      // Reading enabled() here makes the effect depend on it, so that switching the plugin on
      // loads its values.
      const [id] = [this.id(), this.enabled()];
      // The load runs at once up to its first wait and reads signals on the way; untracked keeps
      // those from setting off the effect again.
      untracked(() => {
        this.values.set(null);
        this.error.set(null);
        this.secretsSet.set({});
        this.drafts.set({});
        this.spend.set(null);
        if (id) inBackground("Reading a plugin's settings", this.#load(id));
      });
    });
  }

  set(name: string, value: string | boolean): void {
    const values = { ...this.values(), [name]: value };
    this.values.set(values);
    // Secrets are left out, as they are saved through the bridge and must not end up among the
    // plain values.
    const plain = this.fields().filter(({ sensitive }) => !sensitive);
    // Replaces what was still owed for this plugin with a full set. A field without a value takes
    // its default, and failing that false for a checkbox or an empty text for the rest.
    this.#owed.set(
      this.id(),
      Object.fromEntries(
        plain.map(({ name, type, default: preset }) => [
          name,
          values[name] ?? preset ?? (type === 'checkbox' ? false : ''),
        ]),
      ),
    );
    inBackground("Saving a plugin's settings", this.#writeOwed());
  }

  async pickFolder(name: string): Promise<void> {
    const id = this.id();
    const picked = await this.#engine.pickFolderInsideWorkspace('Choose a folder', 'Use this folder');
    // The person may have moved to another plugin while the folder picker was open, and the path
    // is not meant for that one.
    if (picked === null || id !== this.id()) return;
    if ('error' in picked) this.error.set(picked.error);
    else this.set(name, picked.path);
  }

  setDraft(name: string, text: string): void {
    this.drafts.update((drafts) => ({ ...drafts, [name]: text }));
  }

  async saveSecret(name: string): Promise<void> {
    const [id, value] = [this.id(), this.drafts()[name]?.trim()];
    // One secret is saved at a time, whichever field it belongs to, and a blank draft does not
    // overwrite a stored one.
    if (!value || this.savingSecret() !== null) return;
    this.savingSecret.set(name);
    this.error.set(null);
    try {
      await this.#bridge.pluginSetSetting(id, name, value);
      if (id !== this.id()) return;
      this.secretsSet.update((set) => ({ ...set, [name]: true }));
      this.setDraft(name, '');
    } catch (error) {
      if (id === this.id()) this.error.set(errorSentence(error));
    } finally {
      this.savingSecret.set(null);
    }
  }

  /** Nothing for the application's own limit. */
  async setLimit(text: string): Promise<void> {
    const [id, typed] = [this.id(), text.trim()];
    const limit = typed ? Number(typed) : null;
    // An empty text gives null and passes, "0" is a valid limit of 0, while "-1" and "abc", which
    // becomes NaN, are refused before anything is stored.
    if (limit !== null && !(Number.isFinite(limit) && limit >= 0)) {
      this.error.set('A monthly cap must be a number of dollars, or empty for the default.');
      return;
    }
    this.error.set(null);
    try {
      this.#settings.setPluginMonthlyBudget(id, limit);
      // The limit is flushed before the spend is read, so the summary is not asked for while the
      // change is still pending.
      await this.#settings.flushNow();
      await this.#readSpend(id);
    } catch (error) {
      if (id === this.id()) this.error.set(errorSentence(error));
    }
  }

  async #load(id: string): Promise<void> {
    // Taken before the check below, so that a plugin being switched off also outdates a load still
    // running for it.
    const isNewest = this.#loads();
    try {
      if (!this.enabled()) return;
      const values = await this.#changes.getPluginSettings(id);
      if (!isNewest()) return;
      this.values.set(values);
      const secrets = this.fields().flatMap(({ name, sensitive }) => (sensitive ? [name] : []));
      // Without sensitive fields there is nothing to ask the bridge, and an empty set stands in
      // for its answer.
      const { set } = secrets.length ? await this.#bridge.pluginSettingsState(id, secrets) : { set: {} };
      if (!isNewest()) return;
      this.secretsSet.set(set);
      if (this.usesAi()) await this.#readSpend(id);
    } catch (error) {
      if (isNewest()) this.error.set(errorSentence(error));
    }
  }

  async #readSpend(id: string): Promise<void> {
    const spend = await this.#changes.pluginSpend(id);
    if (id === this.id()) this.spend.set(spend);
  }

  /** One write after the other, so that the last values win. */
  async #writeOwed(): Promise<void> {
    // The loop already running picks up what was just added, so a second one is not needed.
    if (this.#writing) return;
    this.#writing = true;
    // A Map visits entries that are added during the loop. Each entry is deleted before its write,
    // so a change made meanwhile goes in at the end and gets a turn of its own.
    for (const [id, values] of this.#owed) {
      this.#owed.delete(id);
      if (id === this.id()) this.error.set(null);
      try {
        await this.#changes.savePluginSettings(id, values);
      } catch (error) {
        if (id === this.id()) this.error.set(errorSentence(error));
      }
    }
    this.#writing = false;
  }
}
