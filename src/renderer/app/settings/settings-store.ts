import { signal } from '@angular/core';
import { errorCode, type PersonalSettingsChanges } from '@corvelane/protocol';
import {
  type UiSettings,
  WorkspaceSettingsFile,
  type WorkspaceSettingsPatch,
} from '@corvelane/protocol/model/settings/settings';
import type { AccountLink } from './account-link.ts';
import { accountFormOf } from './account-settings.ts';
import { laidOver } from './patches.ts';
import { settingValues } from './setting-values.ts';
import { type SettingsEngine, settingsOutbox } from './settings-outbox.ts';

export type SettingsStore = ReturnType<typeof settingsStore>;

interface ChangeOptions {
  /** The account sent the change, so it does not go back there. */
  fromSync?: boolean;
  /** What the account is told, where the changed `ui` fields do not say it. */
  synced?: PersonalSettingsChanges;
}

interface StoreEngine extends SettingsEngine {
  settings: () => Promise<WorkspaceSettingsFile>;
  refreshModelCatalogs: () => Promise<unknown>;
}

/** The workspace's settings as the window shows them, at once after a change, and their way into the file. */
export function settingsStore(engine: StoreEngine, account: AccountLink) {
  const file = signal(WorkspaceSettingsFile.parse({}));
  const filesRefused = signal<unknown>(null);

  const outbox = settingsOutbox(engine, {
    saved: async (patch) => {
      if (patch.files) filesRefused.set(null);
      if (patch.ai) await engine.refreshModelCatalogs();
    },
    refused: async (patch, error) => {
      if (!patch.files || errorCode(error) === undefined) throw error;
      await reread('files');
      filesRefused.set(error);
    },
  });

  /** What the file holds, with the changes that are still on their way. */
  const stored = (): Promise<WorkspaceSettingsFile> => outbox.readOver(() => engine.settings());

  async function reread(section: keyof WorkspaceSettingsFile): Promise<void> {
    const fresh = await stored();
    file.update((held) => ({ ...held, [section]: fresh[section] }));
  }

  function queue(patch: WorkspaceSettingsPatch, { fromSync = false, synced }: ChangeOptions = {}): void {
    if (!fromSync) account.tell(synced ?? accountFormOf(patch.ui ?? {}, account.workspaceId()));
    outbox.queue(patch);
  }
  function change(patch: WorkspaceSettingsPatch, options?: ChangeOptions): void {
    file.update((held) => laidOver(held, patch));
    queue(patch, options);
  }

  return {
    file: file.asReadonly(),
    values: settingValues(file),
    /** Why the engine refused the last change of where attachments go and what deleting means. */
    filesRefused: filesRefused.asReadonly(),
    stored,
    reread,
    load: async (): Promise<void> => file.set(await stored()),
    queue,
    change,
    changeUi: (ui: Partial<UiSettings>, options?: ChangeOptions): void => change({ ui }, options),
    /** For what must not wait: it is stored, or taken back. */
    changeNow: async (section: keyof WorkspaceSettingsFile, patch: WorkspaceSettingsPatch): Promise<void> => {
      file.update((held) => laidOver(held, patch));
      try {
        await engine.patchSettings(patch);
      } catch (error) {
        if (engine.ready()) await reread(section);
        throw error;
      }
    },
    flush: outbox.flush,
    flushInBackground: outbox.flushInBackground,
  };
}
