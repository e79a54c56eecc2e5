import { CHANGE_SIGNAL_EVENT } from '@corvelane/protocol/model/cloud/cloud-feed';
import { binding, type Followed, type SyncState } from './state.ts';

/**
 * Listens to the cloud's word that something has changed, unless it does already. A stream that ends is opened again by the
 * next round, and whatever changed in between is found by the round that every new stream asks for.
 */
export function hearSignals(sync: SyncState, { session }: Followed, changed: () => void): void {
  const workspaceId = binding(sync)?.workspaceId;
  if (sync.signals || !workspaceId) return;
  const hearing = new AbortController();
  sync.signals = hearing;
  const listen = async (): Promise<void> => {
    const { cloudEvents } = await import('@corvelane/storage/cloud/event-stream');
    await cloudEvents(session, `/api/workspaces/${workspaceId}/changes/events`, hearing.signal, {
      opened: changed,
      heard: ({ event }) => {
        if (event === CHANGE_SIGNAL_EVENT) changed();
      },
    });
  };
  const over = (): void => {
    if (sync.signals === hearing) sync.signals = null;
  };
  // Rounds say what is wrong with the connection.
  listen().then(over, over);
}
