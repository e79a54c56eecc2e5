import type { CloudSyncStatus, PersonalSettingsChanges } from '@corvelane/protocol';

export type AccountLink = ReturnType<typeof accountLink>;

/** Where changes go that follow the person to other devices. */
export function accountLink(cloudSyncStatus: () => CloudSyncStatus | null) {
  let listener: ((changes: PersonalSettingsChanges) => void) | undefined;
  return {
    /** Of the cloud workspace that this one follows, if any: some settings are kept for each. */
    workspaceId: (): string => cloudSyncStatus()?.workspaceId ?? '',
    isHeard: (): boolean => listener !== undefined,
    tell: (changes: PersonalSettingsChanges): void => {
      if (Object.keys(changes).length > 0) listener?.(changes);
    },
    onSyncedChange: (heard: (changes: PersonalSettingsChanges) => void): void => void (listener = heard),
  };
}
