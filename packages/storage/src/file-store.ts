import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import {
  errorCode,
  isDocumentPath,
  isPagePath,
  schemeOf,
  schemeRelative,
  USER_SCHEME,
  WORKSPACE_LAYOUT,
  type PathLayout,
  type Scheme,
} from '@corvelane/protocol';
import { NameTaken, type LastStep } from './atomic-write.ts';
import { FolderStore, type FileStat } from './folder-store.ts';
import { type Entry, hiddenFromListing, type Outlined } from './listing.ts';
import { movePath, replaceTreePath } from './move-path.ts';

class NoFolderHere extends Error {
  readonly path: string;
  constructor(path: string) {
    super(`no folder here for ${path}`);
    this.path = path;
  }
}

/** Files that the cloud lists and this device has not brought down yet. */
interface OnDemandSource {
  listed(): readonly Entry[];
  /** Settles once the file is on disk at its current cloud version. */
  fetch(path: string): Promise<void>;
}

export interface FileIdentity {
  ino: string;
  size: number;
  mtimeNs: string;
}

interface FileStoreOptions {
  layout?: PathLayout;
  /** The person's own folder, served at "user:". */
  personalRoot?: string;
}

/** The files of a workspace by their workspace paths, those held on demand included. */
export class FileStore {
  readonly root: string;
  readonly options: FileStoreOptions;
  readonly layout: PathLayout;
  readonly ownSchemes: readonly Scheme[];
  readonly #roots: ReadonlyMap<Scheme, FolderStore>;
  #onDemand: OnDemandSource | null = null;
  #disk: FileStore | null = null;

  constructor(root: string, options: FileStoreOptions = {}) {
    this.root = root;
    this.options = options;
    this.layout = options.layout ?? WORKSPACE_LAYOUT;
    this.ownSchemes = [...this.layout.keys()];
    const roots = new Map<Scheme, FolderStore>();
    for (const [scheme, folder] of this.layout) roots.set(scheme, new FolderStore(folder ? join(root, folder) : root));
    if (options.personalRoot) roots.set(USER_SCHEME, new FolderStore(options.personalRoot));
    this.#roots = roots;
  }

