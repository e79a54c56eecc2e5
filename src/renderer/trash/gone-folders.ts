import { ancestorFolders, isMachineryPath, type TrashEntry } from '@corvelane/protocol';

/** A folder that is no longer there, with what it held. */
export interface GoneFolder {
  path: string;
  entries: readonly TrashEntry[];
}

/**
 * The folders that went with several things in them, each by the id of the first entry that lies in it. Of what was
 * deleted more than once, a folder has the newest.
 */
export function goneFolders(trash: readonly TrashEntry[], folders: readonly string[]): Map<string, GoneFolder> {
  const standing = new Set(folders);
  const inside = Map.groupBy(
    trash.filter(({ held, originalPath }) => held === 'device' && !isMachineryPath(originalPath)),
    ({ originalPath }) => ancestorFolders(originalPath).find((folder) => !standing.has(folder)),
  );
  const gone = Array.from(inside, ([path, entries]): [string, GoneFolder] | null => {
    const newest = new Map(entries.toReversed().map((entry) => [entry.originalPath, entry]));
    return path === undefined || newest.size < 2 ? null : [entries[0]!.id, { path, entries: [...newest.values()] }];
  });
  return new Map(gone.filter((folder) => folder !== null));
}
