/*
 * Compares the plugins and themes listed in the account with those on this device, offers what is
 * missing and sends what is used here. The account's document lives in the `listed` signal; the
 * offers are computed from it, so they follow whenever it or the engine's rows change. An answer
 * goes through `apply`, a change made here through `publish`. As the two can cross, changes sent
 * meanwhile are collected and laid over the answer.
 */
import { computed, signal } from '@angular/core';
import type { ThemeRow } from '@corvelane/protocol';
import {
  EMPTY_PERSONAL_SETTINGS,
  mergePersonalSettings,
  mergePersonalSettingsChanges,
  type PersonalSettings,
  type PersonalSettingsChanges,
} from '@corvelane/protocol/model/settings/personal-settings';
import type { Engine } from '../engine/engine.ts';

/** A plugin or theme that the person uses elsewhere and this device lacks. */
export interface InstallOffer {
  /** The name of its folder. */
  key: string;
  label: string;
  source: string;
  sourceLabel: string;
  /** Of a plugin, as the person approved it. */
  fingerprint?: string;
  /** Its folder may be on another computer. */
  action: 'install' | 'choose-folder';
}

/** What was sent since it was opened, so that an older answer of the account cannot undo it. */
interface SentChanges {
  changes: PersonalSettingsChanges;
}

interface Surroundings {
  engine: Pick<
    Engine,
    'pluginRows' | 'pluginRowsLoaded' | 'listInstalls' | 'listPlugins' | 'listThemes' | 'localFolder'
  >;
  /** Null until they are known. */
  themes: () => readonly ThemeRow[] | null;
  isSignedIn: () => boolean;
  send: (changes: PersonalSettingsChanges) => void;
}

const LOCAL = 'local:';
/**
 * Stands in when the engine fails to look up a folder, so the offer asks for a folder and shows
 * the bare source.
 */
const UNKNOWN_FOLDER = { folder: null, exists: false };

