import type { CloudSyncStatus, RunsWhere, SyncFailure } from '@corvelane/protocol';

const FAILURES: Readonly<Record<SyncFailure, { label: string; sentence: string }>> = {
  signed_out: { label: 'Signed out', sentence: 'Sign in to keep syncing.' },
  unreachable: {
    label: "Can't connect",
    sentence: "Can't reach Corvelane Cloud. Syncing resumes on its own when it is back.",
  },
  refused: {
    label: 'Refused',
    sentence: 'Corvelane Cloud refused the last sync. Open Sync settings to check that the workspace still exists.',
  },
  server_error: {
    label: 'Sync failed',
    sentence: 'Corvelane Cloud ran into a problem. Syncing retries on its own; if this keeps up, contact support.',
  },
  incompatible: {
    label: 'Update needed',
    sentence: "This version of the app can't sync with Corvelane Cloud. Update the app.",
  },
  not_accepted: {
    label: 'Sync failed',
    sentence:
      'Corvelane Cloud does not take a change from this version of the app yet. Syncing retries on its own; if this keeps up, contact support.',
  },
  app_error: {
    label: 'Sync failed',
    sentence: 'Something went wrong in the app while syncing. Restart the app; if it happens again, contact support.',
  },
};

export const isSyncFailure = (code: string): code is SyncFailure => Object.hasOwn(FAILURES, code);
export const syncFailureSentence = (failure: SyncFailure): string => FAILURES[failure].sentence;

/** What keeps a folder from syncing, and what helps. */
export function syncTrouble(
  { failure, userId }: Pick<CloudSyncStatus, 'failure' | 'userId'>,
  signedIn: string | undefined,
): string | null {
  if (failure === 'refused' && signedIn && userId && signedIn !== userId) {
    return 'This folder was connected with another account. Sign in with that one to keep syncing.';
  }
  return failure && syncFailureSentence(failure);
}

type ShownStatus = Pick<
  CloudSyncStatus,
  'workspaceId' | 'paused' | 'failure' | 'attention' | 'syncing' | 'pending' | 'syncedAt'
>;

/** The state of sync in a word or two. */
export function syncStatusLabel(status: ShownStatus | null, online: boolean): string {
  if (!status?.workspaceId) return 'Local';
  if (status.paused) return 'Sync paused';
  if (!online) return 'Offline';
  if (status.failure) return FAILURES[status.failure].label;
  if (status.attention > 0) return 'Needs attention';
  return status.syncing || status.pending > 0 || status.syncedAt === null ? 'Syncing' : 'Synced';
}

/** Which device runs scheduled work, where one does. */
export function runsWhereLabel(where: RunsWhere | undefined): string | null {
  if (where?.kind === 'this_device') return 'Runs on this device';
  return otherDeviceLabel(where);
}

export function otherDeviceLabel(where: RunsWhere | undefined): string | null {
  if (where?.kind !== 'other_device') return null;
  return `Runs on ${where.personName ? `${where.deviceName}, ${where.personName}` : where.deviceName}`;
}

/** What the other device still does, while one of the two is offline. */
export function untilOnlineNote(where: RunsWhere | undefined): string | null {
  if (where?.kind === 'this_device' && where.takenFrom) {
    return `Starts here by itself once this device is back online. Until then ${where.takenFrom} may run it.`;
  }
  if (where?.kind !== 'other_device' || !where.offUnsent) return null;
  return `${where.deviceName} keeps running it until both devices are back online.`;
}
