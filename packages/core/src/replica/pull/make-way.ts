// Two resources never share a path. What stands where the cloud wants something else gives way.
import { lstat, readdir } from 'node:fs/promises';
import { childPathOf, isUnderFolder, nameAt, parentPathOf } from '@corvelane/protocol';
import type { ResourceKind } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import { truncateBytes } from '@corvelane/protocol/util/names';
import { type Entry, entryOf, type ResourceRecord } from '../registry/resource-record.ts';
import { suggestedName } from '../registry/unsynced.ts';
import type { ReplicaState } from '../state.ts';
import { exists, isAnothers, moveOnDisk } from './disk-moves.ts';

const SHORTENED_BYTES = 200;

/** A name like the given one that nothing in the folder has, neither here nor in the cloud. */
export async function freeNameIn(
  { registry, engine }: ReplicaState,
  folder: ResourceRecord,
  kind: ResourceKind,
  name: string,
  coming: readonly string[] = [],
  at = folder.path,
): Promise<string> {
  const onDisk = (await engine.files.disk.readDir(at)).map(({ path }) => nameAt(path));
  const taken = [...registry.childNames(folder.id), ...onDisk, ...coming];
  const free = suggestedName(kind, name, taken);
  if (free !== null) return free;
  const dot = kind === 'folder' ? -1 : name.lastIndexOf('.');
  const [stem, extension] = dot < 0 ? [name, ''] : [name.slice(0, dot), name.slice(dot)];
  // A number more would have made it too long.
  const shorter = suggestedName(kind, truncateBytes(stem, SHORTENED_BYTES) + extension, taken);
  if (shorter === null) throw new Error(`no free name like ${name}`);
  return shorter;
}

/** A resource that stands there only by a command the cloud has not received, while the cloud gave the path away. */
export async function queuedGivesWay(replica: ReplicaState, incoming: ResourceId, path: string): Promise<void> {
  const { registry } = replica;
  const holder = registry.live(path);
  const folder = registry.live(parentPathOf(path));
  if (!holder || !folder || holder.id === incoming) return;
  if (!registry.isQueued(holder.id, 'restore', 'rename', 'move')) return;
  const name = await freeNameIn(replica, folder, holder.kind, holder.name);
  const beside = childPathOf(folder.path, name);
  await moveOnDisk(replica, holder.path, beside);
  registry.together(() => {
    registry.place({ ...entryOf(holder), parentId: folder.id, name }, beside);
    registry.placeUnder(holder.id, name);
  });
}

/** The entry goes where this device has put it, beside what the cloud has there by now. */
export async function clearOf<Placed extends Entry>(
  replica: ReplicaState,
  entry: Placed,
  path: string,
): Promise<{ entry: Placed; path: string }> {
  const { registry } = replica;
  const holder = registry.live(path);
  const folder = registry.live(parentPathOf(path));
  if (!holder || holder.id === entry.id || !folder) return { entry, path };
  const name = await freeNameIn(replica, folder, entry.kind, entry.name);
  registry.placeUnder(entry.id, name);
  return { entry: { ...entry, name }, path: childPathOf(folder.path, name) };
}

/** What the cloud never heard of yields to what it has there. Bytes stay, and are compared like any that were there. */
export function makeWayFor({ registry }: ReplicaState, entry: Entry, path: string): void {
  const holder = registry.live(path);
  if (!holder || holder.id === entry.id || holder.metadataRevision > 0) return;
  if (holder.kind === 'folder' && entry.kind === 'folder') return registry.yieldFolder(holder.id, entry.id);
  if (holder.kind === 'folder' || entry.kind === 'folder') return;
  registry.together(() => {
    registry.dropCommands(holder.id);
    registry.forget(holder.id);
  });
}

/** A folder comes to lie on another: what both hold under one name is settled one by one. */
export async function makeWayBelow(replica: ReplicaState, from: string, to: string): Promise<void> {
  const { registry } = replica;
  for (const coming of registry.liveBelow(from)) {
    const path = to + coming.path.slice(from.length);
    const holder = registry.live(path);
    if (!holder || isUnderFolder(from, holder.path)) continue;
    makeWayFor(replica, entryOf(coming), path);
    const folder = coming.parentId && registry.resource(coming.parentId);
    if (folder && registry.live(path)?.id === holder.id) await setBeside(replica, holder, folder, parentPathOf(path));
  }
}

/**
 * Frees a path whose holder the cloud knows elsewhere, as when two names were swapped. It waits under a free name: its own
 * entry is still to come, or the next look at the whole workspace brings it home.
 */
export async function park(replica: ReplicaState, entry: Entry, path: string): Promise<void> {
  const { registry, engine } = replica;
  const holder = registry.live(path);
  const folder = registry.live(parentPathOf(path));
  if (!folder || holder?.id === entry.id) return;
  if (holder) return setBeside(replica, holder, folder, folder.path);
  if (entry.kind === 'folder' && (await isLink(engine.files.abs(path)))) return setLinkAside(replica, folder, path);
  if (!(await exists(replica, path))) return;
  const { directory } = await engine.files.disk.stat(path);
  if (directory === (entry.kind === 'folder')) return;
  // No record yet, and no way to be one with what comes.
  const name = await freeNameIn(replica, folder, directory ? 'folder' : entry.kind, nameAt(path));
  await moveOnDisk(replica, path, childPathOf(folder.path, name));
  replica.walkDue = true;
}

const isLink = (file: string): Promise<boolean> =>
  lstat(file).then(
    (found) => found.isSymbolicLink(),
    () => false,
  );

/** Through a link to a folder elsewhere, what others put into the cloud's folder would come to lie there. */
async function setLinkAside(replica: ReplicaState, folder: ResourceRecord, path: string): Promise<void> {
  const { files } = replica.engine;
  const there = await readdir(files.abs(folder.path));
  const name = await freeNameIn(replica, folder, 'folder', nameAt(path), there);
  await files.disk.move(path, childPathOf(folder.path, name));
}

async function setBeside(
  replica: ReplicaState,
  holder: ResourceRecord,
  folder: ResourceRecord,
  at: string,
): Promise<void> {
  const { registry } = replica;
  const name = await freeNameIn(replica, folder, holder.kind, holder.name, [], at);
  const beside = childPathOf(at, name);
  if (!(await isAnothers(replica, holder))) await moveOnDisk(replica, holder.path, beside);
  registry.together(() => {
    registry.place({ ...entryOf(holder), name }, beside);
    const create = registry.queuedFor(holder.id).find(({ command }) => command.kind === 'create');
    if (registry.places(holder.id).length > 0) registry.placeUnder(holder.id, name);
    else if (create?.command.kind === 'create') {
      const { command, seq } = create;
      registry.rewrite(seq, { ...command, request: { ...command.request, name } });
    } else registry.doubt();
  });
}
