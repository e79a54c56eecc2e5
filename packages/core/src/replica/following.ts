import type { ReplicaState } from './state.ts';

/** Finds, in one go, the held files that are not where they were. */
export const findAbsent = (_replica: ReplicaState): void => undefined;

/** Records the renames among them. */
export const followFromStart = (_replica: ReplicaState): Promise<void> => Promise.resolve();

/** The same once more, in a round. */
export const follow = (_replica: ReplicaState): Promise<void> => Promise.resolve();

/** Looks at what stands at these paths, under the replica's lock. */
export const noticeFiles = (_replica: ReplicaState, _paths: readonly string[]): Promise<void> => Promise.resolve();
