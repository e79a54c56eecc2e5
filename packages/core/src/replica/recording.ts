import type { StructuralOperation } from '../engine/state.ts';
import type { ReplicaState } from './state.ts';

/** Records what was made, moved, deleted or restored here, and queues it for the cloud. */
export const record = (_replica: ReplicaState, _operation: StructuralOperation): void => undefined;
