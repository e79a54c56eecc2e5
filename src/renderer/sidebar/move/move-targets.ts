import { folderName, isUnderFolder, parentPathOf } from '@corvelane/protocol';
import type { MoveRequest } from '../../app/navigation/documents.ts';

/** A folder that an item can move to. */
export interface MoveTarget {
  /** Empty for the workspace itself. */
  path: string;
  title: string;
  depth: number;
  /** The item lies there now. */
  isCurrent: boolean;
}

/** The workspace and all its folders, without the item that moves and what lies in it. */
export function moveTargets(
  { path: from, kind }: Pick<MoveRequest, 'path' | 'kind'>,
  folders: readonly { path: string; depth: number }[],
  workspaceName: string,
): MoveTarget[] {
  const here = parentPathOf(from);
  return [
    { path: '', title: workspaceName, depth: 0, isCurrent: here === '' },
    ...folders
      .filter(({ path }) => kind !== 'directory' || !isUnderFolder(from, path))
      .map(({ path, depth }) => ({ path, title: folderName(path), depth: depth + 1, isCurrent: path === here })),
  ];
}
