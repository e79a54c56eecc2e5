import type { ReplicaState } from './state.ts';

/** Fetches what happened to the pages in `historyDue` on other devices. */
export const fetchDueHistory = (_replica: ReplicaState): Promise<void> => Promise.resolve();
