// How changes of the cloud's tree reach the folder. All of it runs inside a round.
import { readdir, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { childPathOf, CLOUD_ACTOR, isPagePath, isRootPath, nameAt, parentPathOf } from '@corvelane/protocol';
import { assertFolder } from '../../engine/folder-there.ts';
import { holdsFile, isSame } from '../held-files.ts';
import type { ResourceRecord } from '../registry/resource-record.ts';
import { applying, hasText, neverHeld, type ReplicaState } from '../state.ts';

/** Whether anything stands at a path. While the folder itself is away, that cannot be told. */
export async function exists({ engine }: ReplicaState, path: string): Promise<boolean> {
  const isThere = await engine.files.disk.exists(path);
  if (!isThere) assertFolder(engine);
  return isThere;
}

const isFolder = async ({ engine }: ReplicaState, path: string): Promise<boolean> =>
  (await engine.files.disk.stat(path).catch(() => null))?.directory === true;

/** What stands at the resource's path is something else: its own file is still to come, or was missing at the start. */
export async function isAnothers(replica: ReplicaState, resource: ResourceRecord): Promise<boolean> {
  const isAway = neverHeld(resource) || replica.absentAtStart.has(resource.id);
  return isAway && exists(replica, resource.path);
}

/** Moves what stands at a path, unless an earlier change carried it along. A folder joins one that is there already. */
export async function moveOnDisk(replica: ReplicaState, from: string, to: string): Promise<void> {
  const { engine } = replica;
  if (from === to || !(await engine.files.disk.named(from))) return;
  const folder = await isFolder(replica, from);
  if (await engine.files.disk.named(to)) {
    if (folder && (await isFolder(replica, to))) await moveInto(replica, from, to);
    return;
  }
  const options = { links: 'keep', keepsName: true } as const;
  await applying(replica, async () => {
    if (folder) await engine.folderRename(from, to, CLOUD_ACTOR, options);
    else if (isPagePath(from) && isPagePath(to)) await engine.pageRename(from, to, CLOUD_ACTOR, options);
    else await engine.fileRename(from, to, CLOUD_ACTOR, options);
  });
}

async function moveInto(replica: ReplicaState, from: string, to: string): Promise<void> {
  const { files } = replica.engine;
  for (const { path } of await files.disk.readDir(from)) {
    await moveOnDisk(replica, path, childPathOf(to, nameAt(path)));
  }
  // What no listing shows belongs to the folder all the same.
  const [source, target] = [files.abs(from), files.abs(to)];
  const there = new Set(await readdir(target));
  for (const name of await readdir(source)) if (!there.has(name)) await rename(join(source, name), join(target, name));
  await dropEmptied(replica, from);
}

/** Removes a folder in which no file is left. */
export async function dropEmptied(replica: ReplicaState, path: string): Promise<void> {
  const { engine, registry } = replica;
  if (isRootPath(path) || registry.live(path)) return;
  const left = await readdir(engine.files.abs(path), { recursive: true, withFileTypes: true }).catch(() => null);
  if (!left || left.some((entry) => !entry.isDirectory())) return;
  await applying(replica, async () => {
    await engine.files.disk.deleteTree(path);
    await engine.ingestExternalDelete(path);
  });
}

export async function createFolder(replica: ReplicaState, path: string): Promise<void> {
  if (isRootPath(path) || (await exists(replica, path))) return;
  await applying(replica, () => replica.engine.folderCreate(path));
}

/**
 * A folder that was missing at the start is needed again. It is held as soon as it is made: otherwise it would pass for a
 * stranger of the same name.
 */
export async function bringBackFolder(replica: ReplicaState, path: string): Promise<void> {
  if (isRootPath(path) || (await exists(replica, path))) return;
  await bringBackFolder(replica, parentPathOf(path));
  const folder = replica.registry.live(path);
  if (!folder) return;
  await createFolder(replica, path);
  await holdsFile(replica, folder.id);
  replica.absentAtStart.delete(folder.id);
}

/** After a move: what was not at its old path, or met something else at its new one. */
export async function settleNotMoved(replica: ReplicaState, from: string, to: string): Promise<void> {
  const { engine, registry, absentAtStart } = replica;
  const moved = registry.live(to);
  for (const resource of [...(moved ? [moved] : []), ...registry.liveBelow(to)]) {
    const { id, path, kind, local } = resource;
    if (!local || kind === 'folder' || absentAtStart.has(id)) continue;
    const there = await engine.files.disk.identity(path);
    if (there?.ino === local.ino) continue;
    const old = from + path.slice(to.length);
    if (there) {
      await leaveBehind(replica, resource, old);
      sharesItsName(replica, resource);
    } else if (hasText(resource)) await applying(replica, () => engine.ingestExternalMove(old, path));
  }
}

/** The resource's own file, still under its old name because the new one was taken. */
async function leaveBehind(replica: ReplicaState, resource: ResourceRecord, old: string): Promise<void> {
  const { engine, registry } = replica;
  const there = await engine.files.disk.identity(old);
  if (!there || there.ino !== resource.local?.ino || registry.live(old)) return;
  if (resource.textWaiting === 'send' || registry.uploadQueued(resource.id) || !isSame(there, resource.local)) {
    // It becomes a resource of its own, with what was not sent yet.
    replica.walkDue = true;
    return;
  }
  await applying(replica, () => deleteFile(replica, old, { alwaysTrash: true }));
}

export function deleteFile(
  { engine }: ReplicaState,
  path: string,
  options: { alwaysTrash: boolean },
): Promise<unknown> {
  return isPagePath(path)
    ? engine.pageDelete(path, CLOUD_ACTOR, options)
    : engine.fileDelete(path, CLOUD_ACTOR, options);
}

/** Another file stands at the resource's path. The cloud's content takes its place, and that file is set aside. */
export function sharesItsName({ registry }: ReplicaState, resource: ResourceRecord): void {
  const { id, head } = resource;
  registry.together(() => {
    registry.dropLocalOf([id]);
    if (hasText(resource)) return registry.textWaits(id, 'clash');
    registry.forgetHeld(id);
    if (head) registry.wantVersion(id, head.version);
  });
}
