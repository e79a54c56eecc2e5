/*
 * Carries one queued upload from the file on disk to a committed version in the cloud. The file is
 * read first; if there is something to send, an upload session is opened or resumed, the parts go
 * out, and the commit names the version it builds on. The queue entry is settled before "settled"
 * or "behind" is returned, while "later" is returned without settling it.
 */
import { errorCode } from '@corvelane/protocol';
import type { UploadSession } from '@corvelane/protocol/model/cloud/cloud-blobs';
import { newCommandId } from '@corvelane/protocol/model/cloud/cloud-resources';
import { isFileInUse } from '@corvelane/protocol/util/file-in-use';
import { mediaTypeFor } from '@corvelane/protocol/util/media-type';
import { partsOfFile } from '@corvelane/storage/cloud/blob-files';
import { CommandRefused } from '@corvelane/storage/cloud/failures';
import { finishUpload, type GivePart } from '@corvelane/storage/cloud/uploads';
import type { CommandOf, StartedUpload } from '../registry/commands.ts';
import type { ResourceRecord } from '../registry/resource-record.ts';
import { note, type ReplicaState, stopIfAsked, workspaceId } from '../state.ts';
import { markTooLarge, moving, overLimit } from '../transfers.ts';
import { isUnchanged, type LocalBytes, readLocal, setAsideBytes } from './local-bytes.ts';

type Upload = CommandOf<'upload'>;

/**
 * "behind": the cloud has a newer version, which a pull brings. "later": the file is being written or cannot be read, so
 * that it stays queued.
 */
type UploadOutcome = 'settled' | 'behind' | 'later';

/** Sends a file as it is now, whenever its change was queued. */
export async function upload(replica: ReplicaState, seq: number, command: Upload): Promise<UploadOutcome> {
  const { registry } = replica;
  const file = registry.resource(command.resourceId);
  let here: LocalBytes | null = null;
  try {
    // A file that was deleted or is no longer on disk gives null, and its entry is settled with
    // nothing sent.
    here = file?.deletedAt === null ? await readLocal(replica, file) : null;
    if (!file || !here) registry.settle(seq);
    else if (overLimit(replica, here.size)) {
      registry.settle(seq);
      markTooLarge(replica, file.path, here.size);
    } else return await sendBytes(replica, seq, command, file, here);
    return 'settled';
  } catch (error) {
    // An error counts as real only if the file is still as it was read. If it changed meanwhile,
    // the failure may come from mixed bytes, so the entry waits for another try.
    if (isUnreadable(error)) note(replica, 'failed', file!.path, 'file_in_use');
    else if (!here || (await isUnchanged(replica, file!.path, here))) throw error;
    return 'later';
  }
}

const isUnreadable = (error: unknown): boolean =>
  isFileInUse(error) || ['EACCES', 'EIO', 'ENOENT', 'EISDIR'].includes(errorCode(error) ?? '');

async function sendBytes(
  replica: ReplicaState,
  seq: number,
  command: Upload,
  file: ResourceRecord,
  here: LocalBytes,
): Promise<UploadOutcome> {
  const { registry, client, engine } = replica;
  // Version and queue entry change together, so that a sent file is not left queued. What is
  // recorded are the bytes read at the start; a write made during the upload differs from them and
  // still shows as an edit.
  const hold = (fileVersion: number | null): void =>
    registry.together(() => {
      registry.holdVersion(file.id, fileVersion, here);
      registry.settle(seq);
    });
  // The cloud takes no file without bytes.
  if (here.size === 0 || here.checksum === file.held?.checksum) {
    // The version stays, but the new size and time are recorded, so that a file merely touched is
    // not read in full again.
    hold(file.fileVersion);
    return 'settled';
  }
  // What this device has seen by now, and not when the change was queued: that may be its own earlier try.
  const expectedVersion = file.fileVersion ?? command.expectedVersion;
  const parts = await partsOfFile(engine.files.abs(file.path));
  const partAt: GivePart = (partNumber) => {
    // Asked before each part, so that a long upload can stop between two of them.
    stopIfAsked(replica);
    return parts(partNumber);
  };
  try {
    const { blobId, commandId } = await moving(replica, async () => {
      const open = await startOrResume(replica, seq, command, expectedVersion, file, here);
      await finishUpload(client, open, partAt, here.checksum);
      return open.started;
    });
    const { fileVersion } = await client.commitVersion(file.id, { version: 1, commandId, blobId, expectedVersion });
    hold(fileVersion);
    note(replica, 'uploaded', file.path);
    return 'settled';
  } catch (error) {
    if (!(error instanceof CommandRefused) || error.code !== 'version_conflict') throw error;
    // The copy comes first, because the pull will overwrite this file.
    await setAsideBytes(replica, file, here, { baseVersion: expectedVersion, headVersion: null });
    // With these bytes recorded as held, the download does not set them aside a second time. The
    // version stays the old one, so the newer one still counts as missing.
    hold(file.fileVersion);
    return 'behind';
  }
}

interface OpenUpload extends Pick<UploadSession, 'blobId' | 'parts'> {
  started: StartedUpload;
}

/** Goes on with the upload that the cloud has open for the same bytes; it lists what it still lacks. */
async function startOrResume(
  replica: ReplicaState,
  seq: number,
  command: Upload,
  expectedVersion: number,
  { id, path }: ResourceRecord,
  { checksum, size, parts = [] }: LocalBytes,
): Promise<OpenUpload> {
  const { registry, client } = replica;
  const { started } = command;
  // A session is resumed only for the same checksum; after another edit its parts would not fit.
  const known = started?.checksum === checksum ? await client.uploadStatus(started.blobId).catch(unlessExpired) : null;
  if (known && expectedVersion === command.expectedVersion) return { ...known, started: started! };
  const request = { version: 1 as const, resourceId: id, size, contentType: mediaTypeFor(path), parts };
  const session = known ?? (await client.startUpload(workspaceId(replica), request));
  // The uploaded bytes can serve again, but a commit against another version is a new command. If
  // the entry was queued at version 3 and the file is now at 4, the blob is kept and the command
  // id is new.
  const begun = { blobId: session.blobId, checksum, commandId: newCommandId() };
  // Recorded before the first part goes out, so that an interrupted upload can be resumed and a
  // download can recognise its own bytes by the checksum.
  registry.uploadStarted(seq, { ...command, expectedVersion }, begun);
  return { ...session, started: begun };
}

/**
 * Other failures go on to the caller, so that a status request that merely failed does not open a
 * second session.
 */
function unlessExpired(error: unknown): null {
  if (error instanceof CommandRefused && error.code === 'not_found') return null;
  throw error;
}
