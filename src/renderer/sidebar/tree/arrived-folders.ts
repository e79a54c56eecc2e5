import { parentPathOf } from '@corvelane/protocol';
import type { PathKind } from '../../app/engine/workspace/open-page.ts';
import { movedEntry } from '../../app/settings/moved-paths.ts';

/** Nobody makes so much by hand: it comes with an import, an archive or a project. Open, it would bury all else. */
const MANY_FOLDERS = 20;
const MANY_FILES = 200;

/** Closes folders that came many at a time, or with many files, once. */
export class ArrivedFolders {
  #known: Set<string> | null = null;

  /** Answers which folders are closed from now on; `closed` is null in a workspace that is new to this device. */
  closedOf(
    folders: readonly string[],
    closed: readonly string[] | null,
    files: () => readonly string[] = () => [],
  ): readonly string[] | null {
    // Not read yet, or empty: whatever comes is the first.
    if (folders.length === 0) return closed;
    const known = (this.#known ??= new Set(closed && folders));
    const came = folders.filter((folder) => !known.has(folder));
    for (const folder of came) known.add(folder);
    if (came.length === 0) return closed ?? [];
    const inThem = (path: string): boolean => came.includes(parentPathOf(path));
    if (came.length >= MANY_FOLDERS || files().filter(inThem).length >= MANY_FILES) return [...(closed ?? []), ...came];
    return closed ?? [];
  }

  follow(from: string, to: string, kind: PathKind): void {
    if (this.#known) this.#known = new Set(Array.from(this.#known, (path) => movedEntry(path, from, to, kind)));
  }
}
