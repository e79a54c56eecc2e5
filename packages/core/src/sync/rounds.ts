import { isRefusal, WORKSPACE_MISSING } from '@corvelane/protocol';
import type { CloudSyncStatus, SyncFailure } from '@corvelane/protocol/model/cloud/cloud-sync';
import { cloudFailureKind, isCutOff } from '@corvelane/storage/cloud/failures';
import { hearSignals } from './signals.ts';
import { binding, type Followed, type SyncState } from './state.ts';
import { announce, countAttention, recordActivity, statusOf } from './status.ts';

/** Nothing is wrong with these that somebody should look into. */
const EXPECTED: ReadonlySet<SyncFailure> = new Set(['signed_out', 'unreachable', 'refused']);
/** No other part would fare better. */
const ENDS_ROUND: ReadonlySet<SyncFailure> = new Set(['signed_out', 'unreachable']);
/** Somebody who is back online should not wait for the next round that is due. */
const LOOK_FOR_CLOUD_MS = 3000;

/** Brings the folder and its workspace into step, after the rounds that were asked for before. */
export const run = (sync: SyncState): Promise<CloudSyncStatus> => sync.rounds.run(() => round(sync));

/** Asks for a round. However many ask while one goes on, one more follows. */
export function syncSoon(sync: SyncState): void {
  sync.isAsked = true;
  if (!sync.isAnswering) answerAsks(sync).catch(logFailure(sync));
}

async function answerAsks(sync: SyncState): Promise<void> {
  sync.isAnswering = true;
  try {
    while (sync.isAsked && !sync.hasStopped) {
      sync.isAsked = false;
      await run(sync);
    }
  } finally {
    sync.isAnswering = false;
  }
}

/** For rounds that nobody waits for. */
export const logFailure =
  (sync: SyncState) =>
  (error: unknown): void => {
    if (!sync.hasStopped) console.error('a round of cloud sync could not be carried out', error);
  };

async function round(sync: SyncState): Promise<CloudSyncStatus> {
  if (sync.hasStopped) throw new Error('this folder is closed');
  const { followed } = sync;
  if (!followed || binding(sync)?.paused) return statusOf(sync);
  hearSignals(sync, followed, () => syncSoon(sync));
  let failed = await eachPart(sync, followed);
  // One connection may break off at any time. It says nothing yet of the next.
  if (failed && isCutOff(failed.error) && !sync.hasStopped) failed = await eachPart(sync, followed);
  if (sync.hasStopped) throw failed?.error ?? new Error('this folder is closed');
  // It was stopped on purpose, and what it came to counts for nothing any more.
  if (sync.followed !== followed || binding(sync)?.paused) return statusOf(sync);
  if (failed) takeFailure(sync, followed, failed.error);
  else finish(sync);
  if (sync.failure === 'unreachable') lookForCloud(sync);
  await countAttention(sync);
  announce(sync);
  return statusOf(sync);
}

function lookForCloud(sync: SyncState): void {
  clearTimeout(sync.lookingForCloud ?? undefined);
  sync.lookingForCloud = setTimeout(() => syncSoon(sync), LOOK_FOR_CLOUD_MS).unref();
}

async function eachPart(sync: SyncState, followed: Followed): Promise<{ error: unknown } | null> {
  let first: { error: unknown } | null = null;
  for (const part of [() => followed.replica.reconcile(), ...sync.parts]) {
    try {
      await part(followed);
    } catch (error) {
      first ??= { error };
      if (sync.hasStopped || sync.followed !== followed || ENDS_ROUND.has(cloudFailureKind(error))) return { error };
    }
  }
  return first;
}

function finish(sync: SyncState): void {
  sync.registry.synced(new Date().toISOString());
  const isNews = !sync.hasReached || sync.failure !== null;
  sync.hasReached = true;
  sync.failure = null;
  if (isNews) sync.reachable.emit();
  sync.answered.emit();
}

function takeFailure(sync: SyncState, { session }: Followed, error: unknown): void {
  // The window says so already, and the folder is looked for all the time.
  if (isRefusal(error, WORKSPACE_MISSING)) return;
  const kind = cloudFailureKind(error);
  sync.failure = kind;
  if (!EXPECTED.has(kind)) {
    console.error(`cloud sync did not finish (${kind})`, error);
    recordActivity(sync, { at: new Date().toISOString(), path: '', event: 'failed', detail: kind });
  }
  // Somebody may have signed in again since the round began.
  if (kind !== 'signed_out' || sync.session?.cookie !== session.cookie) return;
  sync.session = null;
  sync.sessionRefused.emit();
}
