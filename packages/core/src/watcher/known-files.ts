type Folder = Map<string, Folder | null>;

/** The files that were there when last looked, as a tree: a folder that goes takes its files along without a word. */
export class KnownFiles {
  readonly #root: Folder = new Map();

  has(path: string): boolean {
    return this.#at(path) !== undefined;
  }

  isFile(path: string): boolean {
    return this.#at(path) === null;
  }

  add(path: string, isFolder: boolean): void {
    const segments = path.split('/');
    const name = segments.pop()!;
    let folder = this.#root;
    for (const segment of segments) {
      const inner = folder.get(segment) ?? new Map();
      folder.set(segment, inner);
      folder = inner;
    }
    if (!isFolder) folder.set(name, null);
    else if (!folder.get(name)) folder.set(name, new Map());
  }

  /** Forgets what stood at the path, and answers the files that were below it. */
  remove(path: string): string[] {
    const { folder, name } = this.#find(path);
    const gone = folder?.get(name);
    folder?.delete(name);
    return gone ? filesBelow(gone, path) : [];
  }

  #at(path: string): Folder | null | undefined {
    const { folder, name } = this.#find(path);
    return folder?.get(name);
  }

  #find(path: string): { folder: Folder | null; name: string } {
    const segments = path.split('/');
    const name = segments.pop()!;
    let folder: Folder | null = this.#root;
    for (const segment of segments) folder = folder?.get(segment) ?? null;
    return { folder, name };
  }
}

function filesBelow(folder: Folder, path: string): string[] {
  return Array.from(folder, ([name, inner]) =>
    inner ? filesBelow(inner, `${path}/${name}`) : [`${path}/${name}`],
  ).flat();
}
