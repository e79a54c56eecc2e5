import type { SyncSession } from '@corvelane/core/sync/state';
import { CloudScope } from '@corvelane/storage/cloud/scope';
import type { Workspace } from '../../workspace/workspace.ts';

/** What the workspace's folder follows, in the name of whoever is signed in at the moment of each request. */
export const cloudScope = ({ cloud }: Pick<Workspace, 'cloud'>): CloudScope<SyncSession> =>
  new CloudScope({ session: () => cloud.session, workspaceId: () => cloud.binding()?.workspaceId ?? null });
