// The commands with which devices change a workspace's tree, and its trash.
import {
  CreateResourceRequest,
  DeleteResourceRequest,
  MoveResourceRequest,
  RenameResourceRequest,
  ResourceReceipt,
  RestoreResourceRequest,
  WorkspaceReceipt,
} from '@corvelane/protocol/model/cloud/cloud-resources';
import { WorkspaceTrash } from '@corvelane/protocol/model/cloud/cloud-trash';
import type { CommandId } from '@corvelane/protocol/model/vocabulary';
import { openLive, openResource, openWorkspace } from './access.ts';
import { route, type Route } from './route.ts';
import type { Cloud, Resource, Workspace } from './state.ts';
import { create, move, pathOf, purge, rename, restore, trash } from './tree.ts';
import { receipt } from './workspaces.ts';

/**
 * Six commands change a workspace's tree, and one listing shows its trash. Each command opens its
 * target with the role 'editor', lets a function of the tree do the change, and answers with a
 * receipt. The receipt reads workspace.sequence when it is built, so it has to be built after the
 * change. The listing changes nothing in the tree.
 */
const resourceReceipt = (workspace: Workspace, resource: Resource, body: { commandId: CommandId }) => ({
  ...receipt(workspace, body, workspace.sequence),
  resourceId: resource.id,
  metadataRevision: resource.metadataRevision,
});

export function resourceRoutes(cloud: Cloud): Route[] {
  return [
    route(
      'POST /api/workspaces/:id/resources',
      { body: CreateResourceRequest, answer: ResourceReceipt },
      ({ body, params, person }) => {
        const workspace = openWorkspace(cloud, person, params['id'], 'editor');
        // The arguments are evaluated first, so create has finished before the receipt reads the
        // sequence.
        return resourceReceipt(workspace, create(workspace, body), body);
      },
    ),

    route(
      'POST /api/resources/:id/rename',
      { body: RenameResourceRequest, answer: ResourceReceipt },
      ({ body, params, person }) => {
        const { workspace, resource } = openLive(cloud, person, params['id'], 'editor');
        rename(workspace, resource, body.name);
        return resourceReceipt(workspace, resource, body);
      },
    ),

    route(
      'POST /api/resources/:id/move',
      { body: MoveResourceRequest, answer: ResourceReceipt },
      ({ body, params, person }) => {
        const { workspace, resource } = openLive(cloud, person, params['id'], 'editor');
        // The name travels with the new parent, so one command can move a resource and rename it,
        // with one receipt for both.
        move(workspace, resource, body.parentId, body.name);
        return resourceReceipt(workspace, resource, body);
      },
    ),

    route(
      'POST /api/resources/:id/restore',
      { body: RestoreResourceRequest, answer: ResourceReceipt },
      ({ body, params, person }) => {
        // Restore and purge look the resource up with openResource, not with openLive as rename,
        // move and delete do, since what is to be restored lies in the trash.
        const { workspace, resource } = openResource(cloud, person, params['id'], 'editor');
        restore(workspace, resource, body.name, cloud.habits);
        return resourceReceipt(workspace, resource, body);
      },
    ),

    route(
      'DELETE /api/resources/:id',
      { body: DeleteResourceRequest, answer: WorkspaceReceipt },
      ({ body, params, person }) => {
        const { workspace, resource } = openLive(cloud, person, params['id'], 'editor');
        // One deletion can take several resources along. The relay shuts each one that trash gives
        // back; without a relay the loop still runs and the deletion still happens.
        for (const gone of trash(workspace, resource, cloud.clock, person)) cloud.relay?.shut(workspace, gone);
        return receipt(workspace, body, workspace.sequence);
      },
    ),

    route(
      'POST /api/resources/:id/purge',
      { body: DeleteResourceRequest, answer: WorkspaceReceipt },
      ({ body, params, person }) => {
        const { workspace, resource } = openResource(cloud, person, params['id'], 'editor');
        purge(workspace, resource);
        // A receipt for the workspace alone: after a purge there is no resource whose id and
        // revision could be told.
        return receipt(workspace, body, workspace.sequence);
      },
    ),

    route('GET /api/workspaces/:id/trash', { answer: WorkspaceTrash }, ({ params, person }) => {
      const workspace = openWorkspace(cloud, person, params['id']);
      // Live and trashed resources share one map, and only the trashed field tells them apart.
      const trashed = [...workspace.resources.values()].filter((resource) => resource.trashed);
      // The term counts from the deletion: deleted at 10:00 with a trashLasts of 3600000
      // milliseconds, the clock is asked about 11:00. Call it only with trashed resources, as it
      // reads the time of deletion unchecked.
      const isPast = ({ trashed: gone }: Resource): boolean =>
        cloud.clock.isPast(new Date(Date.parse(gone!.at) + cloud.habits.trashLasts).toISOString());
      // Resources past their term are told by id alone and left where they are; the others come
      // with path, time and who deleted them.
      return {
        version: 1 as const,
        workspaceId: workspace.id,
        pastTerm: trashed.filter(isPast).map(({ id }) => id),
        entries: trashed
          .filter((resource) => !isPast(resource))
          .map((resource) => ({
            id: resource.id,
            kind: resource.kind,
            path: pathOf(workspace, resource),
            deletedAt: resource.trashed!.at,
            deletedBy: resource.trashed!.by,
          })),
      };
    }),
  ];
}
