import { lstatSync, watch, type FSWatcher } from 'node:fs';
import { join } from 'node:path';
import { errorCode } from '@corvelane/protocol';
import { readableEntries } from '@corvelane/storage/listing';
import { whichFile } from '../workspace/which-file.ts';
import type { FolderEvent, FolderWatch } from './watch-folder.ts';

interface WatchedTree {
  readonly root: string;
  readonly isIgnored: (path: string) => boolean;
  readonly onEvent: (path: string, event: FolderEvent) => void;
  /** The root itself was moved, deleted or unmounted. */
  readonly onRootEvent: () => void;
}

/**
 * A folder and those below it, each with a watch of its own, as Linux wants it. Node's way to watch a whole tree goes on
 * with a folder that was moved away when another one takes its place, and ends the process over one that may not be watched.
 */
export class WatchedFolder implements FolderWatch {
  readonly #tree: WatchedTree;
  readonly #path: string;
  /** Folders and links, each with what tells it from any other of its name. */
  readonly #inner = new Map<string, { file: string; watch: FolderWatch }>();
  readonly #watcher: FSWatcher;

  constructor(tree: WatchedTree, path = '', onOwnEvent = tree.onRootEvent) {
    this.#tree = tree;
    this.#path = path;
    // By this name its own events are told from those of an entry that is called like it.
    this.#watcher = startWatch(`${join(tree.root, path)}/.`, (event, name) => {
      if (name === null || name === '.') onOwnEvent();
      else this.#hear(event, name);
    });
    for (const entry of readableEntries(join(tree.root, path))) if (!entry.isFile()) this.#follow(entry.name);
  }

  close(): void {
    this.#watcher.close();
    for (const { watch } of this.#inner.values()) watch.close();
    this.#inner.clear();
  }

  #at = (name: string): string => (this.#path ? `${this.#path}/${name}` : name);

  #hear(event: FolderEvent, name: string): void {
    if (this.#tree.isIgnored(this.#at(name))) return;
    if (event === 'rename' || this.#inner.has(name)) this.#follow(name);
    this.#tree.onEvent(this.#at(name), event);
  }

  /** Watches what has the name by now. */
  #follow(name: string): void {
    const path = this.#at(name);
    if (this.#tree.isIgnored(path)) return;
    const place = join(this.#tree.root, path);
    const [known, standing] = [this.#inner.get(name), watchable(place)];
    if (known?.file === standing?.file) return;
    // It went with all others, and its watch is still good when they come back at once.
    if (!standing && whichFile(this.#tree.root) === null) return this.#tree.onRootEvent();
    known?.watch.close();
    this.#inner.delete(name);
    if (!standing) return;
    const again = (): void => this.#follow(name);
    try {
      const watch = standing.isLink
        ? // Its own folder says nothing of what changes where it leads to.
          startWatch(place, () => {
            again();
            this.#tree.onEvent(path, 'change');
          })
        : new WatchedFolder(this.#tree, path, again);
      this.#inner.set(name, { file: standing.file, watch });
    } catch (error) {
      // Gone again, or a link to nothing.
      if (errorCode(error) !== 'ENOENT') reportOnce(place, error);
    }
  }
}

function startWatch(place: string, hear: (event: FolderEvent, name: string | null) => void): FSWatcher {
  const watcher = watch(place, hear);
  watcher.on('error', (error) => console.error(`${place} is not watched any more`, error));
  return watcher;
}

let isReported = false;
/** For want of rights or of free watches. Where one is refused, thousands may be. */
function reportOnce(place: string, error: unknown): void {
  if (!isReported) console.error(`changes in ${place}, and perhaps in other folders, will go unseen`, error);
  isReported = true;
}

/** The folder or link at a place, told from every other that may take its name. */
function watchable(place: string): { file: string; isLink: boolean } | null {
  try {
    const found = lstatSync(place);
    const isLink = found.isSymbolicLink();
    if (!isLink && !found.isDirectory()) return null;
    return { file: isLink ? `${whichFile(place)} by a link` : whichFile(place)!, isLink };
  } catch {
    return null;
  }
}
