// What another program renamed or moved, found by the inodes that this device holds. Nothing is compared by content.
// All of it runs under the replica's lock, while nothing moves in the application.
import { isPagePath, isRootPath, isUnderFolder, nameAt, parentPathOf } from '@corvelane/protocol';
import { collisionKey } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import type { FileIdentity } from '@corvelane/storage';
import { holdsFile, identityNow, isSame } from '../held-files.ts';
import { kindOf } from '../names.ts';
import { recordCreated, recordMoved } from '../push/recording.ts';
import type { ResourceRecord } from '../registry/resource-record.ts';
import { keptOut, type ReplicaState } from '../state.ts';
import { markUnsent } from '../transfers.ts';
import type { Found, Walk } from './walks.ts';

/** The file under exactly this name. A volume that ignores capitals answers to others too. */
export async function standsAt(replica: ReplicaState, path: string): Promise<FileIdentity | null> {
  return (await replica.engine.files.disk.named(path)) ? identityNow(replica, path) : null;
}

const standsAtItsPath = async (replica: ReplicaState, { path, local }: ResourceRecord): Promise<boolean> =>
  (await standsAt(replica, path))?.ino === local?.ino;

/**
 * Follows a resource to where its file is now. False when another has to be followed first, which `isLast` does not wait
 * for. `after` are those whose following led here.
 */
export async function followRename(
  replica: ReplicaState,
  id: ResourceId,
  walk: Walk,
  isLast: boolean,
  after: ReadonlySet<ResourceId> = new Set(),
): Promise<boolean> {
  const { registry, engine, absentAtStart } = replica;
  const resource = registry.resource(id);
  if (!resource?.local || resource.deletedAt !== null) return true;
  const { path, kind, local } = resource;
  const found = walk.get(local.ino);
  if (!found || found.path === path || keptOut(replica, path) || keptOut(replica, found.path)) return true;
  if (engine.goingWithFolder(path) || !identityNow(replica, found.path)) return true;

  const led = new Set([...after, id]);
  const holder = registry.live(found.path);
  if (holder) {
    if (kind === 'folder' || holder.kind === 'folder' || !holder.local) return true;
    const its = walk.get(holder.local.ino);
    const isElsewhere = its !== undefined && its.path !== holder.path;
    if (!absentAtStart.has(holder.id)) {
      if (!isElsewhere || after.has(holder.id)) return true;
      await followRename(replica, holder.id, walk, isLast, led);
      if (registry.live(found.path)) return true;
    } else if (isElsewhere && !isLast) return false;
  }
  for (const sibling of await leftClashing(replica, resource, found.path)) {
    if (!after.has(sibling.id)) await followRename(replica, sibling.id, walk, isLast, led);
  }
  await takeRename(replica, resource, found, 'gone');
  return true;
}

/** Siblings whose names only differ in capitals from the new one, and whose files have left without a word so far. */
export async function leftClashing(
  replica: ReplicaState,
  { id }: ResourceRecord,
  path: string,
): Promise<ResourceRecord[]> {
  const { registry } = replica;
  const folder = registry.live(parentPathOf(path));
  const name = nameAt(path);
  const left: ResourceRecord[] = [];
  for (const sibling of folder ? registry.children(folder.id) : []) {
    const clashes = sibling.name !== name && collisionKey(sibling.name) === collisionKey(name);
    if (!clashes || sibling.id === id || !sibling.local) continue;
    if (!(await standsAtItsPath(replica, sibling))) left.push(sibling);
  }
  return left;
}

/**
 * Records that a resource's file was renamed or moved, if that is what happened. "madeSince": another file was made at its
 * old path.
 */
export async function takeRename(
  replica: ReplicaState,
  resource: ResourceRecord,
  found: Found | undefined,
  how: 'gone' | 'madeSince',
): Promise<boolean> {
  const { registry } = replica;
  const { id, path: from, kind, local } = resource;
  if (!found || !local || found.isFolder !== (kind === 'folder')) return false;
  const to = found.path;
  const isUnchanged = isSame(found.identity, local);
  const isRespelled = collisionKey(from) === collisionKey(to) && identityNow(replica, from)?.ino === found.identity.ino;
  if (kind === 'folder') {
    if (how !== 'gone' || isUnderFolder(from, to) || !isSameFolder(replica, from, to)) return false;
  } else if (kindOf(to) !== kind || !(isUnchanged || isRespelled)) return false;

  const below = kind === 'folder' ? registry.liveBelow(from) : [];
  const folder = parentPathOf(to);
  if (!isRootPath(folder)) recordCreated(replica, folder, 'folder');
  recordMoved(replica, from, to, true);
  if (registry.live(to)?.id !== id) return false;
  if (how === 'madeSince') await leaveName(replica, resource, to);
  else for (const moved of [resource, ...below]) await carryAlong(replica, moved, to + moved.path.slice(from.length));
  await holdsFile(replica, id);
  if (kind === 'markdown' && !isUnchanged) markUnsent(replica, id);
  return true;
}

/** A folder's inode says little once the folder is gone, since another may have it. Something of its own must have come along. */
function isSameFolder(replica: ReplicaState, from: string, to: string): boolean {
  const own = replica.registry.liveBelow(from).filter(({ local }) => local);
  const cameAlong = ({ path, local }: ResourceRecord): boolean =>
    identityNow(replica, to + path.slice(from.length))?.ino === local!.ino;
  return own.length === 0 || own.some(cameAlong);
}

/** Its old name belongs to another page now, with a saved document and a history that begin there. */
async function leaveName(replica: ReplicaState, { id, kind, path }: ResourceRecord, to: string): Promise<void> {
  const { engine, registry } = replica;
  engine.historyUpdates.add(`the new name of ${path}`, () => engine.checkpoints.renamePage(path, to));
  if (kind === 'markdown') registry.textWaits(id, 'rejoin');
  replica.walkDue = true;
}

/** The engine takes what it keeps under the old path to the new one. */
async function carryAlong(replica: ReplicaState, { id, kind, path }: ResourceRecord, to: string): Promise<void> {
  if (kind === 'folder') return;
  const { engine, registry } = replica;
  const hasDocument = isPagePath(path) && (await engine.hasSavedDocument(path));
  await engine.ingestExternalMove(path, to);
  if (kind === 'markdown' && !hasDocument) registry.textWaits(id, 'rejoin');
}
