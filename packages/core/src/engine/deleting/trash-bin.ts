/*
 * Lists, restores and empties the trash, which joins three sources: single entries kept on this
 * device, folders kept for their hidden content, and what the cloud lists. Listing first settles
 * copies whose file is already back, then hides local copies that the cloud covers. A local
 * restore puts the content at a free path before its copy is dropped, so a failure on the way
 * leaves the entry in place. Emptying purges cloud entries first and then drops the local copies
 * that belonged to them.
 */
import { isCanvasPath, parentPathOf, type Actor, type ResourceId, type TrashEntry } from '@corvelane/protocol';
import { SessionRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import type { CloudTrashListing } from '../../trash/cloud-side.ts';
import { listedHere, listedInCloud, type StoredTrashEntry } from '../../trash/trash.ts';
import { atFreePath } from '../../workspace/free-names.ts';
import { raisePageEvent, treeChanged } from '../announce.ts';
import { indexDocument, indexMeaning } from '../indexing.ts';
import { markOwnWrite } from '../outside/own-changes.ts';
import type { EngineState } from '../state.ts';
import { diskText } from '../writing/disk-text.ts';
import { writeThrough } from '../writing/write-path.ts';
import { deleteGoesToTrash } from './deletes.ts';

/** Cloud failures that only leave the cloud's entries out. */
type Tolerated = (failure: unknown) => boolean;
/**
 * The default tolerates nothing, so every cloud failure reaches the caller.
 */
const none: Tolerated = () => false;

async function cloudTrashListing(engine: EngineState, tolerated = none): Promise<CloudTrashListing | null> {
  const cloud = engine.trash.cloud();
  // Without a cloud, or when the workspace deletes permanently, there is no listing. Callers read
  // null as no entries.
  if (!cloud || !(await deleteGoesToTrash(engine))) return null;
  try {
    return await cloud.list();
  } catch (error) {
    if (tolerated(error)) return null;
    throw error;
  }
}

/** What this device and the cloud keep, newest first. A copy of what the cloud lists is not shown beside it. */
export async function trashList(engine: EngineState, tolerated = none): Promise<TrashEntry[]> {
  await trashSettle(engine);
  const [local, folders, cloud] = await Promise.all([
    engine.trash.list(),
    engine.trash.listFolders(),
    cloudTrashListing(engine, tolerated),
  ]);
  // Holds resource ids, not trash ids. If a cloud entry covers 'r1', the local copy with resource
  // id 'r1' is left out; a local entry without a resource id always stays.
  const covered = new Set([...(cloud?.entries.flatMap((entry) => entry.covers) ?? []), ...(cloud?.pastTerm ?? [])]);
  const here = local.filter(({ resourceId }) => !resourceId || !covered.has(resourceId)).map(listedHere);
  const there = (cloud?.entries ?? []).map(listedInCloud);
  // Equal times compare as 0, and the sort is stable, so ties stay in the order here, folders,
  // there.
  return [...here, ...folders, ...there].toSorted((a, b) =>
    a.deletedAt < b.deletedAt ? 1 : a.deletedAt > b.deletedAt ? -1 : 0,
  );
}

/** Drops copies of what the cloud restored here, once the file holds the same. */
export async function trashSettle(engine: EngineState): Promise<void> {
  for (const { id, originalPath, restoredTo } of await engine.trash.list()) {
    // Skips entries that were not restored by the cloud, and those whose file has not arrived yet.
    if (restoredTo === undefined || !(await engine.files.exists(restoredTo))) continue;
    const [kept, standing] = await Promise.all([engine.trash.readBytes(id), engine.files.readBinary(restoredTo)]);
    // A single differing byte keeps the copy, since it may then be the last one with that content.
    if (!kept || Buffer.compare(kept.bytes, standing) !== 0) continue;
    // Hidden files belong around the old place, so a page restored elsewhere loses its copy
    // without bringing them back.
    if (restoredTo === originalPath) await dropRestored(engine, id, originalPath);
    else await engine.trash.drop(id);
  }
}

/** Drops the copy of what stands at its old place again, and brings back what was hidden in the folders around it. */
export async function dropRestored({ trash, files }: EngineState, id: string, path: string): Promise<void> {
  await trash.drop(id);
  await trash
    .giveBackRemains(path, (folder) => files.abs(folder))
    .catch((error: unknown) => console.error(`what was hidden beside ${path} could not be restored`, error));
}

const isTaken =
  ({ files }: EngineState) =>
  (path: string): Promise<boolean> =>
    files.exists(path);

const notThere = (id: string): Error => new Error(`nothing in the trash with id ${id}`);

/**
 * Folders are looked up before single entries, and an id found in neither throws. The copy is
 * dropped only after the file or page stands again.
 */
export async function trashRestore(engine: EngineState, id: string, actor: Actor): Promise<{ path: string }> {
  const folder = (await engine.trash.listFolders()).find((kept) => kept.id === id);
  if (folder) return restoreFolder(engine, folder);
  const entry = (await engine.trash.list()).find((kept) => kept.id === id);
  if (!entry) throw notThere(id);
  const path = await (entry.kind === 'file' ? restoreFile : restorePage)(engine, entry, actor);
  await dropRestored(engine, id, entry.originalPath);
  return { path };
}

async function restoreFolder(engine: EngineState, { id, originalPath }: TrashEntry): Promise<{ path: string }> {
  // If 'Site' is taken, the folder lands at a free name such as 'Site 2'; the path that is
  // returned is the one it got.
  const path = await atFreePath(originalPath, isTaken(engine), (free) =>
    engine.trash.takeFolder(id, engine.files.abs(free)),
  );
  engine.operations.emit({ kind: 'created', path, folder: true });
  treeChanged(engine, [path]);
  return { path };
}

async function restoreFile(engine: EngineState, entry: StoredTrashEntry, actor: Actor): Promise<string> {
  const { id, originalPath, resourceId } = entry;
  const kept = await engine.trash.fileOf(entry);
  if (!kept) throw notThere(id);
  const path = await atFreePath(originalPath, isTaken(engine), async (free) => {
    // The parent folder may have gone in the same delete, and linking into a missing folder would
    // fail.
    await engine.files.mkdirp(parentPathOf(free));
    await engine.files.linkIn(kept, free);
  });
  // A canvas has text to index, so it is marked as the engine's own write together with that text;
  // any other file is marked by its path alone.
  if (isCanvasPath(path)) takeRestoredCanvas(engine, path);
  else engine.own.files.add(path);
  raisePageEvent(engine, 'page.created', path, actor);
  engine.operations.emit({ kind: 'restored', path, originalPath, ...(resourceId && { resourceId }) });
  treeChanged(engine, [path]);
  return path;
}

/** A restore from the trash writes a canvas past the write path. */
function takeRestoredCanvas(engine: EngineState, path: string): void {
  const text = diskText(engine, path)?.text;
  if (text === undefined) return;
  markOwnWrite(engine, path, text);
  indexDocument(engine, path, text);
  indexMeaning(engine, path, text);
}

async function restorePage(engine: EngineState, entry: StoredTrashEntry, actor: Actor): Promise<string> {
  const { id, originalPath, resourceId } = entry;
  const kept = await engine.trash.read(id);
  if (!kept) throw notThere(id);
  // The write goes through the usual path, with the page's kept encoding and document. `restoring`
  // names the original path even when the page lands beside it.
  return atFreePath(originalPath, isTaken(engine), async (free) => {
    await writeThrough(engine, free, kept.text, actor, {
      checkpoint: 'immediate',
      create: true,
      restoring: originalPath,
      restoringId: resourceId,
      keepsName: true,
      encoding: kept.encoding,
      document: kept.document ?? undefined,
    });
  });
}

/** Has the cloud bring something back, which the next sync lays out here. A folder that it went with has to come first. */
export async function trashRestoreFromCloud(
  engine: EngineState,
  id: ResourceId,
): Promise<{ restored: true } | { folderFirst: string }> {
  const cloud = engine.trash.cloud();
  if (!cloud) throw new SessionRefused();
  const { entries } = await cloud.list();
  const folder = entries.find((entry) => entry.id === id)?.insideFolder;
  // Nothing has been restored at this point; the caller is told which folder has to be brought
  // back first.
  if (folder) return { folderFirst: folder };
  await cloud.restore(id);
  return { restored: true };
}

export async function trashEmpty(
  engine: EngineState,
  ids: readonly string[],
  tolerated = none,
): Promise<{ removed: number }> {
  // Both listings are taken before anything is removed, because the loops below match cloud
  // entries to local copies by them.
  const [local, listing] = await Promise.all([engine.trash.list(), cloudTrashListing(engine, tolerated)]);
  const cloud = engine.trash.cloud();
  const dropped = new Set<string>();
  let removed = 0;
  for (const { id, covers } of listing?.entries ?? []) {
    if (!cloud || !ids.includes(id)) continue;
    try {
      await cloud.purge(id);
    } catch (error) {
      // The entry is passed over: it is not counted, and its local copies are not dropped on its
      // account.
      if (tolerated(error)) continue;
      throw error;
    }
    // Counts the cloud entry, not its copies: one entry that covers two local copies adds 1 here
    // and two ids to `dropped`.
    removed += 1;
    for (const entry of local) {
      if (entry.resourceId && covers.includes(entry.resourceId)) dropped.add(entry.id);
    }
  }
  for (const id of dropped) await engine.trash.drop(id);
  for (const { id } of local) {
    // A copy that went with its cloud entry is neither dropped nor counted a second time.
    if (!ids.includes(id) || dropped.has(id)) continue;
    await engine.trash.drop(id);
    dropped.add(id);
    removed += 1;
  }
  for (const { id } of await engine.trash.listFolders()) {
    if (!ids.includes(id)) continue;
    await engine.trash.dropFolder(id);
    removed += 1;
  }
  // Hidden remains are kept by path, so this comes last, when it is known which local entries have
  // gone.
  await engine.trash.dropRemains(local.filter(({ id }) => dropped.has(id)).map(({ originalPath }) => originalPath));
  return { removed };
}
