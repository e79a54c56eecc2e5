import { syncSoon } from './rounds.ts';
import { announce, countAttention } from './status.ts';
import type { SyncState } from './state.ts';

/** Thousands of files may be sent in a minute, and every window looks at each status. */
const AT_MOST_EVERY_MS = 250;

/** Something may wait now, or wait no longer. The first time is told at once. */
export function lookSoon(sync: SyncState): void {
  if (sync.looking) {
    sync.isLookDue = true;
    return;
  }
  sync.isLookDue = false;
  sync.looking = setTimeout(() => {
    sync.looking = null;
    if (sync.isLookDue) lookSoon(sync);
  }, AT_MOST_EVERY_MS).unref();
  look(sync).catch((error: unknown) => {
    if (!sync.hasStopped) console.error('what waits for sync could not be read', error);
  });
}

async function look(sync: SyncState): Promise<void> {
  if (sync.hasStopped) return;
  const queued = sync.registry.queue();
  const { count, newest } = sync.queuedBefore;
  // Fewer than before ask for nothing: a round has sent them. As many may be others.
  if (queued.count > count || queued.newest > newest) syncSoon(sync);
  sync.queuedBefore = queued;
  if (sync.isCountDue) {
    sync.isCountDue = false;
    await countAttention(sync);
  }
  announce(sync);
}
