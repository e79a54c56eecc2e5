// Bytes go to the cloud's storage and come from it at addresses that the cloud signs, past its API.
import {
  type BlobChecksum,
  blobDigest,
  type BlobId,
  CompletedBlob,
  partBytes,
  type StartUploadRequest,
  type UploadPart,
  UploadSession,
} from '@corvelane/protocol/model/cloud/cloud-blobs';
import type { ThreadId } from '@corvelane/protocol/model/threads/thread-ids';
import type { ResourceId, WorkspaceId } from '@corvelane/protocol/model/vocabulary';
import { CommandRefused, TransferFailed } from './failures.ts';
import type { CloudCalls } from './request.ts';

/** The storage's answer to a signature that has lapsed. */
const SIGNATURE_REFUSED = 403;

/** The requests around an upload, the same for files, canvas images and attachments. */
type UploadCalls = ReturnType<typeof uploadCalls>;
export const uploadCalls = (command: CloudCalls) => ({
  startUpload: (workspaceId: WorkspaceId, request: StartUploadRequest) =>
    command(`/api/workspaces/${workspaceId}/uploads`, { method: 'POST', body: request }, UploadSession),
  /** Lists the parts still to send, at fresh addresses. */
  uploadStatus: (blobId: BlobId) => command(`/api/uploads/${blobId}`, { method: 'GET' }, UploadSession),
  completeUpload: (blobId: BlobId) => command(`/api/uploads/${blobId}/complete`, { method: 'POST' }, CompletedBlob),
});

type BlobOwner = { resourceId: ResourceId } | { threadId: ThreadId };

export async function uploadBlob(
  client: UploadCalls,
  workspaceId: WorkspaceId,
  owner: BlobOwner,
  bytes: Uint8Array,
  contentType: string,
): Promise<CompletedBlob> {
  const { parts, checksum } = blobDigest(bytes);
  const request = { version: 1, ...owner, size: bytes.length, contentType, parts } as const;
  const upload = await client.startUpload(workspaceId, request);
  return finishUpload(client, upload, (part) => partBytes(bytes, part), checksum);
}

/** Gives a part when its turn comes. */
export type GivePart = (partNumber: number) => Uint8Array | Blob;

/** Sends what an upload still lacks, be it new or begun earlier. */
export async function finishUpload(
  client: Pick<UploadCalls, 'uploadStatus' | 'completeUpload'>,
  upload: Pick<UploadSession, 'blobId' | 'parts'>,
  partAt: GivePart,
  checksum: BlobChecksum,
): Promise<CompletedBlob> {
  await sendParts(client, upload, partAt);
  const completed = await client.completeUpload(upload.blobId);
  if (completed.checksum !== checksum) throw new CommandRefused('checksum_mismatch');
  return completed;
}

async function sendParts(
  client: Pick<UploadCalls, 'uploadStatus'>,
  { blobId, parts }: Pick<UploadSession, 'blobId' | 'parts'>,
  partAt: GivePart,
): Promise<void> {
  let left = parts;
  let sentSinceSigned = true;
  for (let [part] = left; part; [part] = left) {
    try {
      await sendPart(part, partAt(part.partNumber));
      left = left.slice(1);
      sentSinceSigned = true;
    } catch (error) {
      const lapsed = error instanceof TransferFailed && error.status === SIGNATURE_REFUSED;
      if (!lapsed || !sentSinceSigned) throw error;
      left = (await client.uploadStatus(blobId)).parts;
      sentSinceSigned = false;
    }
  }
}

async function sendPart({ url, headers }: UploadPart, body: Uint8Array | Blob): Promise<void> {
  const answer = await transferred(await fetch(url, { method: 'PUT', headers, body: body as Blob }));
  await answer.body?.cancel();
}

/** The bytes at a signed address, or null when they are not those that the cloud told of. */
export async function fetchVerified(url: string, checksum: BlobChecksum): Promise<Uint8Array | null> {
  const answer = await transferred(await fetch(url));
  const bytes = new Uint8Array(await answer.arrayBuffer());
  return blobDigest(bytes).checksum === checksum ? bytes : null;
}

async function transferred(answer: Response): Promise<Response> {
  if (answer.ok) return answer;
  throw new TransferFailed(answer.status, await answer.text());
}
