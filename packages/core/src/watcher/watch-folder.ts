import { lstatSync, watch } from 'node:fs';
import { join, sep } from 'node:path';
import { codeOf } from '@corvelane/storage';

export interface FolderWatch {
  close(): void;
}

/**
 * Watches a folder and everything below it. Paths are relative to it, with "/". "rename" says that something came or
 * went, "change" that it has new content.
 */
export function watchFolder(
  root: string,
  isIgnored: (path: string) => boolean,
  onEvent: (path: string, event: 'rename' | 'change') => void,
  /** Spares a look at each file of a large folder. */
  isKnownFile: (path: string) => boolean = () => false,
): FolderWatch {
  const toPosix = (path: string): string => (sep === '/' ? path : path.replaceAll(sep, '/'));
  const refuses = process.platform === 'linux' ? unwatchable() : () => false;
  const ignore = (name: string): boolean => {
    const path = toPosix(name);
    return isIgnored(path) || (!isKnownFile(path) && refuses(join(root, name)));
  };
  const watcher = watch(root, { recursive: true, ignore }, (event, name) => {
    const path = toPosix(name ?? '');
    if (path && !isIgnored(path)) onEvent(path, event);
  });
  // What could not be read is looked at again with its next change.
  watcher.on('error', (error) => console.error(`${root} could not be watched completely`, error));
  return watcher;
}

/**
 * On Linux each folder has a watch of its own. One that the system refuses, for want of rights or of free watches,
 * would end the process from within Node's watcher, so it is tried here first and left out.
 */
function unwatchable(): (path: string) => boolean {
  let isReported = false;
  return (path) => {
    try {
      if (!lstatSync(path).isFile()) watch(path).close();
      return false;
    } catch (error) {
      const code = codeOf(error);
      if (code === 'ENOENT') return false;
      // A file has taken the folder's place. Node's watcher would fail over it.
      if (code === 'ENOTDIR') return true;
      if (!isReported) console.error(`changes in ${path}, and perhaps in other folders, will go unseen`, error);
      isReported = true;
      return true;
    }
  };
}
