type Folder = Map<string, Folder | number>;

/** The files that were there when last looked, as a tree: a folder that goes takes its files along without a word. */
export class KnownFiles {
  readonly #root: Folder = new Map();

  /** When the file was last changed. */
  changedAt(path: string): number | undefined {
    const found = this.#at(path);
    return typeof found === 'number' ? found : undefined;
  }

  hasFolder(path: string): boolean {
    return this.#at(path) instanceof Map;
  }

  addFile(path: string, changedAt: number): void {
    this.#folderOf(path).set(nameOf(path), changedAt);
  }

  addFolder(path: string): void {
    const folder = this.#folderOf(path);
    if (!(folder.get(nameOf(path)) instanceof Map)) folder.set(nameOf(path), new Map());
  }

  namesIn(path: string): string[] {
    const folder = path ? this.#at(path) : this.#root;
    return folder instanceof Map ? [...folder.keys()] : [];
  }

  /** Forgets what stood at the path, and answers the files that were below it. */
  remove(path: string): string[] {
    const gone = this.#at(path);
    if (gone !== undefined) this.#folderOf(path).delete(nameOf(path));
    return gone instanceof Map ? filesBelow(gone, path) : [];
  }

  #at(path: string): Folder | number | undefined {
    let found: Folder | number | undefined = this.#root;
    for (const segment of path.split('/')) found = found instanceof Map ? found.get(segment) : undefined;
    return found;
  }

  #folderOf(path: string): Folder {
    let folder = this.#root;
    for (const segment of path.split('/').slice(0, -1)) {
      const known = folder.get(segment);
      const inner: Folder = known instanceof Map ? known : new Map();
      folder.set(segment, inner);
      folder = inner;
    }
    return folder;
  }
}

const nameOf = (path: string): string => path.slice(path.lastIndexOf('/') + 1);

function filesBelow(folder: Folder, path: string): string[] {
  return Array.from(folder, ([name, inner]) =>
    inner instanceof Map ? filesBelow(inner, `${path}/${name}`) : [`${path}/${name}`],
  ).flat();
}
