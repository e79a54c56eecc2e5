import { randomBytes } from 'node:crypto';
import { cp, lstat, readdir, rename, rmdir, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import {
  errorCode,
  isUnderFolder,
  MAX_NAME_BYTES,
  nameAt,
  record,
  ResourceId,
  truncateBytes,
  withoutTrailingSlash,
  z,
  type TrashEntry,
} from '@corvelane/protocol';
import { encodingOf, type TextEncoding } from '@corvelane/protocol/util/file-text';
import {
  decodeText,
  FolderStore,
  hiddenFromListing,
  movePath,
  Mutex,
  NameTaken,
  versionedJsonStore,
  type VersionedStore,
} from '@corvelane/storage';
import { appFolder } from '../workspace/app-folder.ts';
import { splitExtension } from '../workspace/free-names.ts';
import type { CloudTrash, CloudTrashEntry } from './cloud-side.ts';

const TRASH_FOLDER = 'trash';

const StoredTrashEntry = record({
  id: z.string(),
  originalPath: z.string(),
  /** The copy's name in the trash folder. */
  storedAs: z.string(),
  deletedAt: z.string(),
  deletedBy: z.string(),
  /** A page is kept as its text, anything else as its bytes. */
  kind: z.enum(['page', 'file']),
  /** The cloud's id of what was deleted, where the folder followed a cloud workspace. */
  resourceId: ResourceId.optional(),
  /** Where the cloud brought it back; the copy goes once the file there holds the same. */
  restoredTo: z.string().optional(),
  /** The saved live document beside the copy, which makes a restored page the same document for everybody. */
  document: z.string().optional(),
});
export type StoredTrashEntry = z.infer<typeof StoredTrashEntry>;

/** What no listing shows of a deleted folder, such as a repository's data. It comes back with the folder's first entry. */
const Remains = record({
  folder: z.string(),
  storedAs: z.string(),
  /** Nothing else went with it, so it has to be listed itself. */
  isAll: z.boolean().optional(),
  deletedAt: z.string().default(''),
  deletedBy: z.string().optional(),
});
type Remains = z.infer<typeof Remains>;

const TrashIndex = record({
  version: z.literal(1),
  entries: z.array(StoredTrashEntry),
  remains: z.array(Remains).optional(),
});
type TrashIndex = z.infer<typeof TrashIndex>;

type Change = (index: TrashIndex) => TrashIndex;

/** What one writing of the index will change. */
interface Writing {
  changes: Change[];
  written: Promise<void>;
}

interface KeptPage {
  entry: StoredTrashEntry;
  text: string;
  encoding: TextEncoding;
  document: Uint8Array | null;
}

const ID_DIGITS = 6;
const ADDED_BYTES = '--'.length + ID_DIGITS + '.ydoc'.length;
const LONGEST_EXTENSION = 50;

/** Copies of deleted pages and files, kept in the workspace's hidden folder until they are restored or emptied. */
export class Trash {
  readonly #folder: FolderStore;
  readonly #index: VersionedStore<TrashIndex>;
  #cloud: CloudTrash | null = null;
  #next: Writing | null = null;
  #parsed: { version: string | null; index: Promise<TrashIndex> } | null = null;
  readonly #joining = new Mutex();

  constructor(root: string) {
    this.#folder = new FolderStore(appFolder(root, TRASH_FOLDER));
    this.#index = versionedJsonStore({
      filePath: this.#folder.abs('index.json'),
      schema: TrashIndex,
      format: { key: 'version', version: 1 },
      fresh: () => ({ version: 1 as const, entries: [] }),
    });
  }

  /** The cloud's side of the trash, while one is served. */
  cloud(): CloudTrash | null {
    return this.#cloud;
  }

  /** Answers how to end the service. */
  serveCloud(cloud: CloudTrash): () => void {
    this.#cloud = cloud;
    return () => {
      if (this.#cloud === cloud) this.#cloud = null;
    };
  }

  put(path: string, text: string | Uint8Array, deletedBy: string, document?: Uint8Array): Promise<StoredTrashEntry> {
    return this.#add(
      { originalPath: path, deletedBy, kind: 'page' },
      (name) => this.#folder.writeNew(name, text),
      document,
    );
  }

  /** Keeps the file itself, however large it is; its old name is the caller's to remove. */
  putFile(path: string, file: string, deletedBy: string): Promise<StoredTrashEntry> {
    return this.#add({ originalPath: path, deletedBy, kind: 'file' }, (name) => this.#folder.linkIn(file, name));
  }

  /**
   * Keeps what is left of a deleted folder as it is. Copies where it cannot move, so the folder itself is the caller's to
   * remove.
   */
  async keepRemains(path: string, folder: string, by: Pick<Remains, 'isAll' | 'deletedBy'> = {}): Promise<void> {
    const left = await readdir(folder, { recursive: true, withFileTypes: true });
    if (!left.some((entry) => !entry.isDirectory() && entry.name !== '.DS_Store')) return;
    await this.#folder.mkdirp('');
    const storedAs = storedName(path, newId());
    const kept = this.#folder.abs(storedAs);
    await rename(folder, kept).catch(async (error: unknown) => {
      if (errorCode(error) !== 'EXDEV') throw error;
      await cp(folder, kept, { recursive: true, verbatimSymlinks: true, errorOnExist: true, force: false });
    });
    const remains = { ...by, folder: withoutTrailingSlash(path), storedAs, deletedAt: new Date().toISOString() };
    await this.#change((index) => ({ ...index, remains: [remains, ...(index.remains ?? [])] }));
  }

  /** The folders of which only that is kept, each by the name of its copy. */
  async listFolders(): Promise<TrashEntry[]> {
    const { entries, remains = [] } = await this.#read();
    return remains
      .filter(({ folder, isAll }) => isAll || !entries.some(({ originalPath }) => isUnderFolder(folder, originalPath)))
      .map(({ folder, storedAs, deletedAt, deletedBy }) => ({
        id: storedAs,
        originalPath: folder,
        deletedAt,
        ...(deletedBy !== undefined && { deletedBy }),
        kind: 'folder',
        held: 'device',
      }));
  }

  /** Moves such a folder to a place where nothing stands. */
  takeFolder(id: string, place: string): Promise<void> {
    return this.#joining.run(async () => {
      await movePath(this.#folder.abs(id), place);
      await this.#forgetRemains(id);
    });
  }

  async dropFolder(id: string): Promise<void> {
    await this.#folder.deleteTree(id);
    await this.#forgetRemains(id);
  }

  /** Puts back what was left of the folders that something came back to. What stands there by now stays. */
  giveBackRemains(path: string, placeOf: (folder: string) => string): Promise<void> {
    return this.#joining.run(async () => {
      const { remains = [] } = await this.#read();
      for (const { folder, storedAs } of remains.filter((kept) => isUnderFolder(kept.folder, path))) {
        if (await joinInto(this.#folder.abs(storedAs), placeOf(folder))) await this.#forgetRemains(storedAs);
      }
    });
  }

  /** Deletes for good what was left of folders of which nothing else is kept any more. A folder that is listed itself stays. */
  async dropRemains(dropped: readonly string[]): Promise<void> {
    const { entries, remains = [] } = await this.#read();
    for (const { folder, storedAs, isAll } of remains) {
      if (isAll) continue;
      const isInside = (path: string): boolean => isUnderFolder(folder, path);
      if (!dropped.some(isInside) || entries.some(({ originalPath }) => isInside(originalPath))) continue;
      await this.dropFolder(storedAs);
    }
  }

  #forgetRemains(storedAs: string): Promise<void> {
    return this.#change((index) => ({
      ...index,
      remains: index.remains?.filter((kept) => kept.storedAs !== storedAs),
    }));
  }

  /** Newest first. */
  async list(): Promise<StoredTrashEntry[]> {
    const { entries } = await this.#read();
    return entries.toSorted((a, b) => Number(a.deletedAt < b.deletedAt) - Number(a.deletedAt > b.deletedAt));
  }

  /** None when there is no such entry, or its copy is gone. */
  async read(id: string): Promise<KeptPage | null> {
    const kept = await this.readBytes(id);
    if (!kept) return null;
    const { document } = kept.entry;
    return {
      entry: kept.entry,
      text: decodeText(kept.bytes),
      encoding: encodingOf(kept.bytes),
      document: document === undefined ? null : await this.#readIfAny(document),
    };
  }

  /** Where the copy lies on this device; null when it is gone. */
  async fileOf({ storedAs }: StoredTrashEntry): Promise<string | null> {
    return (await this.#folder.exists(storedAs)) ? this.#folder.abs(storedAs) : null;
  }

  async readBytes(id: string): Promise<{ entry: StoredTrashEntry; bytes: Uint8Array } | null> {
    const { entries } = await this.#read();
    const entry = entries.find((kept) => kept.id === id);
    const bytes = entry && (await this.#readIfAny(entry.storedAs));
    return entry && bytes ? { entry, bytes } : null;
  }

  async drop(id: string): Promise<void> {
    const entry = (await this.#read()).entries.find((kept) => kept.id === id);
    if (!entry) return;
    await this.#folder.delete(entry.storedAs);
    if (entry.document !== undefined) await this.#folder.delete(entry.document);
    await this.#change((index) => ({ ...index, entries: index.entries.filter((kept) => kept.id !== id) }));
  }

  /** Notes where the cloud brought a deleted item back on this device. */
  async markRestored(resourceId: ResourceId, path: string): Promise<void> {
    await this.#index.update((index) => {
      const { entries } = index;
      const isRestored = (entry: StoredTrashEntry): boolean => entry.resourceId === resourceId;
      if (!entries.some(isRestored)) return { result: undefined };
      const marked = entries.map((entry) => (isRestored(entry) ? { ...entry, restoredTo: path } : entry));
      return { write: { ...index, entries: marked }, result: undefined };
    });
  }

  async #add(
    what: Pick<StoredTrashEntry, 'originalPath' | 'deletedBy' | 'kind'>,
    keep: (name: string) => Promise<void>,
    document?: Uint8Array,
  ): Promise<StoredTrashEntry> {
    const { id, storedAs } = await this.#underFreeName(what.originalPath, keep);
    const documentName = `${storedAs}.ydoc`;
    if (document) await this.#folder.writeAtomic(documentName, document);
    const resourceId = this.#cloud?.resourceIdOf(what.originalPath);
    const entry: StoredTrashEntry = {
      ...what,
      id,
      storedAs,
      deletedAt: new Date().toISOString(),
      ...(resourceId && { resourceId }),
      ...(document && { document: documentName }),
    };
    await this.#change((index) => ({ ...index, entries: [entry, ...index.entries] }));
    return entry;
  }

  /** The index as it is, parsed once for all who ask until it changes. */
  async #read(): Promise<TrashIndex> {
    const file = await stat(this.#folder.abs('index.json'), { bigint: true }).catch(() => null);
    const version = file && `${file.ino}:${file.mtimeNs}:${file.size}`;
    if (this.#parsed?.version === version) return this.#parsed.index;
    const parsed = { version, index: this.#index.read() };
    this.#parsed = parsed;
    try {
      return await parsed.index;
    } catch (error) {
      // The next who asks may find the disk in order again.
      if (this.#parsed === parsed) this.#parsed = null;
      throw error;
    }
  }

  /** A folder comes and goes as hundreds of entries. What changes while the index is being written waits for the next time. */
  #change(change: Change): Promise<void> {
    this.#next ??= this.#nextWriting();
    this.#next.changes.push(change);
    return this.#next.written;
  }

  #nextWriting(): Writing {
    const changes: Change[] = [];
    const begin = (): void => {
      if (this.#next?.changes === changes) this.#next = null;
    };
    const written = this.#index.update((index) => {
      begin();
      return { write: changes.reduce((now, change) => change(now), index), result: undefined };
    });
    // An index that cannot be read ends it, too.
    return { changes, written: written.finally(begin) };
  }

  async #underFreeName(path: string, keep: (name: string) => Promise<void>): Promise<{ id: string; storedAs: string }> {
    await this.#folder.mkdirp('');
    for (;;) {
      const id = newId();
      const storedAs = storedName(path, id);
      try {
        await keep(storedAs);
        return { id, storedAs };
      } catch (error) {
        // Another copy has the name, and must stay. The next id makes another one.
        if (!(error instanceof NameTaken)) throw error;
      }
    }
  }

  async #readIfAny(name: string): Promise<Uint8Array | null> {
    return this.#folder.readBinary(name).catch(() => null);
  }
}

