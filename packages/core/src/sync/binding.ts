// What the folder follows, and whether it does so at the moment.
import type { CloudSyncStatus, SyncSelection } from '@corvelane/protocol/model/cloud/cloud-sync';
import { WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import { bindingOf } from '../replica/registry/binding.ts';
import { follow, startSyncing, stopSyncing } from './follow.ts';
import { run } from './rounds.ts';
import { alreadyConnected, binding, clientFor, connected, signedIn, type SyncState } from './state.ts';
import { announce, statusOf } from './status.ts';

/** Answers after the first round, however it ended. */
export async function connect(sync: SyncState, id: string, name: string): Promise<CloudSyncStatus> {
  const { registry, changes } = sync;
  const begun = await changes.run(async () => {
    const session = signedIn(sync);
    if (binding(sync)) throw alreadyConnected();
    const client = await clientFor(session);
    const manifest = await client.manifest(WorkspaceId.parse(id));
    registry.bind(bindingOf(manifest, { userId: session.userId, name }));
    await follow(sync);
    announce(sync);
    return { firstRound: sync.firstRound };
  });
  return (await begun.firstRound) ?? statusOf(sync);
}

/** Everything stays in the folder and in the cloud, each as it is. */
export function disconnect(sync: SyncState): Promise<CloudSyncStatus> {
  return sync.changes.run(async () => {
    const { followed, registry } = sync;
    stopSyncing(sync);
    sync.followed = null;
    // Still first: a round under way would write into the emptied record, and the next workspace would take that for its own.
    await followed?.end();
    const bound = binding(sync);
    if (bound) sync.leaving.emit(bound);
    registry.unbind();
    sync.failure = null;
    await follow(sync);
    announce(sync);
    return statusOf(sync);
  });
}

/** A round under way stops at its next step, and the next one goes on from there. */
export async function pause(sync: SyncState): Promise<CloudSyncStatus> {
  await sync.changes.run(async () => {
    connected(sync);
    sync.registry.setPaused(true);
    stopSyncing(sync);
    announce(sync);
    await sync.followed?.replica.pause();
  });
  return statusOf(sync);
}

export async function resume(sync: SyncState): Promise<CloudSyncStatus> {
  const { firstRound } = await sync.changes.run(() => {
    connected(sync);
    sync.registry.setPaused(false);
    if (!sync.followed || sync.timer) return { firstRound: null };
    startSyncing(sync);
    announce(sync);
    return { firstRound: sync.firstRound };
  });
  return (await firstRound) ?? statusOf(sync);
}

export async function select(sync: SyncState, selection: SyncSelection): Promise<CloudSyncStatus> {
  await sync.changes.run(async () => {
    connected(sync);
    if (sync.followed) await sync.followed.replica.select(selection);
    else sync.registry.setSelection(selection);
    announce(sync);
  });
  return run(sync);
}

/** The workspace was renamed in the cloud. */
export function rename(sync: SyncState, name: string): CloudSyncStatus {
  connected(sync);
  sync.registry.setName(name);
  announce(sync);
  return statusOf(sync);
}
