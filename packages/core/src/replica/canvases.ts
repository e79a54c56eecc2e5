import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import type { ReplicaState } from './state.ts';

/** Sends a canvas's changes, and takes what the cloud made of them. */
export const saveCanvas = (_replica: ReplicaState, _id: ResourceId): Promise<void> => Promise.resolve();

/** Takes the cloud's scene and images. */
export const fetchCanvas = (_replica: ReplicaState, _id: ResourceId): Promise<void> => Promise.resolve();

/** A canvas was here before the cloud's: the cloud's takes its place, and this one is set aside. */
export const compareCanvasWithCloud = (_replica: ReplicaState, _id: ResourceId): Promise<void> => Promise.resolve();

/** A canvas was written here. */
export const publishCanvas = (_replica: ReplicaState, _id: ResourceId): Promise<void> => Promise.resolve();
