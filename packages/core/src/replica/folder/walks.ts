import type { FileIdentity } from '@corvelane/storage';
import { turns } from '@corvelane/storage';
import { identityNow } from '../held-files.ts';
import { type NamesIn, namesInOnce } from '../names.ts';
import type { ReplicaState } from '../state.ts';

export interface Found {
  path: string;
  identity: FileIdentity;
  isFolder: boolean;
}

/** Everything in the folder by its inode, which outlasts a rename. */
export type Walk = ReadonlyMap<string, Found>;

/** A file system that has no inodes says so of every file. */
export const tellsApart = ({ ino }: FileIdentity): boolean => ino !== '0';

export async function walkFolder(replica: ReplicaState, only = (_path: string): boolean => true): Promise<Walk> {
  const { disk } = replica.engine.files;
  const found = new Map<string, Found>();
  const othersWait = turns();
  for (const scheme of disk.ownSchemes) {
    for (const { path, kind } of await disk.walk(scheme)) {
      const identity = only(path) ? identityNow(replica, path) : null;
      if (identity && tellsApart(identity)) found.set(identity.ino, { path, identity, isFolder: kind === 'directory' });
      const turn = othersWait();
      if (turn) await turn;
    }
  }
  return found;
}

/** What is read once for all that is looked at together, and only if somebody asks. */
export interface Looks {
  now(): Promise<Walk>;
  /** The last one told of something that has moved on since. */
  again(): Promise<Walk>;
  names: NamesIn;
}

export function looksAt(replica: ReplicaState): Looks {
  let walk: Promise<Walk> | null = null;
  return {
    now: () => (walk ??= walkFolder(replica)),
    again: () => (walk = walkFolder(replica)),
    names: namesInOnce(replica),
  };
}
