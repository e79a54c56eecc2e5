/*
 * Starts a sync of conversations over a workspace's engine and cloud session, and turns what it
 * reports into engine events. Its collaborators are closures, so session, pause and running
 * threads are looked up at each call, not once at start. Listeners and the closing step are in
 * place before the first catch-up is awaited, and start resolves after it.
 */
import { ThreadSync } from '@corvelane/orchestration/thread-sync/thread-sync';
import { cloudThreadClient, settleCheckpoint } from '@corvelane/storage/cloud/thread-client';
import { SessionRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import type { Service } from '../../workspace/workspace.ts';

/** Conversations follow the person to their other devices. */
export const threadSync: Service<ThreadSync> = {
  async start(workspace, ending) {
    const { engine, cloud } = workspace;
    const sync = new ThreadSync({
      root: engine.root,
      registry: cloud.registry,
      // Null while signed out or while the binding is paused.
      client: () => (cloud.session && !cloud.binding()?.paused ? cloudThreadClient(cloud.session) : null),
      busy: (threadId) => workspace.orchestrator.isRunningThread(threadId),
      note: (entry) => cloud.note(entry),
      proposals: {
        checkpoints: engine.checkpoints,
        apply: (id) => engine.applyCheckpoint(id),
        reapply: (id) => engine.reapplyCheckpoint(id),
        async settle(threadId, checkpointId, body) {
          // Unlike client above, which answers null, settling without a session is an error for
          // the caller.
          if (!cloud.session) throw new SessionRefused();
          return settleCheckpoint(cloud.session, threadId, checkpointId, body);
        },
      },
    });
    ending.add('conversations in the cloud', () => sync.close());
    sync.pulled.on(({ threadId }) => engine.events.emit({ type: 'thread.changed', threadId }));
    sync.runPulled.on((run) => engine.events.emit({ type: 'run.updated', run }));
    sync.overruled.on((checkpoint) => engine.events.emit({ type: 'checkpoint.overruled', checkpoint }));
    await sync.catchUp();
    return sync;
  },
};
