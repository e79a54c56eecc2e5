// Agents' memory belongs to the workspace while its folder is nobody else's, and to the person alone once it is shared.
import { childPathOf, isPagePath, memoryRootOf, parentPathOf, type Actor } from '@corvelane/protocol';
import type { CloudActivityEntry } from '@corvelane/protocol/model/cloud/cloud-sync';
import type { Engine } from '../engine/engine.ts';
import { kindOf } from '../replica/names.ts';
import { suggestedName } from '../replica/registry/unsynced.ts';
import { readContent, writeContent } from './contents.ts';

/** The cloud workspace whose memory is meant; nothing for the folder's own. */
type Root = string | undefined;

const nameOf = (path: string): string => path.slice(path.lastIndexOf('/') + 1);

export const moveAgentMemory = (engine: Engine, actor: Actor, from: Root, to: Root): Promise<void> =>
  placeEach(engine, from, to, async (file, place) => {
    if (place !== null)
      await (isPagePath(file) ? engine.pageRename : engine.fileRename)(file, place, actor, { links: 'keep' });
    else await (isPagePath(file) ? engine.pageDelete : engine.fileDelete)(file, actor);
  });

export const copyAgentMemory = (engine: Engine, actor: Actor, from: Root, to: Root): Promise<void> =>
  placeEach(engine, from, to, async (file, place) => {
    if (place !== null) await writeContent(engine, place, await readContent(engine, file), actor);
  });

/** One file that cannot be placed stays where it is, and keeps none of the others. `place` is null for what is there already. */
async function placeEach(
  engine: Engine,
  from: Root,
  to: Root,
  put: (file: string, place: string | null) => Promise<void>,
): Promise<void> {
  const [source, target] = [memoryRootOf(from), memoryRootOf(to)];
  if (!(await engine.files.exists(source))) return;
  const files = (await engine.files.walk(source)).filter(({ kind }) => kind === 'file');
  for (const { path } of files) {
    const stays = (event: CloudActivityEntry['event'], detail: string): void =>
      engine.events.emit({ type: 'cloud.activity', entry: { at: new Date().toISOString(), path, event, detail } });
    try {
      const place = await placeFor(engine, path, target + path.slice(source.length));
      if (place === undefined) stays('refused', 'name_unavailable');
      else await put(path, place);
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
  const taken = (await files.readDir(folder)).map(({ path }) => nameOf(path));
  const free = suggestedName(kindOf(wanted), nameOf(wanted), taken);
  return free === null ? undefined : childPathOf(folder, free);
}
