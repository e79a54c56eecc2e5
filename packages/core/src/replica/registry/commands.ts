import { BlobChecksum, BlobId } from '@corvelane/protocol/model/cloud/cloud-blobs';
import {
  CreateResourceRequest,
  DeleteResourceRequest,
  MoveResourceRequest,
  RenameResourceRequest,
  RestoreResourceRequest,
  newCommandId,
} from '@corvelane/protocol/model/cloud/cloud-resources';
import { CommandId, ResourceId } from '@corvelane/protocol/model/vocabulary';
import { strictRecord, z } from '@corvelane/protocol/util/schema';

/** An upload that the cloud has opened. Its command id stays the same through every try. */
const StartedUpload = strictRecord({ blobId: BlobId, checksum: BlobChecksum, commandId: CommandId });
export type StartedUpload = z.infer<typeof StartedUpload>;

const about = <Kind extends string, Shape extends z.ZodRawShape>(kind: Kind, fields: Shape) =>
  strictRecord({ kind: z.literal(kind), resourceId: ResourceId, ...fields });

/** What this device owes the cloud. */
export const ReplicaCommand = z.discriminatedUnion('kind', [
  strictRecord({ kind: z.literal('create'), request: CreateResourceRequest }),
  about('rename', { request: RenameResourceRequest }),
  /** `from` is the folder that it left. */
  about('move', { request: MoveResourceRequest, from: ResourceId }),
  about('delete', { request: DeleteResourceRequest }),
  about('restore', { request: RestoreResourceRequest }),
  /** The bytes are read when they are sent. `expectedVersion` is what this device held when they changed. */
  about('upload', { expectedVersion: z.int().min(0), started: StartedUpload.nullable() }),
]);
export type ReplicaCommand = z.infer<typeof ReplicaCommand>;
export type CommandKind = ReplicaCommand['kind'];
export type CommandOf<Kind extends CommandKind> = Extract<ReplicaCommand, { kind: Kind }>;

export const resourceIdOf = (command: ReplicaCommand): ResourceId =>
  command.kind === 'create' ? command.request.id : command.resourceId;

/** What every request for a change begins with. By its id the cloud knows one that is sent again. */
export const newRequest = () => ({ version: 1, commandId: newCommandId() }) as const;

export const deleteOf = (resourceId: ResourceId): ReplicaCommand => ({
  kind: 'delete',
  resourceId,
  request: newRequest(),
});
