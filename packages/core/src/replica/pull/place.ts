// Lays the cloud's tree out in the folder, one entry after another.
import { isRootPath, parentPathOf, toDiskPath, toPublicPath } from '@corvelane/protocol';
import type { ManifestEntry } from '@corvelane/protocol/model/cloud/cloud-feed';
import { resourceNameProblem } from '@corvelane/protocol/model/cloud/cloud-resources';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import { fetchCanvas } from '../canvases/canvases.ts';
import { type Entry, entryOf, type ResourceRecord } from '../registry/resource-record.ts';
import { hasText, keptOut, note, type ReplicaState } from '../state.ts';
import { takeDelete } from './cloud-deletes.ts';
import {
  bringBackFolder,
  createFolder,
  dropEmptied,
  exists,
  isAnothers,
  moveOnDisk,
  settleNotMoved,
} from './disk-moves.ts';
import { releaseName } from './gave-way.ts';
import { clearOf, makeWayBelow, makeWayFor, park, queuedGivesWay } from './make-way.ts';

/** What one answer of the cloud brings. */
export interface Laying {
  /** The whole workspace, which tells where everything stands; otherwise single changes. */
  isWhole: boolean;
  /** Pages whose text is to be looked at when all entries are in place. */
  readonly texts: Set<ResourceId>;
  readonly files: Set<ResourceId>;
}
export const newLaying = (isWhole: boolean): Laying => ({ isWhole, texts: new Set(), files: new Set() });

/** The local path of an entry; null outside the folder, or when its parent is not here. */
export function pathFor({ registry, engine }: ReplicaState, { parentId, name }: Entry): string | null {
  const { layout } = engine.files;
  const parent = parentId === null ? null : registry.resource(parentId);
  if (parentId !== null && !parent) return null;
  const folder = parent ? toDiskPath(parent.path, layout) : '';
  return toPublicPath(folder ? `${folder}/${name}` : name, layout) ?? null;
}

export async function place(
  replica: ReplicaState,
  entry: ManifestEntry,
  laying: Laying,
  isRestored = false,
): Promise<void> {
  const { registry } = replica;
  // Other people choose these names, and a path is made of them.
  if (resourceNameProblem(entry.kind, entry.name) !== null) return note(replica, 'refused', entry.name, 'invalid_name');
  const before = registry.resource(entry.id);
  const live = before?.deletedAt === null ? before : null;
  if (await staysInTrash(replica, entry, before, laying.isWhole || isRestored)) return;
  if (live && entry.contentEpoch > live.contentEpoch) beginAnew(replica, live, entry.contentEpoch);

  const queued = live && registry.queuedPlace(entry.id);
  // What was renamed or moved here keeps its place until the cloud has heard of it.
  const asked = { ...entry, ...queued };
  const wanted = pathFor(replica, asked);
  if (before && wanted !== null && keptOut(replica, before.path) && !keptOut(replica, wanted)) registry.doubt();
  if (live && !isRootPath(live.path) && !keptOut(replica, live.path) && (wanted === null || keptOut(replica, wanted))) {
    // It went where this device does not look.
    await takeDelete(replica, live.id);
    return registry.remove(live.id);
  }
  if (keptOut(replica, wanted ?? before?.path ?? '')) return;
  if (live && live.metadataRevision >= entry.metadataRevision && !isElsewhere(live, entry, wanted, queued, laying)) {
    return fill(replica, live, entry, laying);
  }
  if (wanted === null) {
    // What lies in a folder that is not here, for whatever reason, need not be told of one by one.
    const isBelowMissing = entry.parentId !== null && !registry.resource(entry.parentId);
    return isBelowMissing ? undefined : note(replica, 'refused', entry.name, 'outside_workspace');
  }
  await layDown(replica, asked, wanted, live, queued !== null, laying);
}

/** Usually an older revision is the echo of this device's own command. */
function isElsewhere(
  live: ResourceRecord,
  entry: ManifestEntry,
  wanted: string | null,
  queued: object | null,
  { isWhole }: Laying,
): boolean {
  return !queued && live.path !== wanted && (isWhole || live.metadataRevision === entry.metadataRevision);
}

