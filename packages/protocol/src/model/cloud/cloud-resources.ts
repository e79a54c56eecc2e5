// A cloud workspace is a tree of resources, which devices change by commands.
import { CANVAS_EXTENSION, MD_EXTENSION } from '../paths/paths.ts';
import { isSafeFileName } from '../../util/names.ts';
import { strictRecord, Uuid, z } from '../../util/schema.ts';
import { uuidV7 } from '../../util/uuid.ts';
import { Actor, CommandId, ContentEpoch, ResourceId, WorkspaceId } from '../vocabulary.ts';

export const ResourceKind = z.enum(['folder', 'markdown', 'canvas', 'file']);
export type ResourceKind = z.infer<typeof ResourceKind>;

/** The signed-in person's role in a cloud workspace. */
export const WorkspaceRole = z.enum(['admin', 'editor', 'viewer']);
export type WorkspaceRole = z.infer<typeof WorkspaceRole>;

/** Answered with a workspace receipt when it is a delete. What a command acts on stands in its address. */
export const CommandRequest = strictRecord({ version: z.literal(1), commandId: CommandId });
export type CommandRequest = z.infer<typeof CommandRequest>;

export const CreateWorkspaceRequest = CommandRequest.extend({ name: z.string() });
export type CreateWorkspaceRequest = z.infer<typeof CreateWorkspaceRequest>;
export const RenameWorkspaceRequest = CommandRequest.extend({ name: z.string() });
export type RenameWorkspaceRequest = z.infer<typeof RenameWorkspaceRequest>;

export const CreateResourceRequest = CommandRequest.extend({
  id: ResourceId,
  parentId: ResourceId,
  kind: ResourceKind,
  name: z.string(),
});
export type CreateResourceRequest = z.infer<typeof CreateResourceRequest>;
export const RenameResourceRequest = CommandRequest.extend({ name: z.string() });
export type RenameResourceRequest = z.infer<typeof RenameResourceRequest>;
export const MoveResourceRequest = CommandRequest.extend({ parentId: ResourceId, name: z.string().optional() });
export type MoveResourceRequest = z.infer<typeof MoveResourceRequest>;
export const DeleteResourceRequest = CommandRequest;
export type DeleteResourceRequest = CommandRequest;
export const RestoreResourceRequest = CommandRequest.extend({ name: z.string().optional() });
export type RestoreResourceRequest = z.infer<typeof RestoreResourceRequest>;

/** The answer to commands on workspaces and to deletes. */
export const WorkspaceReceipt = strictRecord({
  commandId: CommandId,
  workspaceId: WorkspaceId,
  sequence: z.int().min(1),
});
export type WorkspaceReceipt = z.infer<typeof WorkspaceReceipt>;

/** The answer to creating, renaming, moving and restoring a resource. */
export const ResourceReceipt = WorkspaceReceipt.extend({ resourceId: ResourceId, metadataRevision: z.int().min(1) });
export type ResourceReceipt = z.infer<typeof ResourceReceipt>;

/** The refusals that concern the tree itself. */
export const ResourceErrorCode = z.enum([
  'invalid_name',
  'name_unavailable',
  'id_unavailable',
  'not_found',
  'not_a_folder',
  'root_folder',
  'folder_cycle',
]);
export type ResourceErrorCode = z.infer<typeof ResourceErrorCode>;