/** Keeps the account's list of the plugins and themes that the person uses. */
export function accountInstalls({ engine, themes, isSignedIn, send }: Surroundings) {
  const listed = signal(EMPTY_PERSONAL_SETTINGS);
  /** Where the listed sources on a computer are, and whether that is this one. */
  const folders = signal<ReadonlyMap<string, { folder: string | null; exists: boolean }>>(new Map());
  // There is one entry for each answer still awaited, as several can be on their way at once.
  const collecting = new Set<SentChanges>();

  function offers<Entry extends { source: string }>(
    entries: Readonly<Record<string, Entry>> | undefined,
    here: readonly { name: string }[],
    labelOf: (entry: Entry) => { label: string; fingerprint?: string },
  ): InstallOffer[] {
    // An entry counts as present when something here has the same name as its key, whatever its
    // source.
    return Object.entries(entries ?? {})
      .filter(([key]) => !here.some(({ name }) => name === key))
      .map(([key, entry]) => {
        const { source } = entry;
        const local = folders().get(source);
        // Only a local source whose folder was looked up and not found needs a folder from the
        // person. A source without an entry in `folders` is offered for install.
        const action: InstallOffer['action'] = local && !local.exists ? 'choose-folder' : 'install';
        return { key, ...labelOf(entry), source, sourceLabel: local?.folder ?? source, action };
      })
      .toSorted((a, b) => a.label.localeCompare(b.label));
  }

  function noteSent(changes: PersonalSettingsChanges): void {
    for (const open of collecting) open.changes = mergePersonalSettingsChanges(open.changes, changes);
  }

  function publish(changes: PersonalSettingsChanges): void {
    send(changes);
    // The local list changes at once, without waiting for the account to answer.
    listed.update((document) => mergePersonalSettings(document, changes));
    noteSent(changes);
  }

  // To be opened before the account is asked, then given to `apply` or ended with
  // `stopCollecting`. Until then it takes in each change that is sent.
  function collectSent(): SentChanges {
    const open = { changes: {} };
    collecting.add(open);
    return open;
  }

  async function findFolders({ plugins = {}, themes: listedThemes = {} }: PersonalSettings): Promise<void> {
    const sources = [...Object.values(plugins), ...Object.values(listedThemes)].map(({ source }) => source);
    // Each source is looked up once. A failed lookup is stored too, so it is not tried again while
    // this list lives.
    const unknown = new Set(sources.filter((source) => source.startsWith(LOCAL) && !folders().has(source)));
    const found = await Promise.all(
      [...unknown].map(
        async (source) => [source, await engine.localFolder(source).catch(() => UNKNOWN_FOLDER)] as const,
      ),
    );
    // Merged into the map as it is now, because another lookup may have finished during the wait.
    folders.update((known) => new Map([...known, ...found]));
  }

  /** What is installed here and the person lets run; null while the engine cannot say. */
  async function usedHere(): Promise<Required<Pick<PersonalSettings, 'plugins' | 'themes'>> | null> {
    try {
      const [installs, pluginRows, themeRows] = await Promise.all([
        engine.listInstalls(),
        engine.listPlugins(),
        engine.listThemes(),
      ]);
      const plugins = installs.plugins.flatMap(({ id, source }) => {
        const { manifest, approvedFingerprint, status } = pluginRows.find(({ name }) => name === id) ?? {};
        // A plugin that the person switched off still counts as used; one with any other status,
        // or without an approved fingerprint, is left out.
        const isUsed = status?.code === 'enabled' || status?.code === 'disabled';
        if (!manifest || !approvedFingerprint || !isUsed) return [];
        return [[id, { name: manifest.name, source, fingerprint: approvedFingerprint }] as const];
      });
      const themesHere = installs.themes.flatMap(({ name, source }) => {
        const label = themeRows.find((row) => row.name === name)?.manifest?.label;
        return label ? [[name, { label, source }] as const] : [];
      });
      return { plugins: Object.fromEntries(plugins), themes: Object.fromEntries(themesHere) };
    } catch (error) {
      console.warn('the plugins and themes in use could not be listed', error);
      return null;
    }
  }

  /** Sends those in use here that `isWanted` picks. */
  async function publishUsed(isWanted: (kind: 'plugins' | 'themes', key: string) => boolean): Promise<void> {
    const used = await usedHere();
    if (!used) return;
    const wanted = (['plugins', 'themes'] as const)
      .map((kind) => [kind, Object.entries(used[kind]).filter(([key]) => isWanted(kind, key))] as const)
      .filter(([, entries]) => entries.length > 0)
      .map(([kind, entries]) => [kind, Object.fromEntries(entries)]);
    // When nothing was picked, no empty change goes to the account.
    if (wanted.length > 0) publish(Object.fromEntries(wanted) as PersonalSettingsChanges);
  }

  return {
    offeredPlugins: computed(() =>
      isSignedIn() && engine.pluginRowsLoaded()
        ? offers(listed().plugins, engine.pluginRows(), ({ name, fingerprint }) => ({ label: name, fingerprint }))
        : [],
    ),
    offeredThemes: computed(() => {
      // Themes still unknown give no offers; taken as an empty list, they would make every listed
      // theme look missing.
      const here = themes();
      return isSignedIn() && here ? offers(listed().themes, here, ({ label }) => ({ label })) : [];
    }),

    collectSent,
    noteSent,
    // For a request that ends without an answer; otherwise its collection would go on growing.
    stopCollecting: (open: SentChanges): void => void collecting.delete(open),
    /** Takes in what the account answered. */
    apply: async (document: PersonalSettings, sent = collectSent()): Promise<void> => {
      // The folders come first, so that an offer does not appear with the wrong action. The
      // collection stays open during this wait and is closed right before the list is set, with no
      // pause in which a change could slip through.
      await findFolders(document);
      collecting.delete(sent);
      listed.set(mergePersonalSettings(document, sent.changes));
    },

    publishPlugin: (id: string) => publishUsed((kind, key) => kind === 'plugins' && key === id),
    publishThemes: (names: readonly string[]) => publishUsed((kind, key) => kind === 'themes' && names.includes(key)),
    // Goes by key alone: an entry already listed is not sent again, even if its source or
    // fingerprint differs here.
    publishMissing: () => publishUsed((kind, key) => !Object.hasOwn(listed()[kind] ?? {}, key)),
    // Null marks the entry as removed, which leaving the key out of the changes would not say.
    forgetPlugin: (id: string): void => publish({ plugins: { [id]: null } }),
    forgetTheme: (name: string): void => publish({ themes: { [name]: null } }),
  };
}
