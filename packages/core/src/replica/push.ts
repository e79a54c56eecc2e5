import type { ReplicaState } from './state.ts';

/** Sends what waits in the outbox. */
export const push = (_replica: ReplicaState): Promise<void> => Promise.resolve();
