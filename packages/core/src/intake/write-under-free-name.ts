import { childPathOf, nameAt, uniqueFileName } from '@corvelane/protocol';
import { collisionKey } from '@corvelane/protocol/model/cloud/cloud-resources';
import { NameTaken, type FileStore } from '@corvelane/storage';
import { uniqueAttachmentName } from '../workspace/attachments.ts';

/** The names in a folder, in the form in which they collide. */
export async function namesIn(files: Pick<FileStore, 'readDir'>, folder: string): Promise<Set<string>> {
  const entries = await files.readDir(folder);
  return new Set(entries.map(({ path }) => collisionKey(nameAt(path))));
}

/**
 * Creates something under the first free form of its name and answers its path. `taken` learns the names given out;
 * `create` refuses with `NameTaken` when somebody else was faster.
 */
export async function writeUnderFreeName(
  name: string,
  isFolder: boolean,
  folder: string,
  taken: Set<string>,
  create: (path: string) => Promise<unknown>,
): Promise<string> {
  for (;;) {
    const free = isFolder
      ? uniqueFileName(name, taken)
      : uniqueAttachmentName(name, (candidate) => taken.has(collisionKey(candidate)));
    taken.add(collisionKey(free));
    const path = childPathOf(folder, free);
    try {
      await create(path);
      return path;
    } catch (error) {
      if (!(error instanceof NameTaken)) throw error;
    }
  }
}
