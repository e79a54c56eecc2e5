import type { ReplicaState } from './state.ts';

/** Takes what the workspace's settings say in the cloud. */
export const applySettings = (_replica: ReplicaState): Promise<void> => Promise.resolve();

export const pushUnsyncedTemplates = (_replica: ReplicaState): Promise<void> => Promise.resolve();
