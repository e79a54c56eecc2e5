// Agents' memory belongs to the workspace while its folder is nobody else's, and to the person alone once it is shared.
import { childPathOf, isPagePath, memoryRootOf, nameAt, parentPathOf, type Actor } from '@corvelane/protocol';
import type { CloudActivityEntry } from '@corvelane/protocol/model/cloud/cloud-sync';
import { ownEntry } from '@corvelane/protocol/util/schema';
import type { Engine } from '../engine/engine.ts';
import { kindOf } from '../replica/names.ts';
import { suggestedName } from '../replica/registry/unsynced.ts';
import { readContent, writeContent } from './contents.ts';
import { lentMemory, memoryHash } from './lent-memory.ts';

/** Into the person's own folder, under the cloud workspace that is followed now. */
export async function moveAgentMemory(engine: Engine, actor: Actor, workspaceId: string): Promise<void> {
  const { files: lent, isBack } = await lentMemory(engine.root).read();
  if (!isBack) await forgetAsCopy(engine, actor, lent, workspaceId);
  await placeEach(engine, memoryRootOf(), memoryRootOf(workspaceId), async (file, wanted) => {
    if (await isOutdated(engine, wanted, ownEntry(lent, wanted))) {
      await writeContent(engine, wanted, await readContent(engine, file), actor);
    }
    const place = await placeFor(engine, file, wanted);
    if (place) await (isPagePath(file) ? engine.pageRename : engine.fileRename)(file, place, actor, { links: 'keep' });
    if (place === null) await remove(engine, file, actor);
    return place !== undefined;
  });
}

/** Back into the workspace's folder, which is about to be the person's alone. */
export async function copyAgentMemory(engine: Engine, actor: Actor, workspaceId: string): Promise<void> {
  const files: Record<string, string> = {};
  await placeEach(engine, memoryRootOf(workspaceId), memoryRootOf(), async (file, wanted) => {
    const place = await placeFor(engine, file, wanted);
    if (place) await writeContent(engine, place, await readContent(engine, file), actor);
    // What stands at another name is no copy of it.
    if (place === null || place === wanted) files[file] = memoryHash(await engine.files.readBinary(file));
    return place !== undefined;
  });
  await lentMemory(engine.root).update(() => ({ write: { formatVersion: 1, files }, result: undefined }));
}

/** What agents have forgotten in the workspace's own folder does not come back from the person's. */
async function forgetAsCopy(
  engine: Engine,
  actor: Actor,
  lent: Readonly<Record<string, string>>,
  workspaceId: string,
): Promise<void> {
  const [copies, originals] = [memoryRootOf(), memoryRootOf(workspaceId)];
  const copied = Object.entries(lent).filter(([file]) => file.startsWith(`${originals}/`));
  // Without that folder nobody could say what was forgotten.
  if (copied.length === 0 || !(await engine.files.exists(copies))) return;
  for (const [file, hash] of copied) {
    const isForgotten = !(await engine.files.exists(copies + file.slice(originals.length)));
    if (isForgotten && (await isOutdated(engine, file, hash))) await remove(engine, file, actor);
  }
  await lentMemory(engine.root).update((held) => ({ write: { ...held, isBack: true }, result: undefined }));
}

const remove = (engine: Engine, file: string, actor: Actor): Promise<unknown> =>
  isPagePath(file) ? engine.pageDelete(file, actor) : engine.fileDelete(file, actor);

/** One file that cannot be placed stays where it is, and keeps none of the others. `put` answers whether it found a place. */
async function placeEach(
  engine: Engine,
  source: string,
  target: string,
  put: (file: string, wanted: string) => Promise<boolean>,
): Promise<void> {
  if (!(await engine.files.exists(source))) return;
  const files = (await engine.files.walk(source)).filter(({ kind }) => kind === 'file');
  for (const { path } of files) {
    const stays = (event: CloudActivityEntry['event'], detail: string): void =>
      engine.events.emit({ type: 'cloud.activity', entry: { at: new Date().toISOString(), path, event, detail } });
    try {
      if (!(await put(path, target + path.slice(source.length)))) stays('refused', 'name_unavailable');
    } catch (error) {
      console.error('a memory could not be placed', error);
      stays('failed', 'app_error');
    }
  }
}

/** Null when the very same stands there already, undefined when no name is free. */
async function placeFor({ files }: Engine, file: string, wanted: string): Promise<string | null | undefined> {
  if (!(await files.exists(wanted))) return wanted;
  const [here, there] = await Promise.all([files.readBinary(file), files.readBinary(wanted)]);
  if (Buffer.compare(here, there) === 0) return null;
  const folder = parentPathOf(wanted);
  const taken = (await files.readDir(folder)).map(({ path }) => nameAt(path));
  const free = suggestedName(kindOf(wanted), nameAt(wanted), taken);
  return free === null ? undefined : childPathOf(folder, free);
}

/** It stands as it was when it was lent, and the agents have gone on with the copy since. */
const isOutdated = async ({ files }: Engine, path: string, lent: string | undefined): Promise<boolean> =>
  lent !== undefined && (await files.exists(path)) && memoryHash(await files.readBinary(path)) === lent;
