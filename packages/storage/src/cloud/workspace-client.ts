/*
 * Turns what a synced folder needs into requests to its cloud workspace, with every answer checked
 * against a schema. Requests go out by one of two ways that share the credential and the signal:
 * `plain` leaves a refusal as CloudRefused, while `command` turns one with a code into
 * CommandRefused. Reads that follow a cursor take the plain way, because orSnapshot must still
 * recognise the refusal that calls for a new snapshot. Aborting the signal ends the requests of
 * both ways, so a client is of no more use after that.
 */
import {
  CommitFileVersionRequest,
  FileDownload,
  FileVersionReceipt,
} from '@corvelane/protocol/model/cloud/cloud-blobs';
import {
  CanvasFileDownload,
  CanvasFileReceipt,
  CanvasScene,
  type CommitCanvasFileRequest,
  type SaveCanvasRequest,
} from '@corvelane/protocol/model/cloud/cloud-canvases';
import {
  ChangeFeed,
  DocumentStates,
  type SyncCursor,
  WorkspaceManifest,
} from '@corvelane/protocol/model/cloud/cloud-feed';
import { type CloudCredential, CloudRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import {
  type CreateResourceRequest,
  type DeleteResourceRequest,
  type MoveResourceRequest,
  newCommandId,
  type RenameResourceRequest,
  ResourceReceipt,
  type RestoreResourceRequest,
  WorkspaceReceipt,
} from '@corvelane/protocol/model/cloud/cloud-resources';
import { WorkspaceTrash } from '@corvelane/protocol/model/cloud/cloud-trash';
import {
  type WorkspaceSettingsChanges,
  WorkspaceSettingsResponse,
} from '@corvelane/protocol/model/cloud/cloud-workspace-settings';
import { PageHistories, type PageHistoriesRequest } from '@corvelane/protocol/model/pages/page-history';
import type { ResourceId, WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import { SnapshotRequired } from './failures.ts';
import { type CloudCall, cloudCalls, commandCalls, pathText } from './request.ts';
import { uploadCalls } from './uploads.ts';

/** A queued change to the tree. An upload is none: its bytes go their own way. */
export type ResourceCommand =
  | { kind: 'create'; request: CreateResourceRequest }
  | { kind: 'rename'; resourceId: ResourceId; request: RenameResourceRequest }
  | { kind: 'move'; resourceId: ResourceId; request: MoveResourceRequest }
  | { kind: 'restore'; resourceId: ResourceId; request: RestoreResourceRequest }
  | { kind: 'delete'; resourceId: ResourceId; request: DeleteResourceRequest };

/**
 * Finds where a queued change goes. A create has no resource yet and is posted to the workspace;
 * the others address the resource itself. For a resource r1, a delete becomes DELETE
 * /api/resources/r1 and a rename becomes POST /api/resources/r1/rename. The kind is written into
 * the path as it is, so changing the name of a kind also changes the address.
 */
function commandRoute(
  workspaceId: WorkspaceId,
  command: ResourceCommand,
): { path: string; method: CloudCall['method'] } {
  if (command.kind === 'create') return { path: `/api/workspaces/${workspaceId}/resources`, method: 'POST' };
  const path = `/api/resources/${command.resourceId}`;
  return command.kind === 'delete' ? { path, method: 'DELETE' } : { path: `${path}/${command.kind}`, method: 'POST' };
}

/** Everything that a folder asks of the cloud workspace it follows. */
export type CloudWorkspaceClient = ReturnType<typeof cloudWorkspaceClient>;
export function cloudWorkspaceClient(credential: CloudCredential, signal?: AbortSignal) {
  const plain = cloudCalls(credential, signal);
  const command = commandCalls(credential, signal);
  const workspace = (id: WorkspaceId): string => `/api/workspaces/${id}`;
  const resource = (id: ResourceId): string => `/api/resources/${id}`;
  return {
    manifest: (id: WorkspaceId) => plain(`${workspace(id)}/manifest`, { method: 'GET' }, WorkspaceManifest),
    // The cursor is encoded because it stands in a query, where characters such as & or + would
    // otherwise change its meaning.
    changes: (id: WorkspaceId, cursor: SyncCursor) =>
      orSnapshot(plain(`${workspace(id)}/changes?cursor=${encodeURIComponent(cursor)}`, { method: 'GET' }, ChangeFeed)),
    /** Of at most as many pages as one batch takes. */
    documents: (id: WorkspaceId, cursor: SyncCursor, resourceIds: readonly ResourceId[]) => {
      const body = { version: 1, cursor, resourceIds };
      return orSnapshot(plain(`${workspace(id)}/documents`, { method: 'POST', body }, DocumentStates));
    },

    settings: (id: WorkspaceId) => plain(`${workspace(id)}/settings`, { method: 'GET' }, WorkspaceSettingsResponse),
    /** What a device had before it followed the workspace is only `offered`. */
    changeSettings: async (id: WorkspaceId, changes: WorkspaceSettingsChanges, offered = false): Promise<void> => {
      // The id is made once for each call. When cloudRequest waits out a 429 and sends again, the
      // body still carries the same id, whereas a second call to changeSettings counts as a new
      // command. `offered` is left out altogether unless it is true.
      const body = { version: 1, commandId: newCommandId(), changes, ...(offered && { offered }) };
      // The receipt is checked against its schema and then dropped, so a malformed one still fails
      // the call.
      await plain(`${workspace(id)}/settings`, { method: 'PATCH', body }, WorkspaceReceipt);
    },

    trash: (id: WorkspaceId) => command(`${workspace(id)}/trash`, { method: 'GET' }, WorkspaceTrash),
    purge: (id: ResourceId) => {
      const body = { version: 1, commandId: newCommandId() };
      return command(`${resource(id)}/purge`, { method: 'POST', body }, WorkspaceReceipt);
    },
    // Makes no command id, unlike `purge`: the request goes out just as it was queued. The kind
    // also decides the receipt, as a delete is answered with one for the workspace and the other
    // kinds with one for the resource.
    send: async (id: WorkspaceId, sent: ResourceCommand): Promise<WorkspaceReceipt | ResourceReceipt> => {
      const { path, method } = commandRoute(id, sent);
      const call = { method, body: sent.request };
      return sent.kind === 'delete' ? command(path, call, WorkspaceReceipt) : command(path, call, ResourceReceipt);
    },

    ...uploadCalls(command),
    commitVersion: (id: ResourceId, body: CommitFileVersionRequest) =>
      command(`${resource(id)}/versions`, { method: 'POST', body }, FileVersionReceipt),
    download: (id: ResourceId, fileVersion: number) =>
      command(`${resource(id)}/versions/${fileVersion}`, { method: 'GET' }, FileDownload),

    canvas: (id: ResourceId) => command(`${resource(id)}/canvas`, { method: 'GET' }, CanvasScene),
    /** Answers the scene as the cloud now holds it. */
    saveCanvas: (id: ResourceId, body: SaveCanvasRequest) =>
      command(`${resource(id)}/canvas`, { method: 'PUT', body }, CanvasScene),
    commitCanvasFile: (id: ResourceId, body: CommitCanvasFileRequest) =>
      command(`${resource(id)}/canvas/files`, { method: 'POST', body }, CanvasFileReceipt),
    // A file id is free text here, so pathText encodes it and throws on '', '.' and '..'.
    canvasFile: (id: ResourceId, fileId: string) =>
      command(`${resource(id)}/canvas/files/${pathText(fileId)}`, { method: 'GET' }, CanvasFileDownload),

    /** Of at most as many pages as one batch takes. */
    histories: (id: WorkspaceId, pages: PageHistoriesRequest['pages']) =>
      command(`${workspace(id)}/history`, { method: 'POST', body: { version: 1, pages } }, PageHistories),
  };
}

/**
 * Tells the caller by an error type of its own that the cursor no longer serves and a snapshot is
 * needed. Other errors pass through unchanged. It has to wrap a `plain` call, since `command`
 * would already have replaced the CloudRefused that it looks for.
 */
async function orSnapshot<Answer>(asked: Promise<Answer>): Promise<Answer> {
  try {
    // Awaited inside the try on purpose: a promise returned as it is would reject past the catch.
    return await asked;
  } catch (error) {
    throw error instanceof CloudRefused && error.code === 'snapshot_required' ? new SnapshotRequired() : error;
  }
}
