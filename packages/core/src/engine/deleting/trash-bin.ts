import {
  isCanvasPath,
  isMachineryPath,
  isPagePath,
  parentPathOf,
  RpcError,
  FILE_NOT_FOUND,
  type Actor,
  type ResourceId,
  type TrashEntry,
  type UnreadPage,
} from '@corvelane/protocol';
import { SessionRefused } from '@corvelane/protocol/model/cloud/cloud-requests';
import { NameTaken } from '@corvelane/storage';
import type { CloudTrashListing } from '../../trash/cloud-side.ts';
import { freePath } from '../../trash/free-path.ts';
import { listedHere, listedInCloud, type StoredTrashEntry } from '../../trash/trash.ts';
import { raisePageEvent, treeChanged } from '../announce.ts';
import { takeRestoredCanvas } from '../outside/outside-changes.ts';
import type { EngineState } from '../state.ts';
import { currentText, diskText } from '../writing/disk-text.ts';
import { writeThrough } from '../writing/write-path.ts';
import { deleteGoesToTrash } from './deletes.ts';

/** Cloud failures that only leave the cloud's entries out. */
type Tolerated = (failure: unknown) => boolean;
const none: Tolerated = () => false;

async function cloudTrashListing(engine: EngineState, tolerated = none): Promise<CloudTrashListing | null> {
  const cloud = engine.trash.cloud();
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
  const [local, cloud] = await Promise.all([engine.trash.list(), cloudTrashListing(engine, tolerated)]);
  const covered = new Set([...(cloud?.entries.flatMap((entry) => entry.covers) ?? []), ...(cloud?.pastTerm ?? [])]);
  const here = local.filter(({ resourceId }) => !resourceId || !covered.has(resourceId)).map(listedHere);
  const there = (cloud?.entries ?? []).map(listedInCloud);
  return [...here, ...there].toSorted((a, b) => (a.deletedAt < b.deletedAt ? 1 : a.deletedAt > b.deletedAt ? -1 : 0));
}

/** Drops copies of what the cloud restored here, once the file holds the same. */
export async function trashSettle(engine: EngineState): Promise<void> {
  for (const { id, restoredTo } of await engine.trash.list()) {
    if (restoredTo === undefined || !(await engine.files.exists(restoredTo))) continue;
    const [kept, standing] = await Promise.all([engine.trash.readBytes(id), engine.files.readBinary(restoredTo)]);
    if (kept && Buffer.compare(kept.bytes, standing) === 0) await engine.trash.drop(id);
  }
}

const notThere = (id: string): Error => new Error(`nothing in the trash with id ${id}`);

export async function trashRestore(engine: EngineState, id: string, actor: Actor): Promise<{ path: string }> {
  const entry = (await engine.trash.list()).find((kept) => kept.id === id);
  if (!entry) throw notThere(id);
  const path = await (entry.kind === 'file' ? restoreFile : restorePage)(engine, entry, actor);
  await engine.trash.drop(id);
  await engine.trash
    .giveBackRemains(entry.originalPath, (folder) => engine.files.abs(folder))
    .catch((error: unknown) => console.error(`what was hidden beside ${path} could not be restored`, error));
  return { path };
}

async function restoreFile(engine: EngineState, entry: StoredTrashEntry, actor: Actor): Promise<string> {
  const { id, originalPath, resourceId } = entry;
  const kept = await engine.trash.fileOf(entry);
  if (!kept) throw notThere(id);
  const path = await atFreePath(engine, originalPath, async (free) => {
    await engine.files.mkdirp(parentPathOf(free));
    await engine.files.linkIn(kept, free);
  });
  if (isCanvasPath(path)) takeRestoredCanvas(engine, path);
  else engine.own.files.add(path);
  raisePageEvent(engine, 'page.created', path, actor);
  engine.operations.emit({ kind: 'restored', path, originalPath, ...(resourceId && { resourceId }) });
  treeChanged(engine, [path]);
  return path;
}