/**
 * Moves what a folder holds into another one, where the names are free. What is hidden goes whole or not at all: half of one
 * repository's data is no use in another's. Answers whether all of it went.
 */
async function joinInto(from: string, to: string): Promise<boolean> {
  const standing = await lstat(to).catch(() => null);
  if (!standing) {
    await movePath(from, to);
    return true;
  }
  const mayJoin = standing.isDirectory() && (await lstat(from)).isDirectory() && !hiddenFromListing(basename(to));
  if (!mayJoin) return false;
  const moved: boolean[] = [];
  for (const name of await readdir(from)) moved.push(await joinInto(join(from, name), join(to, name)));
  const isEmpty = moved.every(Boolean);
  if (isEmpty) await rmdir(from);
  return isEmpty;
}

const newId = (): string => randomBytes(8).toString('hex');

/** The item's own name with part of the id, shortened where the longest names leave no room for that. */
function storedName(path: string, id: string): string {
  const { stem, extension } = splitExtension(nameAt(path));
  const end = truncateBytes(extension, LONGEST_EXTENSION);
  const room = MAX_NAME_BYTES - ADDED_BYTES - Buffer.byteLength(end);
  return `${truncateBytes(stem, room)}--${id.slice(0, ID_DIGITS)}${end}`;
}

/** An entry as the trash is listed to people. */
export const listedHere = ({ id, originalPath, deletedAt, deletedBy, kind }: StoredTrashEntry): TrashEntry => ({
  id,
  originalPath,
  deletedAt,
  deletedBy,
  kind,
  held: 'device',
});

export const listedInCloud = ({ id, originalPath, deletedAt, deletedBy, kind }: CloudTrashEntry): TrashEntry => ({
  id,
  originalPath,
  deletedAt,
  ...(deletedBy !== undefined && { deletedBy }),
  ...(kind !== undefined && { kind }),
  held: 'cloud',
});
