import { readFileSync, realpathSync, watch } from 'node:fs';
import { sep } from 'node:path';
import { whichFile } from '../workspace/which-file.ts';
import { WatchedFolder } from './watched-folder.ts';

export interface FolderWatch {
  close(): void;
}

/** "rename" says that something came or went, "change" that it has new content. */
export type FolderEvent = 'rename' | 'change';

/** Nobody tells that a folder above this one was renamed, or that a disk was mounted. */
const LOOK_MS = 2000;

/**
 * Watches a folder and everything below it. Paths are relative to it, with "/". A "rename" of "" says that the folder was
 * away, or that another one has its place: whatever is in it may have changed.
 */
export function watchFolder(
  root: string,
  isIgnored: (path: string) => boolean,
  onEvent: (path: string, event: FolderEvent) => void,
): FolderWatch {
  const watchTree = process.platform === 'linux' ? watchEachFolder : watchAtOnce;
  let place = placeOf(root);
  let watching: FolderWatch | null = watchTree(root, isIgnored, onEvent, look);

  function look(): void {
    const before = place;
    place = placeOf(root);
    const isMounted = place.mounts.some((mount) => !before.mounts.includes(mount));
    // Of a disk that is not mounted any more each folder tells by itself, and what was on it is not deleted.
    if (place.folder === before.folder && !isMounted) return;
    watching?.close();
    watching = null;
    if (place.folder === null) return;
    try {
      watching = watchTree(root, isIgnored, onEvent, look);
      onEvent('', 'rename');
    } catch (error) {
      // Away again, or still on its way. The next look finds it.
      place = NOWHERE;
      console.error(`${root} cannot be watched yet`, error);
    }
  }
  const looking = setInterval(look, LOOK_MS).unref();

  return {
    close() {
      clearInterval(looking);
      watching?.close();
    },
  };
}

type WatchTree = (...of: [...Parameters<typeof watchFolder>, look: () => void]) => FolderWatch;

const watchEachFolder: WatchTree = (root, isIgnored, onEvent, onRootEvent) =>
  new WatchedFolder({ root: realpathSync(root), isIgnored, onEvent, onRootEvent });

const watchAtOnce: WatchTree = (root, isIgnored, onEvent) => {
  const watcher = watch(realpathSync(root), { recursive: true }, (event, name) => {
    const path = (name ?? '').replaceAll(sep, '/');
    if (path && !isIgnored(path)) onEvent(path, event);
  });
  watcher.on('error', (error) => console.error(`${root} is not watched any more`, error));
  return watcher;
};

interface Place {
  readonly folder: string | null;
  /** The disks below it, where the system has a list of them. */
  readonly mounts: readonly string[];
}
const NOWHERE: Place = { folder: null, mounts: [] };

function placeOf(root: string): Place {
  const folder = whichFile(root);
  if (folder === null || process.platform !== 'linux') return { folder, mounts: [] };
  try {
    const below = ` ${realpathSync(root).replaceAll(' ', '\\040')}/`;
    const mounts = readFileSync('/proc/self/mountinfo', 'utf8').split('\n');
    return { folder, mounts: mounts.filter((line) => line.includes(below)) };
  } catch {
    return { folder, mounts: [] };
  }
}
