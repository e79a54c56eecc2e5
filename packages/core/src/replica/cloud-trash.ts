/*
 * Builds the trash list from two sources: the entries that the cloud reports, and the registry,
 * which knows what was deleted together and what is live here again. Restoring and purging only
 * send the request through the client; the registry is not changed here. Listing awaits the cloud
 * first and reads the registry afterwards, so local state is taken as it is after the answer.
 */
import { nameAt, toPublicPath } from '@corvelane/protocol';
import type { ResourceKind } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import type { CloudTrash, CloudTrashEntry, CloudTrashListing } from '../trash/cloud-side.ts';
import { newRequest } from './registry/commands.ts';
import type { ResourceRecord } from './registry/resource-record.ts';
import { type ReplicaState, workspaceId } from './state.ts';

/** The cloud's side of the trash that a person sees. */
export const cloudTrash = (replica: ReplicaState): CloudTrash => ({
  resourceIdOf: (path) => replica.registry.live(path)?.id ?? null,
  list: () => listing(replica),
  restore: async (resourceId) => {
    await replica.client.send(workspaceId(replica), { kind: 'restore', resourceId, request: newRequest() });
  },
  purge: async (id) => {
    await replica.client.purge(id);
  },
});

const KINDS: Readonly<Record<ResourceKind, NonNullable<CloudTrashEntry['kind']>>> = {
  folder: 'folder',
  markdown: 'page',
  canvas: 'file',
  file: 'file',
};

async function listing(replica: ReplicaState): Promise<CloudTrashListing> {
  const { registry, client, engine } = replica;
  const trash = await client.trash(workspaceId(replica));
  const all = registry.resources();
  // An id that the registry does not know, or that is live here, covers only itself.
  const covers = (id: ResourceId): ResourceId[] => [id, ...deletedWith(registry.resource(id), all)];
  const entries: CloudTrashEntry[] = [];
  for (const { id, kind, path, deletedAt, deletedBy } of trash.entries) {
    const originalPath = toPublicPath(path, engine.files.layout);
    // Restored here already, which the cloud has still to hear.
    if (originalPath === undefined || registry.resource(id)?.deletedAt === null) continue;
    const by = deletedBy?.displayName;
    // The shortest matching path is the topmost deleted folder: for a/b/c.md with both a and a/b
    // in the trash, it is a. The added slash keeps ab/c.md from counting as inside a.
    const [outermost] = trash.entries
      .filter((folder) => folder.kind === 'folder' && path.startsWith(`${folder.path}/`))
      .toSorted((one, other) => one.path.length - other.path.length);
    entries.push({
      id,
      originalPath,
      deletedAt,
      kind: KINDS[kind],
      ...(by && { deletedBy: by }),
      covers: covers(id),
      insideFolder: outermost ? nameAt(outermost.path) : null,
    });
  }
  return { entries, pastTerm: new Set(trash.pastTerm.flatMap(covers)) };
}

/** What went with a folder, and comes back with it. */
function deletedWith(folder: ResourceRecord | null, all: readonly ResourceRecord[]): ResourceId[] {
  if (!folder || folder.deletedAt === null) return [];
  // Equal deletion times mark one deletion. A page deleted earlier on its own has another time, so
  // it and what lies below it stay out.
  const inside = all.filter(({ parentId, deletedAt }) => parentId === folder.id && deletedAt === folder.deletedAt);
  return inside.flatMap((resource) => [resource.id, ...deletedWith(resource, all)]);
}
