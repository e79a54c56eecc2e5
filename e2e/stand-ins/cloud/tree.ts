// A workspace's tree: what stands where, and the commands that change it.
import type { ManifestEntry } from '@corvelane/protocol/model/cloud/cloud-feed';
import {
  collisionKey,
  normalizedResourceName,
  resourceNameProblem,
  type CreateResourceRequest,
} from '@corvelane/protocol/model/cloud/cloud-resources';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import type { Clock } from './clock.ts';
import { refuse } from './refusal.ts';
import { actorOf, changed, newResource, type Habits, type Person, type Resource, type Workspace } from './state.ts';

/**
 * Keeps a workspace's tree as a flat map in which each resource names its parent, and carries out
 * the commands that change it. A command makes its checks before it alters anything, then edits in
 * place and reports through `changed`, which raises the sequence and signals followers. Feed items
 * hold a picture of the resource, so they are made after the edit. Trashing only marks resources;
 * purging removes them.
 */
export function entryOf(resource: Resource): ManifestEntry {
  const { id, parentId, kind, name, metadataRevision, contentEpoch, versions } = resource;
  return { id, parentId, kind, name, metadataRevision, contentEpoch, head: versions.length ? headOf(resource) : null };
}

/**
 * The version is the count, so the newest of 3 is version 3. Having none is refused, which is why
 * `entryOf` looks at the length first.
 */
export function headOf({ versions }: Resource): NonNullable<ManifestEntry['head']> {
  const { blob, modifiedAt } = versions.at(-1) ?? refuse('not_found');
  return { version: versions.length, size: blob.bytes.length, modifiedAt };
}

export const liveIn = (workspace: Workspace): Resource[] =>
  [...workspace.resources.values()].filter(({ trashed }) => !trashed);

/** From the root folder down. */
export function pathOf(workspace: Workspace, { parentId, name }: Resource): string {
  // `Report` in `Plans` in the root folder `Data` gives `Data/Plans/Report`.
  const parent = parentId && workspace.resources.get(parentId);
  return parent ? `${pathOf(workspace, parent)}/${name}` : name;
}

/**
 * Gives trashed resources too, so callers filter for themselves. The recursion ends only because
 * `move` refuses cycles.
 */
function below(workspace: Workspace, folder: Resource): Resource[] {
  const children = [...workspace.resources.values()].filter(({ parentId }) => parentId === folder.id);
  return children.flatMap((child) => [child, ...below(workspace, child)]);
}

function folderFor(workspace: Workspace, id: ResourceId): Resource {
  const folder = workspace.resources.get(id);
  if (!folder || folder.trashed) return refuse('not_found');
  return folder.kind === 'folder' ? folder : refuse('not_a_folder');
}

/**
 * Gives the normalized name to store. The resource itself is no sibling, so it can take another
 * spelling of its own name, and names in the trash are free to use.
 */
function freeName(workspace: Workspace, { id, kind }: Pick<Resource, 'id' | 'kind'>, parent: string, name: string) {
  if (resourceNameProblem(kind, name)) refuse('invalid_name');
  const key = collisionKey(name);
  const siblings = liveIn(workspace).filter(({ parentId, id: other }) => parentId === parent && other !== id);
  return siblings.some((sibling) => collisionKey(sibling.name) === key)
    ? refuse('name_unavailable')
    : normalizedResourceName(name);
}

export function create(workspace: Workspace, request: Omit<CreateResourceRequest, 'version' | 'commandId'>): Resource {
  const { id, parentId, kind, name } = request;
  // Trashed resources still hold their ids; only a purge frees one.
  if (workspace.resources.has(id)) refuse('id_unavailable');
  const parent = folderFor(workspace, parentId);
  const resource = newResource(id, parent.id, kind, freeName(workspace, request, parentId, name));
  workspace.resources.set(id, resource);
  changed(workspace, { kind: 'resource.created', resource: entryOf(resource) });
  return resource;
}

export function rename(workspace: Workspace, resource: Resource, name: string): void {
  const parentId = movable(resource);
  resource.name = freeName(workspace, resource, parentId, name);
  resource.metadataRevision += 1;
  changed(workspace, { kind: 'resource.renamed', resource: entryOf(resource) });
}

export function move(workspace: Workspace, resource: Resource, parentId: ResourceId, name = resource.name): void {
  movable(resource);
  const parent = folderFor(workspace, parentId);
  // `below` leaves out the folder itself, hence the first test. Either case would cut the branch
  // off from its root and send `below` round without end.
  if (parent === resource || below(workspace, resource).includes(parent)) refuse('folder_cycle');
  // Checked among the new parent's children, even when the name stays the same.
  resource.name = freeName(workspace, resource, parentId, name);
  resource.parentId = parentId;
  resource.metadataRevision += 1;
  changed(workspace, { kind: 'resource.moved', resource: entryOf(resource) });
}

/** What lies in a folder goes with it. Gives all that went. */
export function trash(workspace: Workspace, resource: Resource, clock: Clock, person: Person): Resource[] {
  movable(resource);
  // `changed` raises the sequence further down, so this is the number that the deletion will get:
  // at 7, everything is marked 8.
  const trashed = { at: clock.instant(), by: actorOf(person), sequence: workspace.sequence + 1 };
  // What was trashed earlier keeps its own mark, and so stays in the trash when this folder is
  // restored.
  const gone = [resource, ...below(workspace, resource)].filter((each) => !each.trashed);
  for (const each of gone) each.trashed = trashed;
  changed(workspace, { kind: 'resource.deleted', resourceId: resource.id });
  return gone;
}

export function restore(workspace: Workspace, resource: Resource, name: string | undefined, habits: Habits): void {
  const { trashed } = resource;
  // Restoring something live is no error; at most it is renamed.
  if (!trashed) {
    if (name !== undefined && name !== resource.name) rename(workspace, resource, name);
    return;
  }
  // The parent must be live, so a folder has to come back before what was trashed from it earlier.
  const parent = folderFor(workspace, resource.parentId ?? refuse('root_folder'));
  resource.name = freeName(workspace, resource, parent.id, name ?? resource.name);
  const back = below(workspace, resource).filter((inside) => inside.trashed?.sequence === trashed.sequence);
  // When told as one, the things inside come back as well, but without a feed item or a higher
  // `metadataRevision`.
  const told = habits.restoresAsOne ? [resource] : [resource, ...back];
  for (const each of [resource, ...back]) each.trashed = null;
  for (const each of told) each.metadataRevision += 1;
  changed(workspace, ...told.map((each) => ({ kind: 'resource.restored' as const, resource: entryOf(each) })));
}

/** For good, with everything in it. */
export function purge(workspace: Workspace, resource: Resource): void {
  if (!resource.trashed) refuse('not_found');
  // Collected before the first removal, because `below` finds children through the map. Everything
  // inside goes, whichever deletion put it there.
  const gone = [resource, ...below(workspace, resource)];
  for (const { id } of gone) workspace.resources.delete(id);
  changed(workspace, ...gone.map(({ id }) => ({ kind: 'resource.purged' as const, resourceId: id })));
}

/**
 * Refuses what is trashed and the root folders, which can be neither renamed, moved nor trashed.
 * The parent's id it gives is therefore never null.
 */
function movable({ parentId, trashed }: Resource): ResourceId {
  if (trashed) refuse('not_found');
  return parentId ?? refuse('root_folder');
}
