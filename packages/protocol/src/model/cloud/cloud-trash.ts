// What was deleted in a cloud workspace and can come back.
import { Instant, strictRecord, z } from '../../util/schema.ts';
import { Actor, ResourceId, WorkspaceId } from '../vocabulary.ts';
import { ResourceKind } from './cloud-resources.ts';

export const TrashedResource = strictRecord({
  id: ResourceId,
  kind: ResourceKind,
  /** Where a restore puts it, by name from the workspace's root folder down. */
  path: z.string().min(1),
  deletedAt: Instant,
  /** Missing once the workspace's history no longer reaches back to the delete. */
  deletedBy: Actor.optional(),
});
export type TrashedResource = z.infer<typeof TrashedResource>;

export const WorkspaceTrash = strictRecord({
  version: z.literal(1),
  workspaceId: WorkspaceId,
  /** Deleted too long ago to be shown or restored. */
  pastTerm: z.array(ResourceId),
  entries: z.array(TrashedResource),
});
export type WorkspaceTrash = z.infer<typeof WorkspaceTrash>;
