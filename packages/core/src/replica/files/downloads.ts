import { rm } from 'node:fs/promises';
import { parentPathOf } from '@corvelane/protocol';
import type { FileDownload } from '@corvelane/protocol/model/cloud/cloud-blobs';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import { fewAtATime } from '@corvelane/protocol/util/few-at-a-time';
import { FileInUse, isFileInUse } from '@corvelane/protocol/util/file-in-use';
import { tempNameFor } from '@corvelane/storage';
import { downloadVerified } from '@corvelane/storage/cloud/blob-files';
import type { ResourceRecord } from '../registry/resource-record.ts';
import { applying, keptOut, note, type ReplicaState, serially } from '../state.ts';
import { moving, orRefused } from '../transfers.ts';
import { identityOf, isUnchanged, type LocalBytes, readLocal, setAsideBytes } from './local-bytes.ts';

const AT_ONCE = 6;

/** Brings down what this device still wants. */
export const fetchWanted = (replica: ReplicaState): Promise<void> =>
  fewAtATime(replica.registry.wanted(), AT_ONCE, ({ id, wanted }) => fetchVersion(replica, id, wanted!.fileVersion));

export const fetchHeads = (replica: ReplicaState, ids: Iterable<ResourceId>): Promise<void> =>
  fewAtATime(ids, AT_ONCE, async (id) => {
    const head = replica.registry.resource(id)?.head;
    if (head) await fetchVersion(replica, id, head.version);
  });

/** The person closed the application that held the file. */
export const retryWanted = (replica: ReplicaState, id: ResourceId): Promise<void> =>
  serially(replica, async () => {
    const { registry, heldOpen } = replica;
    const file = registry.resource(id);
    if (!file?.wanted) return;
    heldOpen.delete(id);
    await fetchVersion(replica, id, file.wanted.fileVersion);
    if (heldOpen.delete(id)) throw new FileInUse(file.path);
  });

/** Brings a file to a version that the cloud has. What was changed here meanwhile is set aside for the person. */
async function fetchVersion(replica: ReplicaState, id: ResourceId, fileVersion: number): Promise<void> {
  const { registry, client, engine, heldOpen, absentAtStart } = replica;
  const file = fileToFetch(replica, id);
  if (!file || (file.local && (file.fileVersion ?? 0) >= fileVersion)) return;
  if (absentAtStart.has(id) || heldOpen.has(id)) return registry.wantVersion(id, fileVersion);
  const missing = await gone(replica, file);
  if (missing !== null) {
    // Somebody removed it just now. What becomes of it is for the notice to say.
    registry.wantVersion(id, fileVersion);
    return replica.noticeLater(missing);
  }
  const download = await orRefused(replica, file.path, () => client.download(id, fileVersion));
  if (!download) return;
  const prepared = tempNameFor(engine.files.abs(file.path));
  try {
    const here = await readLocal(replica, file);
    if (here?.checksum === download.checksum) return hold(replica, file, fileVersion, here);
    // Sent from here, though the answer never came. What was written since goes as the next version.
    if (isOwnUpload(replica, id, download)) {
      return registry.holdVersion(id, fileVersion, { checksum: download.checksum, size: download.size, mtimeMs: -1 });
    }
    const arrived = await moving(replica, () => downloadVerified(download.url, download.checksum, prepared));
    if (arrived) await takeDownload(replica, file, download, prepared, here);
    else note(replica, 'failed', file.path, 'checksum_mismatch');
  } catch (error) {
    if (!isFileInUse(error)) throw error;
    heldOpen.add(id);
    registry.wantVersion(id, fileVersion);
    note(replica, 'failed', file.path, 'file_in_use');
  } finally {
    await rm(prepared, { force: true });
  }
}

/** A file of the cloud that this folder keeps. */
function fileToFetch(replica: ReplicaState, id: ResourceId): ResourceRecord | null {
  const file = replica.registry.resource(id);
  return file?.kind === 'file' && file.deletedAt === null && !keptOut(replica, file.path) ? file : null;
}

/** The file or folder that is not where it should be. */
async function gone({ engine }: ReplicaState, { path, local }: ResourceRecord): Promise<string | null> {
  const folder = parentPathOf(path);
  if (!(await engine.files.disk.exists(folder))) return folder;
  return local && !(await engine.files.disk.exists(path)) ? path : null;
}

function isOwnUpload({ registry }: ReplicaState, id: ResourceId, { checksum }: FileDownload): boolean {
  return registry
    .queuedFor(id)
    .some(({ command }) => command.kind === 'upload' && command.started?.checksum === checksum);
}

/** Puts a downloaded file in its place, unless the file was renamed, deleted or written meanwhile. */
async function takeDownload(
  replica: ReplicaState,
  { id, path }: ResourceRecord,
  { fileVersion, checksum }: FileDownload,
  prepared: string,
  known: LocalBytes | null,
): Promise<void> {
  const { engine, registry } = replica;
  const file = fileToFetch(replica, id);
  if (file?.path !== path) return registry.wantVersion(id, fileVersion);
  const here = (await isUnchanged(replica, path, known)) ? known : await readLocal(replica, file);
  if (here?.checksum === checksum) return hold(replica, file, fileVersion, here);
  if (here && here.checksum !== file.held?.checksum) {
    const baseVersion = file.fileVersion === null ? {} : { baseVersion: file.fileVersion };
    await setAsideBytes(replica, file, here, { ...baseVersion, headVersion: fileVersion });
    registry.holdVersion(id, file.fileVersion, here);
  }
  // A file keeps its identity when it takes its place.
  const coming = { ...(await identityOf(prepared)), checksum };
  const isAsKnown = (): Promise<boolean> => isUnchanged(replica, path, here);
  if (await applying(replica, () => engine.fileTake(path, prepared, isAsKnown))) {
    hold(replica, file, fileVersion, coming);
    note(replica, 'downloaded', path);
  } else registry.wantVersion(id, fileVersion);
}

function hold({ registry }: ReplicaState, { id }: ResourceRecord, fileVersion: number, bytes: LocalBytes): void {
  registry.together(() => {
    registry.holdLocal(id, bytes.identity);
    registry.holdVersion(id, fileVersion, bytes);
  });
}
