// Files that travel whole, however large: they are read and written piece by piece.
import { createHash, type Hash } from 'node:crypto';
import { createReadStream, openAsBlob } from 'node:fs';
import { open } from 'node:fs/promises';
import {
  type BlobChecksum,
  checksumOfParts,
  type PartChecksum,
  UPLOAD_PART_BYTES,
} from '@corvelane/protocol/model/cloud/cloud-blobs';
import { TransferFailed } from './failures.ts';
import type { GivePart } from './uploads.ts';

/** Takes bytes as they come, and knows the digest of each part and of the whole. */
class BlobDigest {
  readonly #parts: PartChecksum[] = [];
  #part: Hash = createHash('sha256');
  #inPart = 0;

  add(bytes: Uint8Array): void {
    for (let at = 0; at < bytes.length;) {
      if (this.#inPart === UPLOAD_PART_BYTES) this.#endPart();
      const piece = bytes.subarray(at, at + UPLOAD_PART_BYTES - this.#inPart);
      this.#part.update(piece);
      this.#inPart += piece.length;
      at += piece.length;
    }
  }

  end(): { parts: PartChecksum[]; checksum: BlobChecksum } {
    this.#endPart();
    return { parts: this.#parts, checksum: checksumOfParts(this.#parts) };
  }

  #endPart(): void {
    this.#parts.push(this.#part.digest('base64'));
    this.#part = createHash('sha256');
    this.#inPart = 0;
  }
}

/** The digest of a file on disk, equal to that of its bytes. */
export async function fileDigest(file: string): Promise<{ parts: PartChecksum[]; checksum: BlobChecksum }> {
  const digest = new BlobDigest();
  for await (const bytes of createReadStream(file)) digest.add(bytes as Uint8Array);
  return digest.end();
}

/** The parts of a file, read while they are sent. Sending fails when the file was written since. */
export async function partsOfFile(file: string): Promise<GivePart> {
  const whole = await openAsBlob(file);
  return (partNumber) => whole.slice((partNumber - 1) * UPLOAD_PART_BYTES, partNumber * UPLOAD_PART_BYTES);
}

/** Writes the bytes at a signed address to a new file. False when they are not those that the cloud told of. */
export async function downloadVerified(url: string, checksum: BlobChecksum, file: string): Promise<boolean> {
  const answer = await fetch(url);
  if (!answer.ok) throw new TransferFailed(answer.status, await answer.text());
  const digest = new BlobDigest();
  const target = await open(file, 'wx');
  try {
    for await (const bytes of answer.body ?? []) {
      digest.add(bytes);
      await target.writeFile(bytes);
    }
    await target.sync();
  } finally {
    await target.close();
  }
  return digest.end().checksum === checksum;
}
