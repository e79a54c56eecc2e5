import { stat } from 'node:fs/promises';
import type { AttentionReason } from '@corvelane/protocol/model/cloud/attention-reasons';
import type { PartChecksum } from '@corvelane/protocol/model/cloud/cloud-blobs';
import { FileInUse } from '@corvelane/protocol/util/file-in-use';
import type { FileIdentity } from '@corvelane/storage';
import { fileDigest } from '@corvelane/storage/cloud/blob-files';
import { isSame } from '../held-files.ts';
import type { HeldBytes, ResourceRecord } from '../registry/resource-record.ts';
import { note, type ReplicaState } from '../state.ts';

/** A file's bytes by their checksum, and the file that they were read from. */
export interface LocalBytes extends HeldBytes {
  identity: FileIdentity;
  /** Known only when the bytes were read just now. */
  parts?: PartChecksum[];
}

/** What tells a file from others, and when it was written. */
export async function identityOf(file: string): Promise<Omit<LocalBytes, 'checksum'>> {
  const [exact, { size, mtimeMs }] = await Promise.all([stat(file, { bigint: true }), stat(file)]);
  return { identity: { ino: String(exact.ino), size, mtimeNs: String(exact.mtimeNs) }, size, mtimeMs };
}

/** What a file holds now. Its bytes are read only when it was written since they were last known. */
export async function readLocal(
  { engine }: Pick<ReplicaState, 'engine'>,
  { path, held }: Pick<ResourceRecord, 'path' | 'held'>,
): Promise<LocalBytes | null> {
  const file = engine.files.abs(path);
  for (let tries = 0; tries < 3; tries++) {
    if (!(await engine.files.disk.exists(path))) return null;
    const { identity, size, mtimeMs } = await identityOf(file);
    const isKnown = held?.size === size && held.mtimeMs === mtimeMs;
    const digest = isKnown ? { checksum: held.checksum } : await fileDigest(file);
    // Written while it was read: the digest would be that of no version at all.
    if (isSame(identity, await engine.files.disk.identity(path))) return { identity, size, mtimeMs, ...digest };
  }
  throw new FileInUse(path);
}

export const isUnchanged = async (
  { engine }: ReplicaState,
  path: string,
  known: LocalBytes | null,
): Promise<boolean> => {
  const identity = await engine.files.disk.identity(path);
  return known ? isSame(known.identity, identity) : identity === null;
};

/** Keeps this device's version of a file for the person, because the cloud's takes its place. */
export async function setAsideBytes(
  replica: ReplicaState,
  file: ResourceRecord,
  { checksum, size }: HeldBytes,
  versions: { baseVersion?: number; headVersion: number | null },
): Promise<void> {
  const { engine, registry } = replica;
  const reason: AttentionReason =
    file.fileVersion === null && file.held === null ? 'already_in_workspace' : 'binary_conflict';
  registry.dropUpload(file.id);
  const origin = { reason, resourceId: file.id, size, checksum, ...versions };
  await engine.recovery.put(file.path, { file: engine.files.abs(file.path) }, origin);
  note(replica, 'recovered', file.path, reason);
}
