import type { CloudSyncStatus, PersonalSettingsChanges } from '@corvelane/protocol';

export type AccountLink = ReturnType<typeof accountLink>;

/** Where changes go that follow the person to other devices. */
export function accountLink(cloudSyncStatus: () => CloudSyncStatus | null) {
  let listener: ((changes: PersonalSettingsChanges) => void) | undefined;
  /** Whoever carries them is loaded after the first page, and would else bring back what was changed before. */
  const early: PersonalSettingsChanges[] = [];
  return {
    /** Of the cloud workspace that this one follows, if any: some settings are kept for each. */
    workspaceId: (): string => cloudSyncStatus()?.workspaceId ?? '',
    isHeard: (): boolean => listener !== undefined,
    tell: (changes: PersonalSettingsChanges): void => {
      if (Object.keys(changes).length === 0) return;
      if (listener) listener(changes);
      else early.push(changes);
    },
    onSyncedChange: (heard: (changes: PersonalSettingsChanges) => void): void => {
      listener = heard;
      early.splice(0).forEach(heard);
    },
  };
}
