/*
 * Builds the status snapshot from the shared `SyncState`, emits it on the engine, and keeps a
 * bounded activity log. `countAttention` only stores the new count and emits nothing, so a caller
 * that wants it shown must call `announce` afterwards.
 */
import {
  type CloudActivityEntry,
  type CloudSyncStatus,
  SYNC_EVERYTHING,
} from '@corvelane/protocol/model/cloud/cloud-sync';
import { listAttention } from './attention.ts';
import { binding, type SyncState } from './state.ts';

const KEPT_ACTIVITY = 500;

export function statusOf(sync: SyncState): CloudSyncStatus {
  const { registry, session, failure, attention, isTransferring } = sync;
  const bound = binding(sync);
  // A bound workspace without a session shows `signed_out` over any stored failure; unbound, the
  // stored failure passes through.
  return {
    workspaceId: bound?.workspaceId ?? null,
    workspaceName: bound?.name ?? null,
    userId: bound?.userId ?? null,
    syncedAt: bound?.syncedAt ?? null,
    failure: bound && !session ? 'signed_out' : failure,
    pending: bound ? registry.pendingCount() : 0,
    attention,
    syncing: isTransferring,
    paused: bound?.paused ?? false,
    unsynced: bound ? registry.unsynced() : [],
    maxFileBytes: bound?.maxFileBytes ?? null,
    selection: bound?.selection ?? SYNC_EVERYTHING,
  };
}

export function announce(sync: SyncState): void {
  if (!sync.hasStopped) sync.engine.events.emit({ type: 'cloud.status', status: statusOf(sync) });
}

export async function countAttention(sync: SyncState): Promise<void> {
  const items = await listAttention(sync);
  sync.attention = items.length;
}

export function recordActivity({ log, engine }: SyncState, entry: CloudActivityEntry): void {
  log.push(entry);
  // Cuts from the front and in place, so 501 entries become the newest 500.
  if (log.length > KEPT_ACTIVITY) log.splice(0, log.length - KEPT_ACTIVITY);
  engine.events.emit({ type: 'cloud.activity', entry });
}