  /** The same files without those held on demand, for the code that brings them down. */
  get disk(): FileStore {
    return (this.#disk ??= new FileStore(this.root, this.options));
  }

  get schemes(): Scheme[] {
    return [...this.#roots.keys()];
  }

  has(scheme: Scheme): boolean {
    return this.#roots.has(scheme);
  }

  folderIfAny(path: string): FolderStore | undefined {
    return this.#roots.get(schemeOf(path));
  }

  folderFor(path: string): FolderStore {
    const folder = this.folderIfAny(path);
    if (!folder) throw new NoFolderHere(path);
    return folder;
  }

  abs(path: string): string {
    return this.folderFor(path).abs(schemeRelative(path));
  }

  /** What tells the file at a path from any other that may later stand there. */
  async identity(path: string): Promise<FileIdentity | null> {
    try {
      const found = await stat(this.abs(path), { bigint: true });
      return { ino: String(found.ino), size: Number(found.size), mtimeNs: String(found.mtimeNs) };
    } catch {
      return null;
    }
  }

  async read(path: string): Promise<string> {
    await this.land(path);
    return this.folderFor(path).read(schemeRelative(path));
  }

  async readBinary(path: string): Promise<Uint8Array> {
    await this.land(path);
    return this.folderFor(path).readBinary(schemeRelative(path));
  }

  async readStart(path: string, length: number): Promise<Uint8Array> {
    await this.land(path);
    return this.folderFor(path).readStart(schemeRelative(path), length);
  }

  async exists(path: string): Promise<boolean> {
    return (await this.folderIfAny(path)?.exists(schemeRelative(path))) || Boolean(this.listedOnDemand(path));
  }

  /** Whether something stands at the path under just this spelling. */
  async named(path: string): Promise<boolean> {
    return (await this.folderIfAny(path)?.named(schemeRelative(path))) || Boolean(this.listedOnDemand(path));
  }

  async respell(path: string): Promise<void> {
    await this.folderIfAny(path)?.respell(schemeRelative(path));
  }

  async stat(path: string): Promise<FileStat> {
    const listed = this.listedOnDemand(path);
    if (listed && !(await this.folderIfAny(path)?.exists(schemeRelative(path)))) {
      return { mtimeMs: listed.mtimeMs, size: listed.size, directory: false };
    }
    return this.folderFor(path).stat(schemeRelative(path));
  }

  async writeAtomic(path: string, data: string | Uint8Array, lastStep?: LastStep): Promise<void> {
    await this.land(path);
    await this.folderFor(path).writeAtomic(schemeRelative(path), data, lastStep);
  }

  async writeBinary(path: string, data: Uint8Array): Promise<void> {
    await this.writeAtomic(path, data);
  }

  async append(path: string, text: string): Promise<number> {
    await this.land(path);
    return this.folderFor(path).append(schemeRelative(path), text);
  }

  async delete(path: string): Promise<void> {
    await this.land(path);
    await this.folderFor(path).delete(schemeRelative(path));
  }

  async writeNew(path: string, data: string | Uint8Array): Promise<void> {
    await this.#create(path, (folder) => folder.writeNew(schemeRelative(path), data));
  }

  async copyIn(source: string, path: string): Promise<void> {
    await this.#create(path, (folder) => folder.copyIn(source, schemeRelative(path)));
  }

  /** The file itself, with its permissions, if it lies on the same disk. */
  async linkIn(source: string, path: string): Promise<void> {
    await this.#create(path, (folder) => folder.linkIn(source, schemeRelative(path)));
  }

  async move(from: string, to: string): Promise<void> {
    await this.land(from);
    await movePath(this.abs(from), this.abs(to));
  }

  async replaceTree(from: string, to: string): Promise<void> {
    await replaceTreePath(this.abs(from), this.abs(to));
  }

  async deleteTree(path: string): Promise<void> {
    if (['', '.'].includes(schemeRelative(path))) throw new Error('refusing to delete a workspace root');
    await this.folderFor(path).deleteTree(schemeRelative(path));
  }

  async mkdirp(path: string): Promise<void> {
    await this.folderFor(path).mkdirp(schemeRelative(path));
  }

  async mkdir(path: string): Promise<void> {
    await this.#create(path, (folder) => folder.mkdir(schemeRelative(path)));
  }

  async readDir(path = ''): Promise<Entry[]> {
    return this.#listing(path, 'readDir');
  }

  async walk(path = ''): Promise<Entry[]> {
    return this.#listing(path, 'walk');
  }

  /** Everything below a path with the times that are known already, for whoever has them of most files. */
  async outline(path: string, times: ReadonlyMap<string, number>): Promise<Outlined[]> {
    const scheme = schemeOf(path);
    const found = await this.folderIfAny(path)?.outline(schemeRelative(path), (file) => times.get(scheme + file));
    return this.#completed(path, found ?? []);
  }

  async links(path = ''): Promise<string[]> {
    const scheme = schemeOf(path);
    const found = await this.folderIfAny(path)?.links(schemeRelative(path));
    return (found ?? []).map((link) => scheme + link);
  }

  /** Every page and canvas of every folder it serves. */
  async listDocuments(): Promise<Entry[]> {
    const all = await Promise.all(this.schemes.map((scheme) => this.walk(scheme)));
    return all.flat().filter((entry) => entry.kind === 'file' && isDocumentPath(entry.path));
  }

  /** The wanted files of one scheme in a fraction of the time of a walk, for looking at a whole workspace at once. */
  filesSync(scheme: Scheme, wanted: (path: string) => boolean = () => true): Entry[] {
    const entries = this.folderIfAny(scheme)?.filesSync(wanted) ?? [];
    return this.#completed(scheme, entries).filter((entry) => wanted(entry.path));
  }

  listDocumentsSync(): Entry[] {
    return this.schemes.flatMap((scheme) => this.filesSync(scheme, isDocumentPath));
  }

  async listPages(): Promise<Entry[]> {
    return (await this.listDocuments()).filter((entry) => isPagePath(entry.path));
  }

  async ensureLayout(): Promise<void> {
    for (const scheme of this.schemes) await this.mkdirp(scheme);
  }

  serveOnDemand(source: OnDemandSource | null): void {
    this.#onDemand = source;
  }

  listedOnDemand(path: string): Entry | undefined {
    return this.#onDemand?.listed().find((entry) => entry.path === path);
  }

  /** Brings a file held on demand to disk; nothing to do for any other. */
  async land(path: string): Promise<void> {
    if (this.listedOnDemand(path)) await this.#onDemand?.fetch(path);
  }

  async #create(path: string, create: (folder: FolderStore) => Promise<void>): Promise<void> {
    if (this.listedOnDemand(path)) throw new NameTaken(path);
    await create(this.folderFor(path)).catch((error: unknown) => {
      throw error instanceof NameTaken ? new NameTaken(path) : error;
    });
  }

  async #listing(path: string, how: 'readDir' | 'walk'): Promise<Entry[]> {
    const folder = this.folderIfAny(path);
    if (!folder) return [];
    return this.#completed(path, await folder[how](schemeRelative(path)), how === 'readDir');
  }

  /** Gives a folder's entries their workspace paths, and adds those held on demand. */
  #completed<Listed extends Outlined>(path: string, entries: Listed[], directOnly = false): (Listed | Entry)[] {
    const scheme = schemeOf(path);
    // Without a scheme the paths are right as they come: content is most of a workspace.
    if (scheme) for (const entry of entries) entry.path = scheme + entry.path;
    const waiting = this.#onDemand && this.#waitingIn(path, entries, directOnly);
    return waiting ? [...entries, ...waiting] : entries;
  }

  #waitingIn(path: string, onDisk: readonly Outlined[], directOnly: boolean): Entry[] {
    const root = schemeRelative(path) === '';
    const prefix = root || path.endsWith('/') ? path : `${path}/`;
    const present = new Set(onDisk.map((entry) => entry.path));
    return (this.#onDemand?.listed() ?? []).filter((entry) => {
      const inside = root ? schemeOf(entry.path) === path : entry.path.startsWith(prefix);
      return inside && !present.has(entry.path) && !(directOnly && entry.path.slice(prefix.length).includes('/'));
    });
  }
}

/** Whether a path names something that no listing shows, or lies in it. */
export const isHiddenPath = (path: string): boolean => schemeRelative(path).split('/').some(hiddenFromListing);

/** Names why one page of many failed. */
export function failedPageCode(error: unknown): 'file_not_found' | 'permission_denied' | 'internal' {
  const code = errorCode(error);
  if (code === 'ENOENT') return 'file_not_found';
  return code === 'EACCES' || code === 'EPERM' ? 'permission_denied' : 'internal';
}