async function restorePage(engine: EngineState, entry: StoredTrashEntry, actor: Actor): Promise<string> {
  const { id, originalPath, resourceId } = entry;
  const kept = await engine.trash.read(id);
  if (!kept) throw notThere(id);
  return atFreePath(engine, originalPath, async (free) => {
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

/** Writes at the path, or beside it under the next free name; never over what somebody put there meanwhile. */
async function atFreePath(
  engine: EngineState,
  wanted: string,
  write: (free: string) => Promise<void>,
): Promise<string> {
  for (;;) {
    const free = await freePath(wanted, (path) => engine.files.exists(path));
    try {
      await write(free);
      return free;
    } catch (error) {
      if (!(error instanceof NameTaken)) throw error;
    }
  }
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
  if (folder) return { folderFirst: folder };
  await cloud.restore(id);
  return { restored: true };
}

export async function trashEmpty(
  engine: EngineState,
  ids: readonly string[],
  tolerated = none,
): Promise<{ removed: number }> {
  const [local, listing] = await Promise.all([engine.trash.list(), cloudTrashListing(engine, tolerated)]);
  const cloud = engine.trash.cloud();
  const dropped = new Set<string>();
  let removed = 0;
  for (const { id, covers } of listing?.entries ?? []) {
    if (!cloud || !ids.includes(id)) continue;
    try {
      await cloud.purge(id);
    } catch (error) {
      if (tolerated(error)) continue;
      throw error;
    }
    removed += 1;
    for (const entry of local) {
      if (entry.resourceId && covers.includes(entry.resourceId)) dropped.add(entry.id);
    }
  }
  for (const id of dropped) await engine.trash.drop(id);
  for (const { id } of local) {
    if (!ids.includes(id) || dropped.has(id)) continue;
    await engine.trash.drop(id);
    dropped.add(id);
    removed += 1;
  }
  await engine.trash.dropRemains(local.filter(({ id }) => dropped.has(id)).map(({ originalPath }) => originalPath));
  return { removed };
}

/** Notes that the person opened a page; answers the agent's change that they had not seen. */
export async function markOpened(engine: EngineState, path: string): Promise<UnreadPage | null> {
  if (isMachineryPath(path)) return null;
  const [cleared = null] = unread(engine, path);
  const now = new Date().toISOString();
  // Another device's clock may run ahead, and the mark has to cover its write.
  engine.opened.mark(path, cleared && Date.parse(cleared.at) > Date.parse(now) ? cleared.at : now);
  return cleared;
}

/** Takes another device's marks, each where it is the later one. */
export async function adoptOpened(engine: EngineState, marks: Readonly<Record<string, string>>): Promise<boolean> {
  const here = engine.opened.all();
  const later = Object.entries(marks).filter(([path, at]) => {
    const mark = here[path];
    return mark === undefined || Date.parse(mark) < Date.parse(at);
  });
  if (later.length) engine.opened.markAll(Object.fromEntries(later));
  return later.length > 0;
}

interface AgentWritten extends UnreadPage {
  openedAt: string | undefined;
}

/** Derived at every ask, so that it never goes stale behind the change that settled it. */
function agentWritten(engine: EngineState, path?: string): AgentWritten[] {
  const opened = engine.opened.all();
  return engine.checkpoints
    .agentWrites(path)
    .filter(
      ({ pagePath }) =>
        isPagePath(pagePath) && !isMachineryPath(pagePath) && engine.index.knownMtime(pagePath) !== null,
    )
    .map(({ pagePath, actor, endedAt }) => ({
      path: pagePath,
      by: actor,
      at: endedAt,
      openedAt: opened[pagePath],
    }));
}

const isRead = ({ openedAt, at }: AgentWritten): boolean =>
  openedAt !== undefined && Date.parse(openedAt) >= Date.parse(at);

export const unread = (engine: EngineState, path?: string): UnreadPage[] =>
  agentWritten(engine, path)
    .filter((written) => !isRead(written))
    .map(({ path: page, by, at }) => ({ path: page, by, at }));

export const readPages = (engine: EngineState): { path: string; at: string }[] =>
  agentWritten(engine)
    .filter(isRead)
    .map(({ path, at }) => ({ path, at }));

export async function pageDuplicate(engine: EngineState, path: string, actor: Actor): Promise<{ path: string }> {
  const text = await currentText(engine, path);
  if (!text && !(await engine.files.exists(path))) {
    throw new RpcError(`page not found: ${path}`, FILE_NOT_FOUND, { path });
  }
  const encoding = diskText(engine, path)?.encoding;
  const copy = await atFreePath(engine, path, async (free) => {
    await writeThrough(engine, free, text, actor, { checkpoint: 'immediate', create: true, keepsName: true, encoding });
  });
  return { path: copy };
}