export const CommandErrorCode = z.enum([
  ...ResourceErrorCode.options,
  'permission_denied',
  'command_id_reused',
  'workspace_deleted',
  /** The cursor into the change feed is too old; the device starts again from a fresh manifest. */
  'snapshot_required',
  'file_too_large',
  'quota_exceeded',
  'upload_incomplete',
  'checksum_mismatch',
  'part_count_mismatch',
  'not_a_file',
  /** The request was built on a version that is no longer the current one. */
  'version_conflict',
  'not_a_canvas',
  'epoch_changed',
  'not_an_image',
  'source_unavailable',
  'run_active',
  'provider_key_invalid',
  'provider_key_missing',
  'provider_unavailable',
  'registration_inactive',
  'occurrence_not_in_review',
  'occurrence_not_awaiting_person',
  'occurrence_not_failed',
  'occurrence_not_cancellable',
  'occurrence_step_has_no_run',
  'sign_in_not_started',
  'needs_reconnect',
  /** The refusal's message is the id of the connector that needs a new sign-in. */
  'connection_needs_reconnect',
  'server_not_public',
  'rate_limited',
  'hold_changed',
  'thread_deleted',
  /** A cloud run proposed the change, so its decision belongs to the cloud. */
  'proposed_in_cloud',
]);
export type CommandErrorCode = z.infer<typeof CommandErrorCode>;

/** The body of a refused command. */
export const CommandError = strictRecord({ code: CommandErrorCode, message: z.string() });
export type CommandError = z.infer<typeof CommandError>;

/** A file that went with a deleted folder, with its last path and tags. */
export const RemovedFile = strictRecord({ path: z.string().min(1), tags: z.array(z.string()) });
export type RemovedFile = z.infer<typeof RemovedFile>;

const workspaceChange = <Kind extends string, Shape extends z.ZodRawShape>(kind: Kind, fields: Shape) =>
  strictRecord({ kind: z.literal(kind), workspaceId: WorkspaceId, ...fields });
const resourceChange = <Kind extends string, Shape extends z.ZodRawShape>(kind: Kind, fields: Shape) =>
  workspaceChange(kind, { actor: Actor.optional(), resourceId: ResourceId, ...fields });

/** One change to a cloud workspace, as the cloud records it; devices learn of changes from the change feed. */
export const WorkspaceChange = z.discriminatedUnion('kind', [
  workspaceChange('workspace.created', {}),
  workspaceChange('workspace.settings_changed', {}),
  workspaceChange('workspace.renamed', {}),
  workspaceChange('workspace.deleted', {}),
  workspaceChange('registration.changed', { registrationId: Uuid }),
  workspaceChange('hold.changed', {}),
  workspaceChange('occurrence.changed', { occurrenceId: z.string() }),
  resourceChange('resource.created', {}),
  resourceChange('resource.renamed', {}),
  resourceChange('resource.moved', {}),
  resourceChange('resource.deleted', { removed: z.array(RemovedFile), below: z.array(ResourceId) }),
  resourceChange('resource.restored', {}),
  resourceChange('resource.purged', {}),
  resourceChange('resource.content_changed', { contentEpoch: ContentEpoch }),
  resourceChange('resource.version_committed', { fileVersion: z.int().min(1) }),
]);
export type WorkspaceChange = z.infer<typeof WorkspaceChange>;

/** The form in which resource names are judged, compared and sent. */
export const normalizedResourceName = (name: string): string => name.normalize('NFC');

/** Two names collide in one folder exactly when their keys are equal. */
export const collisionKey = (name: string): string => normalizedResourceName(name).toLowerCase();

/** Why a name cannot name a resource of the kind, or null when it can. */
export function resourceNameProblem(kind: ResourceKind, name: string): 'unsafe' | 'wrong_extension' | null {
  const normalized = normalizedResourceName(name);
  if (!isSafeFileName(normalized)) return 'unsafe';
  let named: ResourceKind | undefined;
  if (normalized.endsWith(MD_EXTENSION)) named = 'markdown';
  else if (normalized.endsWith(CANVAS_EXTENSION)) named = 'canvas';
  const fits = kind === 'folder' || kind === 'file' ? named === undefined : named === kind;
  return fits ? null : 'wrong_extension';
}

/** A command keeps its id through every resend, so that it is applied only once. */
export const newCommandId = (): CommandId => uuidV7() as CommandId;
export const newResourceId = (): ResourceId => uuidV7() as ResourceId;
