// How a device keeps a folder in step with a cloud workspace: a manifest to start from, then the changes after it.
import { Instant, strictRecord, Uuid, z } from '../../util/schema.ts';
import { ResourceKind, WorkspaceRole } from './cloud-resources.ts';
import { ContentEpoch, ResourceId, WorkspaceId } from '../vocabulary.ts';

/** An answer of another version comes from a cloud that this application does not understand. */
export const SYNC_ANSWER_VERSION = 2;

/** The newest version of a file's bytes. */
export const FileHead = strictRecord({ version: z.int().min(1), size: z.int().min(0), modifiedAt: Instant });
export type FileHead = z.infer<typeof FileHead>;

export const ManifestEntry = strictRecord({
  id: ResourceId,
  /** Null for a root folder. */
  parentId: ResourceId.nullable(),
  kind: ResourceKind,
  name: z.string(),
  metadataRevision: z.int().min(1),
  contentEpoch: ContentEpoch,
  /** Null unless it is a file that has bytes in the cloud. */
  head: FileHead.nullable(),
});
export type ManifestEntry = z.infer<typeof ManifestEntry>;

/** A position in the change feed, sent back unchanged. */
export const SyncCursor = z.string().min(1);
export type SyncCursor = z.infer<typeof SyncCursor>;

/** In bytes. */
export const WorkspaceStorage = strictRecord({
  maxFileBytes: z.int().min(0),
  workspaceBytes: z.int().min(0),
  usedBytes: z.int().min(0),
});
export type WorkspaceStorage = z.infer<typeof WorkspaceStorage>;

/** Every resource of a workspace, as it stood at the cursor. */
export const WorkspaceManifest = strictRecord({
  version: z.literal(SYNC_ANSWER_VERSION),
  workspaceId: WorkspaceId,
  entries: z.array(ManifestEntry),
  cursor: SyncCursor,
  /** The only address to which devices open connections for live documents. */
  relayUrl: z.url({ protocol: /^wss?$/ }),
  storage: WorkspaceStorage,
});
export type WorkspaceManifest = z.infer<typeof WorkspaceManifest>;

/** The most pages that one request for document states or page histories names. */
export const DOCUMENT_STATES_BATCH = 200;

export const DocumentStatesRequest = strictRecord({
  version: z.literal(1),
  cursor: SyncCursor,
  resourceIds: z.array(ResourceId).min(1).max(DOCUMENT_STATES_BATCH),
});
export type DocumentStatesRequest = z.infer<typeof DocumentStatesRequest>;

/** A page's whole live document; of use only to a device that holds the same epoch. */
export const DocumentState = strictRecord({ resourceId: ResourceId, contentEpoch: ContentEpoch, state: z.base64() });
export type DocumentState = z.infer<typeof DocumentState>;

/** Pages that the cloud has not stored yet are absent. */
export const DocumentStates = strictRecord({ workspaceId: WorkspaceId, states: z.array(DocumentState) });
export type DocumentStates = z.infer<typeof DocumentStates>;

export const WorkspaceListEntry = strictRecord({ id: WorkspaceId, name: z.string(), role: WorkspaceRole });
export type WorkspaceListEntry = z.infer<typeof WorkspaceListEntry>;
export const WorkspaceList = strictRecord({ workspaces: z.array(WorkspaceListEntry) });
export type WorkspaceList = z.infer<typeof WorkspaceList>;

const feedItem = <Kind extends string, Shape extends z.ZodRawShape>(kind: Kind, fields: Shape) =>
  strictRecord({ kind: z.literal(kind), ...fields });

export const ChangeFeedItem = z.discriminatedUnion('kind', [
  feedItem('resource.created', { resource: ManifestEntry }),
  feedItem('resource.renamed', { resource: ManifestEntry }),
  feedItem('resource.moved', { resource: ManifestEntry }),
  feedItem('resource.deleted', { resourceId: ResourceId }),
  feedItem('resource.restored', { resource: ManifestEntry }),
  feedItem('resource.purged', { resourceId: ResourceId }),
  feedItem('workspace.settings_changed', {}),
  feedItem('registration.changed', { registrationId: Uuid }),
  feedItem('hold.changed', {}),
  feedItem('occurrence.changed', { occurrenceId: z.string() }),
  feedItem('resource.content_changed', { resourceId: ResourceId, contentEpoch: ContentEpoch }),
  feedItem('resource.version_committed', { resourceId: ResourceId, head: FileHead }),
]);
export type ChangeFeedItem = z.infer<typeof ChangeFeedItem>;

export const ChangeFeed = strictRecord({
  version: z.literal(SYNC_ANSWER_VERSION),
  workspaceId: WorkspaceId,
  /** In the order in which they are applied. */
  items: z.array(ChangeFeedItem),
  cursor: SyncCursor,
  /** Whether the feed goes on beyond the cursor. */
  more: z.boolean(),
});
export type ChangeFeed = z.infer<typeof ChangeFeed>;

/** The server-sent event that says the feed has grown. */
export const CHANGE_SIGNAL_EVENT = 'changed';
