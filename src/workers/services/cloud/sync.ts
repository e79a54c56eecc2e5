import type { ThreadRemote } from '@corvelane/agents';
import type { CloudSyncStatus, FileSettings } from '@corvelane/protocol';
import { SYNC_EVERYTHING } from '@corvelane/protocol/model/cloud/cloud-sync';
import type { RelayChannel } from '../../windows/canvas-channels.ts';
import type { Service } from '../../workspace/workspace.ts';

/** Follows a cloud workspace with the folder. */
export interface CloudSync {
  status(): CloudSyncStatus;
  /** Nothing, as long as the cloud does not know the canvas. */
  canvasChannel(path: string, receive: (text: string) => void): RelayChannel | null;
  fileSettingsChanged(before: FileSettings, now: FileSettings): Promise<void>;
  /** The cloud's copies of conversations. */
  readonly threads: ThreadRemote | null;
}

const FOLLOWS_NOTHING: CloudSyncStatus = {
  workspaceId: null,
  workspaceName: null,
  userId: null,
  syncedAt: null,
  failure: null,
  pending: 0,
  attention: 0,
  syncing: false,
  paused: false,
  unsynced: [],
  maxFileBytes: null,
  selection: SYNC_EVERYTHING,
};

/** This build has no cloud. */
export const cloud: Service<CloudSync> = {
  start: () => ({
    status: () => FOLLOWS_NOTHING,
    canvasChannel: () => null,
    fileSettingsChanged: () => Promise.resolve(),
    threads: null,
  }),
  handlers: () => ({
    'cloud.usage': () => null,
    'registration.list': () => ({ registrations: [] }),
  }),
};
