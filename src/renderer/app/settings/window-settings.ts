import { computed, signal } from '@angular/core';
import {
  ownEntry,
  type PersonalSettings,
  type PersonalSettingsChanges,
  type ProfileSettings,
} from '@corvelane/protocol';
import type { Bridge } from '../bridge.ts';
import type { Engine } from '../engine/engine.ts';
import { accountLink } from './account-link.ts';
import { accountFormOf, workspaceFormOf } from './account-settings.ts';
import { approvals } from './approvals.ts';
import { deviceState } from './device-state.ts';
import { movedEntry } from './moved-paths.ts';
import { preferences } from './preferences.ts';
import { providerCheck } from './provider-check.ts';
import { settingsStore } from './settings-store.ts';
import { spendingSettings } from './spending-settings.ts';

type SettingsEngine = Pick<
  Engine,
  | 'ready'
  | 'settings'
  | 'patchSettings'
  | 'onReconnect'
  | 'onFolderBack'
  | 'addPathLifecycleListener'
  | 'actorName'
  | 'rememberModel'
  | 'refreshModelCatalogs'
  | 'externalState'
  | 'cloudSyncStatus'
>;

export function windowSettings(
  engine: SettingsEngine,
  bridge: Pick<Bridge, 'workspaceState' | 'appState' | 'providerState'>,
  page: EventTarget,
) {
  const account = accountLink(engine.cloudSyncStatus);
  const store = settingsStore(engine, account);
  const device = deviceState(bridge);
  const loaded = signal(false);
  const { file, values, reread } = store;

  async function flushNow(): Promise<void> {
    await device.flushFolds();
    await store.flush();
  }
  const { learnHosts, publishHosts, ...approved } = approvals(store, account, device, flushNow);

  /** Everything written from this window carries the person's name. */
  async function nameActor(): Promise<void> {
    const ownName = (): string => values.name().trim();
    const name = ownName() || (await bridge.appState()).userName;
    engine.actorName.set(ownName() || name);
  }

  engine.onReconnect(store.flushInBackground);
  engine.onFolderBack(store.flushInBackground);
  engine.addPathLifecycleListener({
    moved: (from, to, kind) => {
      const favorites = values.favorites();
      const moved = favorites.map((path) => movedEntry(path, from, to, kind));
      if (moved.some((path, index) => path !== favorites[index])) store.changeUi({ favorites: moved });
      device.moveFolds(from, to, kind);
    },
  });
  page.addEventListener('pagehide', () => {
    store.flushInBackground();
    void device.flushFolds();
  });

  return {
    ...values,
    /** For the theme service. */
    appearance: computed(() => ({
      theme: values.theme(),
      activeTheme: values.activeTheme(),
      themeVars: values.themeVars(),
      editorFontSize: values.editorFontSize(),
      editorLineWidth: values.editorLineWidth(),
    })),
    filesRefused: store.filesRefused,
    loaded: loaded.asReadonly(),
    load: async (): Promise<void> => {
      const named = store.load().then(nameActor);
      await Promise.all([named, device.loadDeviceState()]);
      engine.rememberModel(file().ui.lastChatModelRef ?? '');
      loaded.set(true);
    },
    reloadFiles: () => reread('files'),
    reloadArtifactGrants: () => reread('artifacts'),
    refreshApprovedDomains: () => reread('ai'),
    queue: store.queue,
    flush: store.flush,
    flushNow,

    setProfile: async (profile: Partial<ProfileSettings>): Promise<void> => {
      store.change({ profile: { ...file().profile, ...profile } });
      await nameActor();
    },
    ...preferences(store, engine.rememberModel),
    ...spendingSettings(store, account),
    ...approved,
    ...providerCheck(bridge, engine, values.disabledProviders),

    foldsByPath: device.foldsByPath,
    cloudNoticeSeen: device.cloudNoticeSeen,
    editorFolds: device.editorFolds,
    setEditorFolds: device.setEditorFolds,
    closedFolders: device.closedFolders,
    setClosedFolders: device.setClosedFolders,
    markCloudNoticeSeen: device.markCloudNoticeSeen,
    unsavedDrawings: device.unsavedDrawings,
    keepUnsavedDrawings: device.keepUnsavedDrawings,

    /** Whoever carries changes to the account. */
    onSyncedChange: account.onSyncedChange,
    /** All that follows the person, for an account that holds nothing yet. */
    syncedSettings: (): PersonalSettingsChanges => ({
      ...accountFormOf(file().ui, account.workspaceId(), {
        aiDefaultModel: values.defaultModel(),
        aiDisabledProviders: values.disabledProviders(),
      }),
      themeVars: values.themeVars(),
      aiModels: values.enabledModels(),
    }),
    applySynced: (settings: PersonalSettings): void => {
      const patch = workspaceFormOf(learnHosts(settings), file(), account.workspaceId());
      if (Object.keys(patch).length > 0) store.change(patch, { fromSync: true });
    },
    /** Sends what this workspace has and the account lacks. */
    publishUnheld: (settings: PersonalSettings): void => {
      const id = account.workspaceId();
      if (!id || !account.isHeard()) return;
      learnHosts(settings);
      publishHosts();
      const favorites = values.favorites();
      if (!ownEntry(settings.favorites ?? {}, id) && favorites.length > 0)
        account.tell({ favorites: { [id]: favorites } });
      const budgets = values.pluginMonthlyBudgets();
      const isHeld = ownEntry(settings.pluginCaps ?? {}, id) !== undefined;
      if (!isHeld && Object.keys(budgets).length > 0) account.tell({ pluginCaps: { [id]: budgets } });
    },
  };
}
