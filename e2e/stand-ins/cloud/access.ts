// What a person reaches, and with which right.
import type { WorkspaceRole } from '@corvelane/protocol/model/cloud/cloud-resources';
import { refuse } from './refusal.ts';
import { keptFor, type Cloud, type Person, type Resource, type Workspace } from './state.ts';
import type { LiveThread } from './threads.ts';

/**
 * Only the order of the numbers matters: an editor (1) passes where a viewer (0) will do, and is
 * refused where an admin (2) is needed.
 */
const RANK: Readonly<Record<WorkspaceRole, number>> = { viewer: 0, editor: 1, admin: 2 };

export function openWorkspace(cloud: Cloud, person: Person, id = '', needs: WorkspaceRole = 'viewer'): Workspace {
  const workspace = cloud.workspaces.get(id) ?? refuse('not_found');
  // Membership is tested before deletion, so a stranger gets "permission_denied" and only members
  // learn that the workspace is deleted.
  const role = workspace.members.get(person.id) ?? refuse('permission_denied');
  if (workspace.deleted) refuse('workspace_deleted');
  if (RANK[role] < RANK[needs]) refuse('permission_denied');
  return workspace;
}

/** Live or in the trash. */
export function openResource(
  cloud: Cloud,
  person: Person,
  id = '',
  needs: WorkspaceRole = 'viewer',
): { workspace: Workspace; resource: Resource } {
  // The id comes without its workspace, so all are searched. Rights are checked once it is found:
  // in a workspace of others it gives "permission_denied", not "not_found".
  for (const { id: workspaceId, resources } of cloud.workspaces.values()) {
    const resource = resources.get(id);
    if (resource) return { workspace: openWorkspace(cloud, person, workspaceId, needs), resource };
  }
  return refuse('not_found');
}

export function openLive(...asked: Parameters<typeof openResource>): ReturnType<typeof openResource> {
  const found = openResource(...asked);
  return found.resource.trashed ? refuse('not_found') : found;
}

/** A conversation belongs to one person, in whatever workspace they had it. */
export function openThread(cloud: Cloud, person: Person, id = ''): LiveThread {
  const thread = keptFor(cloud, person).threads.get(id) ?? refuse('not_found');
  // Called for its refusals alone: a person who has left the workspace, or whose workspace is
  // deleted, cannot open the thread either.
  openWorkspace(cloud, person, thread.workspaceId);
  return thread.meta ? (thread as LiveThread) : refuse('thread_deleted');
}
