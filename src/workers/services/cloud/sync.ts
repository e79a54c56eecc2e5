/*
 * Runs one sync for the workspace, beginning with the sign-in held at the start, passing on each
 * later change of the secrets, and stopping when the workspace ends.
 */
import { CloudSync } from '@corvelane/core/sync/cloud-sync';
import type { Service } from '../../workspace/workspace.ts';
import { syncHandlers } from './sync-handlers.ts';

/** The workspace's folder, and the cloud workspace that it follows, if any. */
export const cloud: Service<CloudSync> = {
  start({ engine, person, secrets }, ending) {
    const sync = new CloudSync({ engine, actor: person, session: secrets.current.cloudSession });
    ending.add('cloud sync', () => sync.stop());
    ending.add(
      'the sign-in of cloud sync',
      secrets.changed.on(() => void sync.signIn(secrets.current.cloudSession)),
    );
    return sync;
  },
  handlers: syncHandlers,
};
