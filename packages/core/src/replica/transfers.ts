import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import { CommandRefused } from '@corvelane/storage/cloud/failures';
import type { ResourceRecord } from './registry/resource-record.ts';
import { note, type ReplicaState, unsettled } from './state.ts';

/** Counts as a transfer for as long as it takes. A round that moves nothing does not show the folder as syncing. */
export async function moving<T>(replica: ReplicaState, transfer: () => Promise<T>): Promise<T> {
  replica.transfers += 1;
  if (replica.transfers === 1) replica.transferring.emit(true);
  try {
    return await transfer();
  } finally {
    replica.transfers -= 1;
    if (replica.transfers === 0) replica.transferring.emit(false);
  }
}

/** The answer, or null when the cloud refuses it, which the person can read in the activity. */
export async function orRefused<T>(replica: ReplicaState, path: string, asked: () => Promise<T>): Promise<T | null> {
  try {
    return await asked();
  } catch (error) {
    if (!(error instanceof CommandRefused)) throw error;
    note(replica, 'refused', path, error.code);
    return null;
  }
}

export function overLimit({ registry }: ReplicaState, size: number): boolean {
  const limit = registry.binding()?.maxFileBytes ?? null;
  return limit !== null && size > limit;
}

export const markTooLarge = ({ registry }: ReplicaState, path: string, size: number): void =>
  registry.markUnsynced({ path, reason: 'too_large', folder: false, size });

/** This device has text of the page, or a scene of the canvas, that the cloud lacks. */
export function markUnsent(replica: ReplicaState, id: ResourceId): void {
  const resource = replica.registry.resource(id);
  if (!resource || resource.deletedAt !== null || unsettled(resource)) return;
  if (resource.textWaiting !== 'send') replica.registry.textWaits(id, 'send');
  replica.waiting.emit();
}

/** The cloud's content is still to come. */
export function owes({ registry }: ReplicaState, { id, kind, head, fileVersion, textWaiting }: ResourceRecord): void {
  const version = head?.version ?? fileVersion;
  if (kind === 'file' && version !== null) registry.wantVersion(id, version);
  if ((kind === 'markdown' || kind === 'canvas') && textWaiting !== 'clash') registry.textWaits(id, 'fetch');
}
