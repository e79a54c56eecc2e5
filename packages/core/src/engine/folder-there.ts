import { existsSync, readdirSync } from 'node:fs';
import { RpcError, WORKSPACE_MISSING } from '@corvelane/protocol';
import { hiddenFromListing, holdFolder } from '@corvelane/storage';
import { appFolder } from '../workspace/app-folder.ts';
import type { EngineState } from './state.ts';

const LOOK_MS = 2000;

export interface FolderState {
  isThere: boolean;
  /** Another program took all files away at one stroke, as a disk does that is no longer mounted. */
  isEmptied: boolean;
  /** Stops looking. */
  letGo: () => void;
}

/**
 * Whether the workspace's folder is where it was. While it is not, because somebody renamed, moved or unmounted it, no file
 * counts as deleted, and nothing is written where it would come to stand in the folder's place.
 */
export function folderIsThere(engine: EngineState): boolean {
  const { folder } = engine;
  const [before, wasEmptied] = [folder.isThere, folder.isEmptied];
  if (wasEmptied && hasContent(engine)) folder.isEmptied = false;
  folder.isThere = !folder.isEmptied && existsSync(appFolder(engine.root, '')) && existsSync(contentRoot(engine));
  if (folder.isThere !== before || folder.isEmptied !== wasEmptied) {
    const emptied = folder.isEmptied ? { emptied: true } : {};
    engine.events.emit({ type: 'workspace.folder', there: folder.isThere, ...emptied });
  }
  return folder.isThere;
}

export function assertFolder(engine: EngineState): void {
  if (!folderIsThere(engine)) throw folderMissing(engine);
}

function folderMissing({ folder, meta }: EngineState): RpcError {
  const what = folder.isEmptied ? 'is empty' : 'is not where it was';
  return new RpcError(`The folder “${meta.name}” ${what}.`, WORKSPACE_MISSING);
}

/** Called when a file is missing: that the last of several went with all others is no deletion to believe at once. */
export function wasEmptiedAtOnce(engine: EngineState): boolean {
  if (engine.folder.isEmptied) return !folderIsThere(engine);
  if (engine.index.allDocumentPaths().filter((path) => !path.includes(':')).length < 2) return false;
  engine.folder.isEmptied = !hasContent(engine);
  if (!engine.folder.isEmptied) return false;
  engine.folder.isThere = false;
  engine.events.emit({ type: 'workspace.folder', there: false, emptied: true });
  return true;
}

const contentRoot = ({ files }: EngineState): string => files.abs(files.has('') ? '' : files.ownSchemes[0]!);

function hasContent(engine: EngineState): boolean {
  try {
    return readdirSync(contentRoot(engine)).some((name) => !hiddenFromListing(name));
  } catch {
    return false;
  }
}

/** Looks now and then, since nobody tells that a folder above this one was renamed. */
export function lookForFolder(engine: EngineState, letGoOfRoot: () => void): void {
  const looking = setInterval(() => folderIsThere(engine), LOOK_MS).unref();
  // Where a disk was mounted an empty folder stays, in which these two would be made anew.
  const held = [appFolder(engine.root, ''), contentRoot(engine)].map(holdFolder);
  engine.folder.letGo = () => {
    clearInterval(looking);
    for (const letGo of [...held, letGoOfRoot]) letGo();
  };
}
