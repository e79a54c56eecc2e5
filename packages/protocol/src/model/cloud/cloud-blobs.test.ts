/*
 * Fixes the numbers and formats that uploads depend on: part digests, the checksum made from them,
 * part boundaries and the shape of an upload request. It also checks how errors for a file in use
 * are told apart. The two digests at the top belong together, since the checksum is computed from
 * the part digest.
 */
import { describe, expect, it } from 'vitest';
import { FileInUse, isFileInUse } from '../../util/file-in-use.ts';
import {
  BlobChecksum,
  blobDigest,
  partBytes,
  StartUploadRequest,
  UPLOAD_PART_BYTES,
  uploadPartCount,
} from './cloud-blobs.ts';
import { newResourceId } from './cloud-resources.ts';

/**
 * The SHA-256 of the 32 raw bytes of the part digest below, not of its base64 text, followed by
 * the number of parts.
 */
const checksum = 'T4tCwi3TcptRm6b2jS2nzFstYG0F2u1a1RKMwD5sY1g=-1';
const part = 'ungWv48Bz+pBQUDeXa4iI7ADYaOWF3qctBD/YfIAFa0=';

describe('blobs', () => {
  it('are known by the digest of their parts', () => {
    expect(blobDigest(new TextEncoder().encode('abc'))).toEqual({ parts: [part], checksum });
    // Empty input still counts as one part, so its checksum ends in -1 and not in -0.
    expect(blobDigest(new Uint8Array())).toMatchObject({
      parts: [expect.any(String)],
      checksum: expect.stringMatching(/-1$/),
    });
  });

  it('part after 5 MiB', () => {
    // A size of exactly 5 MiB fits one part; a single byte more opens a second, which then holds
    // just that byte.
    expect([0, 1, UPLOAD_PART_BYTES, UPLOAD_PART_BYTES + 1].map(uploadPartCount)).toEqual([1, 1, 1, 2]);
    const bytes = new Uint8Array(UPLOAD_PART_BYTES + 1);
    expect([1, 2].map((number) => partBytes(bytes, number).length)).toEqual([UPLOAD_PART_BYTES, 1]);
  });

  it.each([
    [checksum, true],
    [checksum.replace('=', ''), false],
    [checksum.replace('-1', ''), false],
    [`A${checksum}`, false],
  ])('checksum %s: %s', (text, valid) => expect(BlobChecksum.safeParse(text).success).toBe(valid));

  const declared = { version: 1, size: 3, contentType: 'image/svg+xml', parts: [part], threadId: 'a' };
  // An upload names either a resource or a thread: both together fail, and so does neither. The
  // shortened part digest fails because it has 43 characters instead of 44.
  it.each([
    [{}, true],
    [{ threadId: undefined, resourceId: newResourceId() }, true],
    [{ resourceId: newResourceId() }, false],
    [{ threadId: undefined }, false],
    [{ size: 0 }, false],
    [{ parts: [] }, false],
    [{ parts: [part.slice(1)] }, false],
    [{ contentType: 'image' }, false],
  ])('upload with %j: %s', (change, valid) => {
    // The round trip through JSON drops keys set to undefined, so those rows test a missing field,
    // as a request over the wire would have it.
    const request = JSON.parse(JSON.stringify({ ...declared, ...change }));
    expect(StartUploadRequest.safeParse(request).success).toBe(valid);
  });
});

it('recognises a file that another application holds', () => {
  const errors = [new FileInUse('a.pdf'), { code: 'EBUSY' }, { code: 'ENOENT' }, null];
  expect(errors.map(isFileInUse)).toEqual([true, true, false, false]);
});
