// The bytes of files travel to and from the cloud's storage in parts, each known by its checksum.
import { base64ToBytes } from '../../util/base64.ts';
import { sha256Base64 } from '../../util/digest.ts';
import { Instant, strictRecord, TimeOrderedUuid, z } from '../../util/schema.ts';
import { CommandRequest, WorkspaceReceipt } from './cloud-resources.ts';
import { ThreadId } from '../threads/thread-ids.ts';
import { ResourceId } from '../vocabulary.ts';

/** The size of every part but the last. Checksums depend on it. */
export const UPLOAD_PART_BYTES = 5 * 1024 * 1024;

export const uploadPartCount = (size: number): number => Math.max(1, Math.ceil(size / UPLOAD_PART_BYTES));

/** Part numbers start at 1. */
export const partBytes = (bytes: Uint8Array, partNumber: number): Uint8Array =>
  bytes.subarray((partNumber - 1) * UPLOAD_PART_BYTES, partNumber * UPLOAD_PART_BYTES);

export const BlobId = TimeOrderedUuid.brand<'BlobId'>();
export type BlobId = z.infer<typeof BlobId>;

/** The SHA-256 digest of one part. */
export const PartChecksum = z.base64().length(44);
export type PartChecksum = z.infer<typeof PartChecksum>;

/** The digest of all part digests, and how many there are. */
export const BlobChecksum = z.string().regex(/^[A-Za-z0-9+/]{43}=-\d+$/, 'must be a checksum with its part count');
export type BlobChecksum = z.infer<typeof BlobChecksum>;

export function checksumOfParts(parts: readonly PartChecksum[]): BlobChecksum {
  const digests = parts.flatMap((part) => [...base64ToBytes(part)]);
  return `${sha256Base64(Uint8Array.from(digests))}-${parts.length}`;
}

export function blobDigest(bytes: Uint8Array): { parts: PartChecksum[]; checksum: BlobChecksum } {
  const count = uploadPartCount(bytes.length);
  const parts = Array.from({ length: count }, (_, index) => sha256Base64(partBytes(bytes, index + 1)));
  return { parts, checksum: checksumOfParts(parts) };
}

const BlobDeclaration = strictRecord({
  version: z.literal(1),
  size: z.int().min(1),
  contentType: z.string().regex(/^[\w.+-]+\/[\w.+-]+$/, 'must be a media type'),
  parts: z.array(PartChecksum).min(1),
});

/** Declares a blob before its bytes are sent: for a file, or for an attachment that goes with its thread. */
export const StartUploadRequest = z.union([
  BlobDeclaration.extend({ resourceId: ResourceId }),
  BlobDeclaration.extend({ threadId: ThreadId }),
]);
export type StartUploadRequest = z.infer<typeof StartUploadRequest>;

/** The headers are part of what the storage's signature covers. */
export const UploadPart = strictRecord({
  partNumber: z.int().min(1),
  url: z.url(),
  headers: z.record(z.string(), z.string()),
});
export type UploadPart = z.infer<typeof UploadPart>;

export const UploadSession = strictRecord({
  blobId: BlobId,
  size: z.int().min(1),
  /** Those still to send. */
  parts: z.array(UploadPart),
  expiresAt: Instant,
});
export type UploadSession = z.infer<typeof UploadSession>;

/** The checksum is that of what the storage holds. */
export const CompletedBlob = strictRecord({ blobId: BlobId, size: z.int().min(1), checksum: BlobChecksum });
export type CompletedBlob = z.infer<typeof CompletedBlob>;

/** Makes an uploaded blob the next version of a file, if the file still stands at the version expected. */
export const CommitFileVersionRequest = CommandRequest.extend({ blobId: BlobId, expectedVersion: z.int().min(0) });
export type CommitFileVersionRequest = z.infer<typeof CommitFileVersionRequest>;

export const FileVersionReceipt = WorkspaceReceipt.extend({ resourceId: ResourceId, fileVersion: z.int().min(1) });
export type FileVersionReceipt = z.infer<typeof FileVersionReceipt>;

/** A time-limited address; bytes that do not match the checksum are discarded. */
export const BlobDownload = strictRecord({
  size: z.int().min(1),
  contentType: z.string(),
  checksum: BlobChecksum,
  url: z.url(),
  expiresAt: Instant,
});
export type BlobDownload = z.infer<typeof BlobDownload>;

export const FileDownload = BlobDownload.extend({ resourceId: ResourceId, fileVersion: z.int().min(1) });
export type FileDownload = z.infer<typeof FileDownload>;
