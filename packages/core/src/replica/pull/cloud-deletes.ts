/*
 * Carries a deletion made in the cloud over to this device. Queued requests about the resource are
 * dropped first, then its file or folder is deleted, and only then do the records change. That
 * order matters, because the check for unsent work walks the live records below a folder. A queued
 * restore without a code stops the deletion before anything but the gave-way entry is touched.
 */
import { CLOUD_ACTOR, isRootPath } from '@corvelane/protocol';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import { deleteGoesToTrash } from '../../engine/deleting/deletes.ts';
import { isSame } from '../held-files.ts';
import { entryOf, type ResourceRecord } from '../registry/resource-record.ts';
import { applying, keptOut, note, type ReplicaState } from '../state.ts';
import { deleteFile, exists, isAnothers } from './disk-moves.ts';

/** The cloud deleted something: it goes here too, and with it what was asked about it. */
export async function takeDelete(replica: ReplicaState, id: ResourceId): Promise<void> {
  const { registry, engine } = replica;
  const resource = registry.resource(id);
  if (!resource || keptOut(replica, resource.path)) return;
  registry.dropGaveWay(id);
  // This device's restore stands against it.
  if (registry.queuedFor(id).some(({ command, code }) => command.kind === 'restore' && code === null)) return;
  const isLive = resource.deletedAt === null;
  const neverSent = registry.together(() => dropWhatWasAsked(replica, resource));
  if (isLive && !isRootPath(resource.path)) await deleteHere(replica, resource);
  // Something already deleted here is never removed for good; its record is only marked again.
  const forGood = isLive && !(await deleteGoesToTrash(engine));
  registry.together(() => {
    if (forGood) registry.remove(id);
    else registry.markDeleted(id, new Date().toISOString());
    // Forgotten only now, so that `hasUnsent` could still find them below the folder.
    for (const below of neverSent) registry.forget(below);
  });
  if (isLive) note(replica, 'removed', resource.path);
}

/** Answers what was made in the folder and never sent: the cloud has not heard of it, and need not. */
function dropWhatWasAsked({ registry }: ReplicaState, { id, kind, path, deletedAt }: ResourceRecord): ResourceId[] {
  registry.dropAsked(id);
  if (kind !== 'folder') return [];
  registry.dropAskedUnder(id);
  const neverSent: ResourceId[] = [];
  // For a folder already deleted, nothing now live at its old path is touched.
  for (const below of deletedAt === null ? registry.liveBelow(path) : []) {
    const move = registry.queuedFor(below.id).find(({ command }) => command.kind === 'move')?.command;
    if (below.metadataRevision === 0 && registry.createQueued(below.id)) {
      registry.dropCommands(below.id);
      neverSent.push(below.id);
    } else if (move?.kind === 'move') {
      // It came from elsewhere, where the cloud still has it.
      registry.dropCommands(below.id);
      // Only the parent goes back to where the move began. The path stays inside the doomed
      // folder, so its file still counts in `hasUnsent`.
      registry.place({ ...entryOf(below), parentId: move.from }, below.path);
      registry.doubt();
    }
  }
  return neverSent;
}

async function deleteHere(replica: ReplicaState, resource: ResourceRecord): Promise<void> {
  const { engine } = replica;
  const { path, kind } = resource;
  if (!(await exists(replica, path))) return engine.checkpoints.withdrawPending(path, 'writtenOnAPage');
  if (await isAnothers(replica, resource)) {
    // What stands there is not this resource's file, so it stays on disk and a walk is requested.
    // The caller still updates the record.
    replica.walkDue = true;
    return;
  }
  const alwaysTrash = await hasUnsent(replica, resource);
  await applying(replica, async () => {
    if (kind === 'folder') await engine.folderDelete(path, CLOUD_ACTOR, { alwaysTrash });
    else await deleteFile(replica, path, { alwaysTrash });
  });
}

/** Whether something of it exists on this device alone. */
async function hasUnsent({ registry, engine }: ReplicaState, resource: ResourceRecord): Promise<boolean> {
  // A folder is deleted in one call, so one unsent file among ten sends all ten to the trash.
  const all = resource.kind === 'folder' ? registry.liveBelow(resource.path) : [resource];
  for (const { id, kind, path, textWaiting, local } of all) {
    if (kind === 'folder') continue;
    if (textWaiting === 'send' || registry.uploadQueued(id)) return true;
    // The file on disk no longer matches the one last held, so it may carry edits not yet noticed.
    if (!isSame(local, await engine.files.disk.identity(path))) return true;
  }
  return false;
}
