import type { CloudActivityEntry } from '@corvelane/protocol/model/cloud/cloud-sync';
import type { ReplicaState } from '../replica/state.ts';
import { lookSoon } from './looks.ts';
import { logFailure, run } from './rounds.ts';
import { announce, recordActivity } from './status.ts';
import { binding, clientFor, type Followed, type SyncSession, type SyncState } from './state.ts';

const NEEDS_A_LOOK: ReadonlySet<CloudActivityEntry['event']> = new Set(['recovered', 'refused', 'failed']);

/**
 * Follows what the folder is bound to, for whoever is signed in. What was followed before is still first: it must not write
 * into what comes after it. To be called within `changes`.
 */
export async function follow(sync: SyncState): Promise<void> {
  stopSyncing(sync);
  const before = sync.followed;
  sync.followed = null;
  sync.isTransferring = false;
  sync.hasReached = false;
  await before?.end();

  const { session } = sync;
  if (!session || !binding(sync)) return;
  const followed = await begin(sync, session);
  // Everything may have ended while the code for it was loaded.
  if (sync.hasStopped) return followed.end();
  sync.followed = followed;
  sync.queuedBefore = sync.registry.queue();
  if (!binding(sync)?.paused) startSyncing(sync);
}

async function begin(sync: SyncState, session: SyncSession): Promise<Followed> {
  const { engine, registry, syncTimeoutMs } = sync;
  const asking = new AbortController();
  const [client, { Replica }, { ReplicaEnded }] = await Promise.all([
    clientFor(session, asking.signal),
    import('../replica/replica.ts'),
    import('../replica/state.ts'),
  ]);
  const replica = new Replica({ engine, registry, client, credential: session, syncTimeoutMs });
  const stops = hear(sync, replica.state);
  return {
    session,
    client,
    replica,
    registry: replica.state.registry,
    end: async () => {
      for (const stop of stops) stop();
      const still = replica.dispose();
      // A cloud that does not answer must not keep anybody from disconnecting.
      asking.abort(new ReplicaEnded());
      await still;
    },
  };
}

function hear(sync: SyncState, replica: ReplicaState): (() => void)[] {
  return [
    replica.activity.on((entry) => {
      recordActivity(sync, entry);
      if (!NEEDS_A_LOOK.has(entry.event)) return;
      sync.isCountDue = true;
      lookSoon(sync);
    }),
    replica.waiting.on(() => lookSoon(sync)),
    replica.transferring.on((isTransferring) => {
      sync.isTransferring = isTransferring;
      lookSoon(sync);
    }),
    replica.registrations.on(() => sync.registrations.emit()),
    replica.holds.on(() => sync.holds.emit()),
    replica.occurrences.on(() => sync.occurrences.emit()),
  ];
}

/** Begins with a round at once. */
export function startSyncing(sync: SyncState): void {
  sync.timer = setInterval(() => run(sync).catch(logFailure(sync)), sync.everyMs).unref();
  sync.firstRound = run(sync);
  sync.firstRound.catch(logFailure(sync));
}

export function stopSyncing(sync: SyncState): void {
  if (sync.timer) clearInterval(sync.timer);
  sync.timer = null;
  clearTimeout(sync.lookingForCloud ?? undefined);
  sync.signals?.abort();
  sync.signals = null;
  sync.firstRound = null;
}

/** Another person may have signed in, or nobody may be any more. */
export function changeSession(sync: SyncState, next: SyncSession | null): Promise<void> {
  const before = sync.session;
  sync.session = next;
  if (before?.cookie === next?.cookie && before?.userId === next?.userId) return Promise.resolve();
  return sync.changes.run(async () => {
    await follow(sync);
    announce(sync);
  });
}
