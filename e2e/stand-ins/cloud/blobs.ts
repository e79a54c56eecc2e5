// Bytes come in as declared uploads in parts, and go out by addresses that serve for a while.
import { createHash } from 'node:crypto';
import {
  BlobId,
  checksumOfParts,
  CompletedBlob,
  StartUploadRequest,
  UploadSession,
  UPLOAD_PART_BYTES,
  uploadPartCount,
  type BlobChecksum,
  type BlobDownload,
  type PartChecksum,
} from '@corvelane/protocol/model/cloud/cloud-blobs';
import type { WorkspaceStorage } from '@corvelane/protocol/model/cloud/cloud-feed';
import { uuidV7 } from '@corvelane/protocol/util/uuid';
import { openLive, openThread, openWorkspace } from './access.ts';
import { refuse } from './refusal.ts';
import { route, type Route } from './route.ts';
import type { Cloud, Person, Workspace } from './state.ts';

/**
 * Kept in `cloud.blobs` under its id. `uploadedFor` compares the owner, so bytes uploaded for one
 * resource or thread cannot be attached to another.
 */
export interface Blob {
  readonly id: BlobId;
  /** The resource or thread that it was uploaded for. */
  readonly owner: string;
  readonly bytes: Buffer;
  readonly contentType: string;
  readonly checksum: BlobChecksum;
}

/**
 * Part numbers start at 1 but `declared` is a plain array, so part n is checked against
 * `declared[n - 1]`. An upload stays in `cloud.uploads` after completion, which lets a repeated
 * completion be answered again.
 */
export interface Upload {
  readonly id: BlobId;
  readonly personId: string;
  readonly owner: string;
  readonly size: number;
  readonly contentType: string;
  readonly declared: readonly PartChecksum[];
  /**
   * Filled by the bucket's PUT route under the part number, and read by completion, which empties
   * it when the checksums do not match.
   */
  readonly received: Map<number, Buffer>;
  readonly expiresAt: string;
}

/** The header that belongs to the signature of a part's address. */
export const SIGNED_HEADER = 'x-bucket-checksum-sha256';

const digest = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('base64');

/**
 * Sums the blobs of all versions and canvas images that resources hold. A blob held in two places
 * counts twice, and an upload that no resource has taken up yet does not count.
 */
export function storageOf(workspace: Workspace): WorkspaceStorage {
  const blobs = [...workspace.resources.values()].flatMap(({ versions, images }) =>
    [...versions, ...images.values()].map(({ blob }) => blob),
  );
  const usedBytes = blobs.reduce((sum, { bytes }) => sum + bytes.length, 0);
  return { maxFileBytes: workspace.maxFileBytes, workspaceBytes: workspace.bytes, usedBytes };
}

/**
 * Cuts the bytes as an uploading client has to, digests each part and derives the checksum from
 * those digests, so it agrees with what a client computes from its own parts. Completion passes
 * the upload's id, so that the blob is found under the id the client already knows.
 */
export function newBlob(cloud: Cloud, owner: string, bytes: Buffer, contentType: string, id = newBlobId()): Blob {
  const parts = Array.from({ length: uploadPartCount(bytes.length) }, (_, part) => digest(partOf(bytes, part)));
  const blob = { id, owner, bytes, contentType, checksum: checksumOfParts(parts) };
  cloud.blobs.set(id, blob);
  return blob;
}

/** A finished upload that was made for this owner. */
export function uploadedFor(cloud: Cloud, owner: string, id: string): Blob {
  const blob = cloud.blobs.get(id);
  if (blob?.owner === owner) return blob;
  // An id without a blob but with a started upload is told apart from an unknown one, so a client
  // learns that it still has to complete.
  return refuse(cloud.uploads.has(id) ? 'upload_incomplete' : 'not_found');
}

export function downloadOf(cloud: Cloud, { id, bytes, contentType, checksum }: Blob): BlobDownload {
  const { url, until } = signed(cloud, `blobs/${id}`);
  return { size: bytes.length, contentType, checksum, url, expiresAt: until };
}

