// The account's workspaces.
import { PersonalFolder } from '@corvelane/protocol/model/cloud/cloud-account';
import { WorkspaceList } from '@corvelane/protocol/model/cloud/cloud-feed';
import {
  CommandRequest,
  CreateWorkspaceRequest,
  RenameWorkspaceRequest,
  WorkspaceReceipt,
} from '@corvelane/protocol/model/cloud/cloud-resources';
import type { CommandId } from '@corvelane/protocol/model/vocabulary';
import { openWorkspace } from './access.ts';
import { refuse } from './refusal.ts';
import { route, type Route } from './route.ts';
import { changed, newWorkspace, type Cloud, type Person, type Workspace } from './state.ts';

/**
 * Gives the command's id back, so that the caller can tell which command this settles.
 */
export const receipt = (workspace: Workspace, { commandId }: { commandId: CommandId }, sequence: number) => ({
  commandId,
  workspaceId: workspace.id,
  sequence,
});

export function workspaceRoutes(cloud: Cloud): Route[] {
  return [
    route('GET /api/workspaces', { answer: WorkspaceList }, ({ person }) => ({
      workspaces: [...cloud.workspaces.values()].flatMap(({ id, name, kind, deleted, members }) => {
        // Somebody who is no member has no role here, and the empty array makes flatMap drop the
        // workspace. Personal folders and deleted workspaces drop out the same way.
        const role = members.get(person.id);
        return role && kind === 'shared' && !deleted ? [{ id, name, role }] : [];
      }),
    })),

    route('POST /api/workspaces', { body: CreateWorkspaceRequest, answer: WorkspaceReceipt }, ({ body, person }) => {
      // The name is checked while the arguments are worked out, so a blank one is refused before a
      // workspace is made.
      const workspace = newWorkspace(cloud, nameIn(body), person);
      return receipt(workspace, body, changed(workspace));
    }),

    route(
      'POST /api/workspaces/:id/rename',
      { body: RenameWorkspaceRequest, answer: WorkspaceReceipt },
      ({ body, params, person }) => {
        // Opened as admin before the name is read or anything changes: whoever is refused here
        // leaves the workspace as it was.
        const workspace = openWorkspace(cloud, person, params['id'], 'admin');
        workspace.name = nameIn(body);
        return receipt(workspace, body, changed(workspace));
      },
    ),

    route(
      'DELETE /api/workspaces/:id',
      { body: CommandRequest, answer: WorkspaceReceipt },
      ({ body, params, person }) => {
        const workspace = openWorkspace(cloud, person, params['id'], 'admin');
        // Only marks it. The entry stays in the cloud's map, where the list above passes over it,
        // and its id can still go into the receipt.
        workspace.deleted = true;
        return receipt(workspace, body, changed(workspace));
      },
    ),

    /** Asked so that the workspace is ready when a run starts in it. */
    route('POST /api/workspaces/:id/open', {}, ({ params, person }) => void openWorkspace(cloud, person, params['id'])),

    route('GET /api/settings/personal-folder', { answer: PersonalFolder }, ({ person }) => ({
      workspaceId: personalFolderOf(cloud, person).id,
    })),
  ];
}

/**
 * Finds the personal workspace that has this person as a member, or makes one named after them.
 * Asking for the folder can therefore change the cloud, although the route is a GET.
 */
export function personalFolderOf(cloud: Cloud, person: Person): Workspace {
  const made = [...cloud.workspaces.values()].find(
    ({ kind, members }) => kind === 'personal' && members.has(person.id),
  );
  return made ?? newWorkspace(cloud, person.name, person, 'personal');
}

/**
 * Outer spaces go: " Shed " becomes "Shed". A name of spaces alone trims to an empty text, which
 * is falsy and so refused.
 */
const nameIn = ({ name }: { name: string }): string => name.trim() || refuse('invalid_name');
