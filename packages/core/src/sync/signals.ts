import { CHANGE_SIGNAL_EVENT } from '@corvelane/protocol/model/cloud/cloud-feed';
import { binding, type Followed, type SyncState } from './state.ts';

/** Each new stream costs a round, so one that a server ends at once is not followed by the next in the same breath. */
const SHORTEST_STREAM_MS = 10_000;

/**
 * Listens to the cloud's word that something has changed, unless it does already. A stream that ends is opened again by the
 * next round, and whatever changed in between is found by the round that every new stream asks for.
 */
export function hearSignals(sync: SyncState, { session }: Followed, changed: () => void): void {
  const workspaceId = binding(sync)?.workspaceId;
  if (sync.signals || !workspaceId) return;
  const hearing = new AbortController();
  sync.signals = hearing;
  let openedAt = -Infinity;
  const listen = async (): Promise<void> => {
    const { cloudEvents } = await import('@corvelane/storage/cloud/event-stream');
    await cloudEvents(session, `/api/workspaces/${workspaceId}/changes/events`, hearing.signal, {
      opened: () => {
        openedAt = performance.now();
        changed();
      },
      heard: ({ event }) => {
        if (event === CHANGE_SIGNAL_EVENT) changed();
      },
    });
  };
  const over = (): void => {
    const missing = openedAt + SHORTEST_STREAM_MS - performance.now();
    setTimeout(
      () => {
        if (sync.signals === hearing) sync.signals = null;
      },
      Math.max(0, missing),
    ).unref();
  };
  // Rounds say what is wrong with the connection.
  listen().then(over, over);
}