export function uploadRoutes(cloud: Cloud): Route[] {
  // Lists only the parts that are still to come, each with a newly signed address. With two
  // declared parts and part 1 received, the session offers just `partNumber` 2, so asking again is
  // how a client resumes after its addresses lapsed.
  const sessionOf = ({ id, size, declared, received, expiresAt }: Upload): UploadSession => ({
    blobId: id,
    size,
    expiresAt,
    parts: declared.flatMap((checksum, index) => {
      const partNumber = index + 1;
      if (received.has(partNumber)) return [];
      return [
        { partNumber, url: signed(cloud, `parts/${id}/${partNumber}`).url, headers: { [SIGNED_HEADER]: checksum } },
      ];
    }),
  });

  // An unknown upload, somebody else's and an expired one all get the same answer.
  const uploadOf = (id = '', person: Person): Upload => {
    const upload = cloud.uploads.get(id);
    return upload?.personId === person.id && !cloud.clock.isPast(upload.expiresAt) ? upload : refuse('not_found');
  };

  return [
    route(
      'POST /api/workspaces/:id/uploads',
      { body: StartUploadRequest, answer: UploadSession },
      ({ body, params, person }) => {
        const workspace = openWorkspace(cloud, person, params['id']);
        const { size, contentType, parts } = body;
        const owner = 'threadId' in body ? body.threadId : body.resourceId;
        if ('threadId' in body) openThread(cloud, person, owner);
        else checkTakesBytes(cloud, person, owner);
        // Completion joins exactly as many parts as were declared, so the count has to fit the
        // size from the start. The bare calls here rely on `refuse` not returning.
        if (parts.length !== uploadPartCount(size)) refuse('part_count_mismatch');
        const { maxFileBytes, workspaceBytes, usedBytes } = storageOf(workspace);
        if (size > maxFileBytes) refuse('file_too_large');
        if (usedBytes + size > workspaceBytes) refuse('quota_exceeded');
        const upload: Upload = {
          id: newBlobId(),
          personId: person.id,
          owner,
          size,
          contentType,
          declared: parts,
          received: new Map(),
          expiresAt: cloud.clock.in(cloud.habits.uploadsLast),
        };
        cloud.uploads.set(upload.id, upload);
        return sessionOf(upload);
      },
    ),

    route('GET /api/uploads/:id', { answer: UploadSession }, ({ params, person }) =>
      sessionOf(uploadOf(params['id'], person)),
    ),

    route('POST /api/uploads/:id/complete', { answer: CompletedBlob }, ({ params, person }) => {
      const { id, owner, declared, received, contentType, size } = uploadOf(params['id'], person);
      // A gap refuses without touching `received`, so the parts that did arrive need not be sent
      // again.
      const parts = declared.map((_, index) => received.get(index + 1) ?? refuse('upload_incomplete'));
      const bytes = Buffer.concat(parts);
      if (bytes.length !== size || parts.some((part, index) => digest(part) !== declared[index])) {
        // The mismatch may lie in any part, so all are dropped. The upload itself stays, and its
        // session then offers every part anew.
        received.clear();
        return refuse('checksum_mismatch');
      }
      // A second completion finds the blob of the first and answers with the same checksum instead
      // of replacing it.
      const blob = cloud.blobs.get(id) ?? newBlob(cloud, owner, bytes, contentType, id);
      return { blobId: id, size, checksum: blob.checksum };
    }),
  ];
}

const newBlobId = (): BlobId => BlobId.parse(uuidV7());

/**
 * `subarray` shares memory with the whole and stops at its end, so the last part may be shorter.
 */
const partOf = (bytes: Buffer, index: number): Buffer =>
  bytes.subarray(index * UPLOAD_PART_BYTES, (index + 1) * UPLOAD_PART_BYTES);

/**
 * Canvases take bytes as well as files, because their images are uploaded with the canvas as
 * owner.
 */
function checkTakesBytes(cloud: Cloud, person: Person, id: string): void {
  const { kind } = openLive(cloud, person, id, 'editor').resource;
  if (kind !== 'file' && kind !== 'canvas') refuse('not_a_file');
}

/**
 * The end of the address travels in its own query, where the bucket reads it back. It counts from
 * the cloud's clock, so advancing that clock makes the address lapse.
 */
function signed({ address, clock, habits }: Cloud, place: string): { url: string; until: string } {
  const until = clock.in(habits.addressesLast);
  return { until, url: `${address}/bucket/${place}?until=${encodeURIComponent(until)}` };
}
