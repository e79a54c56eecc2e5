/*
 * Reads a folder tree from disk in two ways: as the texts of its files, and as the differences
 * since the last look. Both go through entries, which leaves hidden names out and sorts the rest,
 * so the order does not hang on the file system. The watch holds one snapshot of path to identity,
 * taken when it is made and replaced whenever it is asked, so a change is told once.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { hiddenFromListing } from '@corvelane/storage';
import { shownAt } from './drawings.ts';

/** Everything below a folder, by path: folders as null, files as their text. */
export function listing(root: string, folder = ''): Map<string, string | null> {
  const found = new Map<string, string | null>();
  for (const { name, path, isFolder } of entries(root, folder)) {
    found.set(path, isFolder ? null : shownAt(path, readFileSync(join(root, path), 'utf8')));
    if (isFolder && !hiddenFromListing(name)) for (const [below, text] of listing(root, path)) found.set(below, text);
  }
  return found;
}

const entries = (root: string, folder: string) =>
  readdirSync(join(root, folder), { withFileTypes: true })
    .filter(({ name }) => !hiddenFromListing(name))
    .map((entry) => ({
      name: entry.name,
      path: folder ? `${folder}/${entry.name}` : entry.name,
      isFolder: entry.isDirectory(),
    }))
    .toSorted((one, other) => (one.path < other.path ? -1 : 1));

type Change = [path: string, change: 'create' | 'update' | 'delete'];

/** Tells what changed below a folder when it is asked, and so the same each time, as no real watcher would. */
export class FolderWatch {
  readonly #root: string;
  #known = new Map<string, string>();

  constructor(root: string) {
    this.#root = root;
    this.#known = this.#look();
  }

  changes(): Change[] {
    const now = this.#look();
    const before = this.#known;
    this.#known = now;
    const changes: Change[] = [];
    // Deletes come first, then creates and updates, a folder before what is in it. Nothing is told
    // as a move: a.md renamed to b.md gives a delete and a create.
    for (const path of before.keys()) if (!now.has(path)) changes.push([path, 'delete']);
    for (const [path, identity] of now) {
      const known = before.get(path);
      if (known !== identity) changes.push([path, known === undefined ? 'create' : 'update']);
    }
    return changes;
  }

  #look(folder = ''): Map<string, string> {
    const found = new Map<string, string>();
    for (const { path, isFolder } of entries(this.#root, folder)) {
      const { ino, size, mtimeNs } = statSync(join(this.#root, path), { bigint: true });
      // A folder is known by its inode alone, so a new file in it is no update of the folder
      // itself. A file renamed over another brings its own inode and counts as an update even at
      // equal size and time.
      found.set(path, isFolder ? String(ino) : `${ino} ${size} ${mtimeNs}`);
      if (isFolder) for (const [below, identity] of this.#look(path)) found.set(below, identity);
    }
    return found;
  }
}
