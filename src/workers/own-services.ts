import { discoverModels } from '@corvelane/agents/models/discovery';
import type { CloudSyncStatus } from '@corvelane/protocol';
import { SYNC_EVERYTHING } from '@corvelane/protocol/model/cloud/cloud-sync';
import type { Services } from './services.ts';

const nothing = (): void => {};
const settled = (): Promise<void> => Promise.resolve();

/**
 * Each call of `status` returns this same object, so it must not be changed by those who get it.
 */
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

/** The services of this build. One that it does not have stands in as one that has nothing to do. */
export const ownServices: Services = {
  createPlugins: () => ({
    applyGrants: nothing,
    applyWatches: nothing,
    noteWatchSyncFailed: nothing,
    start: settled,
    skillBundles: () => Promise.resolve([]),
    dispose: settled,
  }),
  createExternalAgents: () => ({ catalogs: () => Promise.resolve([]), dispose: settled }),
  createConnectors: () => ({ invalidate: settled, closeAll: settled }),
  // Changed file settings are accepted at once, so saving them does not wait for a cloud.
  createCloudSync: () => ({
    session: nothing,
    status: () => FOLLOWS_NOTHING,
    canvasChannel: () => null,
    fileSettingsChanged: settled,
    stop: settled,
  }),
  openPersonalFolder: () => Promise.resolve(null),
  discoverModels,
  // Rejects where the others quietly do nothing, so whoever loads the reporter must handle the
  // failure.
  loadCrashReporter: () => Promise.reject(new Error('this build has no crash reports')),
};
