// What happened in the folder while nobody watched: while the application was closed, the machine slept, or a notice got
// lost.
import { isRootPath, schemeOf } from '@corvelane/protocol';
import { turns } from '@corvelane/storage';
import { identityNow, noteHeld } from '../held-files.ts';
import { kindOf } from '../names.ts';
import { bringBackFolder, exists } from '../pull/disk-moves.ts';
import { recordCreated, recordDeleted } from '../push/recording.ts';
import type { ResourceRecord } from '../registry/resource-record.ts';
import { applying, hasText, keptOut, note, type ReplicaState } from '../state.ts';
import { owes } from '../transfers.ts';
import { isEdited, takeEdit } from './edited-files.ts';
import { followHere, noticeAll } from './following.ts';
import { contentRoot, wasEmptied } from './lost-folder.ts';
import { standsAt, takeRename } from './outside-renames.ts';
import { looksAt, walkFolder } from './walks.ts';

/** Finds what was edited or removed without a notice. Every round looks at every file. */
export async function noticeEditedFiles(replica: ReplicaState): Promise<void> {
  const { registry, noticed } = replica;
  const missing: string[] = [];
  const othersWait = turns();
  for (const file of registry.heldFiles()) {
    const { id, path, local, textWaiting } = file;
    if (noticed.has(path) || keptOut(replica, path)) continue;
    const edited = isEdited(replica, file);
    if (edited === null && local && !isRootPath(path)) missing.push(path);
    const resource = edited && textWaiting === null ? registry.resource(id) : null;
    if (resource?.deletedAt === null) takeEdit(replica, resource);
    const turn = othersWait();
    if (turn) await turn;
  }
  if (missing.length > 0) await noticeAll(replica, missing);
}

/** Walks the folder for what the cloud does not know yet. */
export async function adoptUnregistered(replica: ReplicaState): Promise<void> {
  const { registry, engine } = replica;
  const { disk } = engine.files;
  const looks = looksAt(replica);
  const known = registry.livePaths();
  const othersWait = turns();
  for (const { path } of registry.unsynced()) if (!identityNow(replica, path)) registry.clearUnsynced(path);
  for (const scheme of disk.ownSchemes) {
    const entries = await disk.walk(scheme);
    // It may be the place of a disk that is not mounted yet. To look again costs nothing.
    if (entries.length === 0 && scheme === contentRoot(replica)) replica.walkDue = true;
    for (const { path, kind } of entries) {
      const isFolder = kind === 'directory';
      if (known.get(path) === isFolder || keptOut(replica, path)) continue;
      if (!registry.live(path)) await followHere(replica, path, looks);
      recordCreated(replica, path, isFolder ? 'folder' : kindOf(path), looks.names);
      const turn = othersWait();
      if (!turn) continue;
      // Thousands of files take a while, and the person sees how many were found.
      replica.waiting.emit();
      await turn;
    }
  }
}

/**
 * Compares all that is held with the folder, once after the start, when it is known what the cloud changed: what is
 * missing was deleted here, unless the cloud changed it since.
 */
export async function compareWithFolder(replica: ReplicaState): Promise<void> {
  const { registry, engine } = replica;
  await noteHeld(replica);
  await markCollisions(replica);
  const gone = await missingFiles(replica);
  if (gone.length === 0) return;

  const emptied = new Set(engine.files.disk.ownSchemes.filter((root) => wasEmptied(replica, root)));
  const walk = await walkFolder(replica, (path) => !registry.live(path) && !keptOut(replica, path));
  const returning = new Set<ResourceRecord>();
  const removed = new Set<ResourceRecord>();
  for (const { id } of gone) {
    const resource = registry.resource(id);
    if (!resource?.local || resource.deletedAt !== null) continue;
    const there = await standsAt(replica, resource.path);
    if (there && (there.ino === resource.local.ino || !replica.absentAtStart.has(id))) continue;
    if (await takeRename(replica, resource, walk.get(resource.local.ino), there ? 'madeSince' : 'gone')) continue;
    // Another file was put in its place.
    if (there) takeEdit(replica, resource);
    else if (isInCloud(resource) && (emptied.has(schemeOf(resource.path)) || isChangedInCloud(replica, resource))) {
      returning.add(resource);
    } else removed.add(resource);
  }
  const removedIds = new Set(Array.from(removed, ({ id }) => id));
  for (const resource of removed) {
    const isNeeded =
      resource.kind === 'folder' && registry.liveBelow(resource.path).some(({ id }) => !removedIds.has(id));
    if (isNeeded) returning.add(resource);
    else await removedWhileClosed(replica, resource);
  }
  for (const resource of Array.from(returning).toSorted((a, b) => (a.path < b.path ? -1 : 1))) {
    await owedAgain(replica, resource);
  }
}

/** The cloud names something that the folder already had. The two have nothing to do with each other so far. */
async function markCollisions(replica: ReplicaState): Promise<void> {
  const { registry, engine } = replica;
  for (const resource of registry.unheld()) {
    const { id, path, textWaiting } = resource;
    if (!hasText(resource) || textWaiting === 'clash' || engine.pages.at.has(path) || keptOut(replica, path)) continue;
    if (await exists(replica, path)) registry.textWaits(id, 'clash');
  }
}

async function missingFiles(replica: ReplicaState): Promise<{ id: ResourceRecord['id'] }[]> {
  const { registry, engine, absentAtStart } = replica;
  return registry.heldFiles().filter(({ id, path, local }) => {
    if (!local || isRootPath(path) || keptOut(replica, path) || engine.goingWithFolder(path)) return false;
    return absentAtStart.has(id) || !identityNow(replica, path);
  });
}

/** Something that others may have, and could lose. */
const isInCloud = ({ kind, metadataRevision, head }: ResourceRecord): boolean =>
  metadataRevision > 0 && (kind !== 'file' || head !== null);

/** A look at the whole workspace does not tell what changed, so that everything may have. */
const isChangedInCloud = (
  { pulledWhole, touched }: ReplicaState,
  { id, kind, textWaiting, wanted, head, fileVersion }: ResourceRecord,
): boolean =>
  pulledWhole ||
  touched.has(id) ||
  textWaiting === 'fetch' ||
  textWaiting === 'clash' ||
  wanted !== null ||
  (kind === 'file' && (head?.version ?? null) !== fileVersion);

async function removedWhileClosed(replica: ReplicaState, { id, kind, path }: ResourceRecord): Promise<void> {
  if (kind !== 'folder') await applying(replica, () => replica.engine.ingestExternalDelete(path));
  if (replica.registry.live(path)?.id === id) recordDeleted(replica, path);
}

async function owedAgain(replica: ReplicaState, resource: ResourceRecord): Promise<void> {
  const { registry } = replica;
  const { id, kind, path } = resource;
  if (kind === 'folder') {
    await bringBackFolder(replica, path);
    note(replica, 'downloaded', path);
  } else {
    registry.together(() => {
      registry.dropLocalOf([id]);
      owes(replica, resource);
    });
  }
}
