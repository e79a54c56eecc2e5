// Follows what other programs do in the folder: a rename stays a rename, and a file written over another is an edit.
import { readdirSync } from 'node:fs';
import { ancestorFolders, isRootPath, nameAt, parentPathOf, schemeOf } from '@corvelane/protocol';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import { assertFolder } from '../../engine/folder-there.ts';
import { identityNow, isFolderNow } from '../held-files.ts';
import { kindOf } from '../names.ts';
import { recordCreated, recordDeleted, sharesAName } from '../push/recording.ts';
import type { ResourceRecord } from '../registry/resource-record.ts';
import { hasText, keptOut, neverHeld, type ReplicaState, serially, unsettled } from '../state.ts';
import { takeEdit } from './edited-files.ts';
import { countsAsDeleted, isEmpty } from './lost-folder.ts';
import { followRename, leftClashing, standsAt } from './outside-renames.ts';
import { type Looks, looksAt, tellsApart, type Walk, walkFolder } from './walks.ts';

/** Finds, in one go, the held files that are not where they were. */
export function findAbsent(replica: ReplicaState): void {
  const { registry, absentAtStart } = replica;
  const held = registry.heldFiles().filter(({ path, local }) => local && !isRootPath(path));
  const owners = new Map(held.map(({ id, local }) => [local!.ino, id]));
  const isListed = listings(replica);
  for (const { id, path } of held) {
    const there = isListed(path) ? identityNow(replica, path) : null;
    const owner = there && tellsApart(there) ? owners.get(there.ino) : id;
    if (!there || (owner !== undefined && owner !== id)) absentAtStart.add(id);
  }
}

/** Whether a name stands in its folder just as it is spelled. Each folder is read once. */
function listings({ engine }: ReplicaState): (path: string) => boolean {
  const names = new Map<string, ReadonlySet<string>>();
  const read = (folder: string): ReadonlySet<string> => {
    try {
      return new Set(readdirSync(engine.files.abs(folder)).map((name) => name.normalize()));
    } catch {
      return new Set();
    }
  };
  return (path) => {
    const folder = parentPathOf(path);
    const listed = names.get(folder) ?? read(folder);
    names.set(folder, listed);
    return listed.has(nameAt(path).normalize());
  };
}

/** Records the renames among them, before anything that the application does from now on. */
export async function followFromStart(replica: ReplicaState): Promise<void> {
  // As the folder is at this moment: a page that an open tab writes soon is a new one.
  const walk = walkFolder(replica);
  walk.catch(() => undefined);
  await serially(replica, () => replica.engine.whileNothingMoves(async () => followRenames(replica, await walk)));
}

/** The same once more, in a round. */
export async function follow(replica: ReplicaState): Promise<void> {
  await replica.engine.whileNothingMoves(async () => followRenames(replica, await walkFolder(replica)));
}

async function followRenames(replica: ReplicaState, walk: Walk): Promise<void> {
  const { registry, absentAtStart } = replica;
  let left = registry
    .heldFiles()
    .map(({ id }) => id)
    .filter((id) => absentAtStart.has(id));
  // Whose new name belongs to another that has moved on itself waits for it; two that swapped names wait for each other.
  for (let before = -1; left.length > 0 && left.length !== before;) {
    before = left.length;
    const waiting: ResourceId[] = [];
    for (const id of left) if (!(await followRename(replica, id, walk, false))) waiting.push(id);
    left = waiting;
  }
  for (const id of left) await followRename(replica, id, walk, true);
  for (const id of Array.from(absentAtStart)) {
    const resource = registry.resource(id);
    const isGone = !resource?.local || resource.deletedAt !== null;
    if (isGone || (await standsAt(replica, resource.path))?.ino === resource.local?.ino) absentAtStart.delete(id);
  }
}

/** Looks at what stands at these paths, under the replica's lock. What is named meanwhile is looked at together. */
export async function noticeFiles(replica: ReplicaState, paths: readonly string[]): Promise<void> {
  const { noticed, waiting } = replica;
  for (const path of paths) noticed.add(path);
  await serially(replica, async () => {
    const due = Array.from(noticed);
    noticed.clear();
    if (due.length === 0) return;
    await noticeAll(replica, due);
    waiting.emit();
  });
}

/** From inside a round. */
export async function noticeAll(replica: ReplicaState, paths: readonly string[]): Promise<void> {
  const looks = looksAt(replica);
  await replica.engine.whileNothingMoves(async () => {
    for (const path of paths) await notice(replica, path, looks);
  });
}