/** What was deleted here, or lies in a folder that was, is not laid out; only its record follows the cloud. */
async function staysInTrash(
  replica: ReplicaState,
  entry: ManifestEntry,
  before: ResourceRecord | null,
  isCurrent: boolean,
): Promise<boolean> {
  const { registry } = replica;
  const parent = entry.parentId && registry.resource(entry.parentId);
  const path = pathFor(replica, entry);
  if (before && before.deletedAt !== null) {
    const isOurs = registry.isQueued(entry.id, 'delete');
    if (isOurs || (!isCurrent && before.metadataRevision >= entry.metadataRevision)) {
      const isNewer = entry.metadataRevision > before.metadataRevision;
      if (isNewer && path !== null) registry.placeTrashed(entry, path, before.deletedAt);
      return true;
    }
  }
  if (!parent || parent.deletedAt === null || path === null) return false;
  const isLive = before?.deletedAt === null;
  if (isLive && registry.isQueued(entry.id, 'move')) return false;
  if (isLive) {
    await takeDelete(replica, entry.id);
    registry.dropCommands(entry.id);
    replica.walkDue = true;
  }
  registry.placeTrashed(entry, path, parent.deletedAt);
  return true;
}

async function layDown(
  replica: ReplicaState,
  asked: ManifestEntry,
  wanted: string,
  live: ResourceRecord | null,
  isQueued: boolean,
  laying: Laying,
): Promise<void> {
  const { registry } = replica;
  const gave = registry.gaveWayOf(asked.id);
  if (gave) await releaseName(replica, gave, wanted);
  await queuedGivesWay(replica, asked.id, wanted);
  makeWayFor(replica, asked, wanted);
  const { entry, path } = isQueued ? await clearOf(replica, asked, wanted) : { entry: asked, path: wanted };
  await park(replica, entry, path);
  await bringBackFolder(replica, parentPathOf(path));

  const clashes = !live && hasText(entry) && !registry.live(path) && (await exists(replica, path));
  // Read again: it may have been in the folder that just gave way.
  const before = live && registry.resource(live.id);
  const old = before && before.path !== path ? before.path : null;
  const moves = old !== null && !(await isAnothers(replica, before!));
  if (old !== null && !moves) replica.walkDue = true;
  if (!live && entry.kind === 'folder') await createFolder(replica, path);
  if (moves && entry.kind === 'folder') await makeWayBelow(replica, old, path);
  if (moves) await moveOnDisk(replica, old, path);
  registry.together(() => {
    registry.place(entry, path);
    if (clashes) registry.textWaits(entry.id, 'clash');
  });
  if (moves) {
    await settleNotMoved(replica, old, path);
    if (entry.kind === 'folder') await dropEmptied(replica, old);
  }
  if (old !== null) note(replica, 'downloaded', path, 'moved');
  await fill(replica, registry.resource(entry.id)!, entry, laying);
}

/** Sees to what an entry does not bring itself: a page's text, a canvas's scene, a file's bytes. */
async function fill(replica: ReplicaState, resource: ResourceRecord, entry: ManifestEntry, laying: Laying) {
  const { registry } = replica;
  const { id, kind, path, local } = resource;
  if (entry.head) registry.recordHead(id, entry.head);
  if (kind === 'file' && entry.head) laying.files.add(id);
  if (kind === 'markdown' && (laying.isWhole || !(await exists(replica, path)))) laying.texts.add(id);
  if (kind !== 'canvas' || resource.textWaiting !== null) return;
  if (await exists(replica, path)) {
    // A look at the whole workspace does not tell which canvases have changed.
    if (laying.isWhole) registry.textWaits(id, 'fetch');
  } else if (local) replica.noticeLater(path);
  else await fetchCanvas(replica, id);
}

/** The content started over in the cloud: it and this device's have nothing in common any more. */
export function beginAnew(
  { registry }: ReplicaState,
  resource: ResourceRecord,
  contentEpoch: ResourceRecord['contentEpoch'],
): void {
  registry.together(() => {
    registry.place({ ...entryOf(resource), contentEpoch }, resource.path);
    if (resource.local && hasText(resource)) {
      registry.textWaits(resource.id, resource.kind === 'canvas' ? 'clash' : 'rejoin');
    }
  });
}

/** The cloud restored something. */
export async function takeRestore(replica: ReplicaState, entry: ManifestEntry, laying: Laying): Promise<void> {
  const { registry, engine } = replica;
  const path = pathFor(replica, entry);
  // First: the copy in the trash is dropped once the restored content is here, even if this round ends early.
  if (path !== null) await engine.trash.markRestored(entry.id, path);
  await place(replica, entry, laying, true);
  const restored = registry.resource(entry.id);
  if (restored?.kind === 'folder' && restored.deletedAt === null) await createFolder(replica, restored.path);
}
