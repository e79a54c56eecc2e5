import { bindingOf } from '@corvelane/core/replica/registry/binding';
import { ReplicaRegistry } from '@corvelane/core/replica/registry/registry';
import type { WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import type { DeviceSession } from '@corvelane/shared/engine-messages';
import { cloudWorkspaceClient } from '@corvelane/storage/cloud/workspace-client';

/** Asks the cloud for what a folder needs to follow the workspace, and answers what makes one follow it. */
export async function followCloud(
  session: DeviceSession,
  workspaceId: WorkspaceId,
): Promise<(root: string, name: string) => void> {
  const manifest = await cloudWorkspaceClient(session).manifest(workspaceId);
  return (root, name) => {
    const registry = ReplicaRegistry.open(root);
    try {
      registry.bind(bindingOf(manifest, { userId: session.userId, name }));
    } finally {
      registry.close();
    }
  };
}
