import type { ResourceId, TrashEntry } from '@corvelane/protocol';

/** Something in the trash of the followed cloud workspace. */
export interface CloudTrashEntry {
  id: ResourceId;
  /** Where a restore brings it on this device. */
  originalPath: string;
  deletedAt: string;
  kind?: TrashEntry['kind'];
  deletedBy?: string;
  /** Itself, and all that was deleted together with it. */
  covers: readonly ResourceId[];
  /** The outermost deleted folder around it, which would have to come back first. */
  insideFolder: string | null;
}

export interface CloudTrashListing {
  entries: readonly CloudTrashEntry[];
  /** What the cloud still holds but no longer shows. */
  pastTerm: ReadonlySet<ResourceId>;
}

/** What the trash knows of the cloud while the folder follows a cloud workspace. */
export interface CloudTrash {
  resourceIdOf(path: string): ResourceId | null;
  list(): Promise<CloudTrashListing>;
  restore(id: ResourceId): Promise<void>;
  purge(id: ResourceId): Promise<void>;
}
