// A folder that is not where it was, or that another program emptied at one stroke, as a disk does that is no longer
// mounted: nothing that is missing in it counts as deleted.
import { readdirSync } from 'node:fs';
import { isRootPath, type Scheme, schemeOf } from '@corvelane/protocol';
import { hiddenFromListing } from '@corvelane/storage';
import { assertFolder, folderIsThere, wasEmptiedAtOnce } from '../../engine/folder-there.ts';
import type { ReplicaState } from '../state.ts';

/** Whether a file that is missing may have been deleted by somebody. */
export const countsAsDeleted = (replica: ReplicaState, path: string): boolean =>
  folderIsThere(replica.engine) && !wasEmptiedAtOnce(replica.engine) && !wasEmptied(replica, schemeOf(path));

/** Fails while the folder is lost. The engine, which only knows of its pages, is told of other files too. */
export function assertNotLost(replica: ReplicaState): void {
  const { engine, comparedWithFolder } = replica;
  // One that was empty at the start fills again.
  if (comparedWithFolder && wasEmptied(replica, contentRoot(replica))) engine.folder.isEmptied = true;
  assertFolder(engine);
}

export const contentRoot = ({ engine }: ReplicaState): Scheme => engine.files.ownSchemes[0]!;

/** Whether nothing is left of several things that this root held. One alone may well have been deleted. */
export function wasEmptied(replica: ReplicaState, root: Scheme): boolean {
  if (!isEmpty(replica, root) || (root === contentRoot(replica) && replica.isMeantToBeEmpty)) return false;
  const held = replica.registry
    .heldFiles()
    .filter(({ path, local }) => local && schemeOf(path) === root && !isRootPath(path));
  return held.length > 1;
}

/** The folder that was lost is here again. If there is nothing in it, the person has said that this is right. */
export function noteFolderIsBack(replica: ReplicaState): void {
  replica.isMeantToBeEmpty = isEmpty(replica, contentRoot(replica));
}

export function isEmpty({ engine }: ReplicaState, root: Scheme): boolean {
  if (!engine.files.has(root)) return false;
  try {
    return readdirSync(engine.files.abs(root)).every(hiddenFromListing);
  } catch {
    return true;
  }
}
