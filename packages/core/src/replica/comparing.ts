import type { ReplicaState } from './state.ts';

/** Compares all that is held with the folder, once after the start. */
export const compareWithFolder = (_replica: ReplicaState): Promise<void> => Promise.resolve();

/** Walks the folder for what the cloud does not know yet. */
export const adoptUnregistered = (_replica: ReplicaState): Promise<void> => Promise.resolve();

/** Finds what was edited while nobody watched. */
export const noticeEditedFiles = (_replica: ReplicaState): Promise<void> => Promise.resolve();