async function notice(replica: ReplicaState, path: string, looks: Looks): Promise<void> {
  const { registry, absentAtStart } = replica;
  if (isRootPath(path) || !registry.binding() || keptOut(replica, path)) return;
  const isThere = (await standsAt(replica, path)) !== null;
  const resource = registry.live(path);
  if (resource && absentAtStart.has(resource.id)) return;
  if (!isThere) {
    if (resource) await noticeGone(replica, resource, looks);
    else if (countsAsDeleted(replica, path)) registry.clearUnsynced(path);
    return;
  }
  const isFolder = isFolderNow(replica, path);
  // What came and went below it while it had another name was not told of.
  if (isFolder) replica.walkDue = true;
  if (resource && (isFolder === (resource.kind === 'folder') || !resource.local)) {
    return noticeWritten(replica, resource, looks);
  }
  const hasLooked = !resource && (await followArrived(replica, path, looks));
  if (hasLooked && (registry.live(path) || !(await standsAt(replica, path)))) return;
  recordCreated(replica, path, isFolder ? 'folder' : kindOf(path), looks.names);
}

async function noticeGone(replica: ReplicaState, resource: ResourceRecord, looks: Looks): Promise<void> {
  const { registry, engine } = replica;
  const { id, path, local, metadataRevision } = resource;
  if (engine.goingWithFolder(path) || (!local && metadataRevision > 0)) return;
  if (!countsAsDeleted(replica, path)) {
    replica.walkDue = true;
    // Whoever waits for this hears that the folder is lost.
    return assertFolder(engine);
  }
  // The last thing of all may come back with its disk, which makes no noise.
  if (isEmpty(replica, schemeOf(path))) replica.walkDue = true;
  await followGone(replica, path, looks);
  if (registry.live(path)?.id !== id || (await standsAt(replica, path))) return;
  // One delete of a folder stands for all that was in it.
  for (const folder of ancestorFolders(path)) {
    if (!registry.live(folder)?.local || engine.goingWithFolder(folder) || (await standsAt(replica, folder))) continue;
    return recordDeleted(replica, folder);
  }
  recordDeleted(replica, path);
}

async function noticeWritten(replica: ReplicaState, resource: ResourceRecord, looks: Looks): Promise<void> {
  const { registry } = replica;
  const { id, path } = resource;
  if (hasText(resource) && neverHeld(resource)) {
    if (!unsettled(resource)) sharesAName(replica, resource);
  } else if (await keepsItsPath(replica, resource, looks)) {
    takeEdit(replica, registry.resource(id)!);
  } else if (!registry.live(path)) replica.noticeLater(path);
}

/** Another file may stand at the path: that of another resource, or one that was written over the resource's own. */
async function keepsItsPath(replica: ReplicaState, resource: ResourceRecord, looks: Looks): Promise<boolean> {
  const { registry } = replica;
  const { id, path, local } = resource;
  const there = identityNow(replica, path);
  if (!local || !there || there.ino === local.ino) return true;
  const owner = tellsApart(there) ? registry.heldAs(there.ino) : null;
  const walk = await looks.now();
  const own = walk.get(local.ino);
  if (owner && owner.id !== id) await followRename(replica, owner.id, walk, true);
  else if (own && own.path !== path) await followRename(replica, id, walk, true);
  return registry.live(path)?.id === id;
}

/** The old end of a rename. A folder above that is gone took everything along. */
async function followGone(replica: ReplicaState, path: string, looks: Looks): Promise<void> {
  const { registry } = replica;
  for (const gone of [...ancestorFolders(path), path]) {
    const resource = registry.live(gone);
    if (!resource?.local || (await standsAt(replica, gone))) continue;
    let walk = await looks.now();
    const found = walk.get(resource.local.ino);
    if (found && !identityNow(replica, found.path)) walk = await looks.again();
    await followRename(replica, resource.id, walk, true);
  }
}

/** The new end of a rename. Answers whether there was one to look at. */
async function followArrived(replica: ReplicaState, path: string, looks: Looks): Promise<boolean> {
  let hasLooked = false;
  for (const arrived of [...ancestorFolders(path), path]) {
    if (!replica.registry.live(arrived)) hasLooked = (await followHere(replica, arrived, looks)) || hasLooked;
  }
  return hasLooked;
}

/** Whoever left their path for this one is followed here. */
export async function followHere(replica: ReplicaState, path: string, looks: Looks): Promise<boolean> {
  const { registry } = replica;
  const identity = identityNow(replica, path);
  const owner = identity && tellsApart(identity) ? registry.heldAs(identity.ino) : null;
  // A file may have two names.
  if (!owner || owner.path === path || identityNow(replica, owner.path)?.ino === identity!.ino) return false;
  const here = new Map([[identity!.ino, { path, identity: identity!, isFolder: isFolderNow(replica, path) }]]);
  const clashing = await leftClashing(replica, owner, path);
  await followRename(replica, owner.id, clashing.length > 0 ? await looks.now() : here, true);
  if (!registry.live(owner.path) && identityNow(replica, owner.path)) replica.noticeLater(owner.path);
  return true;
}
