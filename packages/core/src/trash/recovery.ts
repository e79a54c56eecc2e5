/*
 * Keeps content that cloud sync set aside, one folder per entry below the app's folder in the
 * workspace. An entry consists of the content, stored under a path laid out like the workspace,
 * and an origin file that says where it came from and why. Writing the origin completes an entry;
 * listing and reading start from it and need its path to find the content. Ids serve as folder
 * names and are checked before a caller's id reaches the disk.
 */
import {
  errorCode,
  parentPathOf,
  strictRecord,
  TEAM_SCHEME,
  TimeOrderedUuid,
  toDiskPath,
  USER_SCHEME,
  z,
  type PathLayout,
} from '@corvelane/protocol';
import { AttentionReason } from '@corvelane/protocol/model/cloud/attention-reasons';
import { uuidV7 } from '@corvelane/protocol/util/uuid';
import { FileStore } from '@corvelane/storage/file-store';
import { FolderStore } from '@corvelane/storage/folder-store';
import { parseJsonAs } from '@corvelane/storage/json-file';
import { APP_DIR, appFolder } from '../workspace/app-folder.ts';

const RECOVERY_FOLDER = 'recovery';
const RECOVERY_DIR = `${APP_DIR}/${RECOVERY_FOLDER}`;
const ORIGIN_FILE = 'origin.json';
/**
 * Used both for storing the content and for spelling candidatePath. The two must agree, or an
 * entry would point to a place where its content is not.
 */
const RECOVERY_LAYOUT: PathLayout = new Map([
  ['', 'Data'],
  [TEAM_SCHEME, 'Team'],
  [USER_SCHEME, 'Personal'],
]);

/** Where content came from that cloud sync had to set aside, and why. */
const RecoveryOrigin = strictRecord({
  version: z.literal(1),
  path: z.string(),
  at: z.string(),
  reason: AttentionReason.exclude(['refused', 'file_in_use']),
  resourceId: z.string().optional(),
  /** The version that this device's content was based on, and the cloud's current one. */
  baseVersion: z.int().optional(),
  headVersion: z.int().nullable().optional(),
  size: z.int().optional(),
  checksum: z.string().optional(),
});
export type RecoveryOrigin = z.infer<typeof RecoveryOrigin>;
/**
 * put fills in the three omitted fields itself.
 */
type RecoveryDetails = Omit<RecoveryOrigin, 'version' | 'path' | 'at'>;

/** A file that may be too large to be read as a whole. */
interface CopyOf {
  file: string;
}

export interface RecoveryEntry {
  id: string;
  origin: RecoveryOrigin;
  /** Relative to the workspace's folder. */
  candidatePath: string;
}

export class RecoveryEntryMissing extends Error {
  override readonly name = 'RecoveryEntryMissing';
  readonly id: string;
  constructor(id: string) {
    super(`no recovery entry ${id}`);
    this.id = id;
  }
}

/**
 * An id becomes part of a path, so something like `../x` has to be refused before it is read from
 * or deleted.
 */
const isEntryId = (id: string): boolean => TimeOrderedUuid.safeParse(id).success;

/** This device's versions of pages and files that cloud sync had to set aside, until the person decides about them. */
export class Recovery {
  readonly #folder: FolderStore;
  /**
   * Folder names already complained about, so that repeated listings by one instance log each of
   * them once.
   */
  readonly #reported = new Set<string>();

  constructor(root: string) {
    this.#folder = recoveryFolder(root);
  }

  async put(path: string, content: string | Uint8Array | CopyOf, details: RecoveryDetails): Promise<string> {
    // This kind of id begins with its time, which is why sorting the names in list puts the oldest
    // first.
    const id = uuidV7();
    // Parsed before anything is written, so details that break the schema throw without leaving a
    // folder behind. The spread comes first, which keeps details from overriding the version, path
    // or time.
    const origin = RecoveryOrigin.parse({ ...details, version: 1, path, at: new Date().toISOString() });
    const candidates = this.#candidates(id);
    if (typeof content === 'string' || content instanceof Uint8Array) await candidates.writeAtomic(path, content);
    else {
      await candidates.mkdirp(parentPathOf(path));
      await candidates.copyIn(content.file, path);
    }
    // Last, so that an entry is listed only when its content is there.
    await this.#folder.writeAtomic(`${id}/${ORIGIN_FILE}`, JSON.stringify(origin));
    return id;
  }

  /** Oldest first. */
  async list(): Promise<RecoveryEntry[]> {
    // Sorted before the entries are read, because Promise.all keeps this order and the loop below
    // pairs `found[at]` with its name by index.
    const names = (await this.#folder.readDir()).map(({ path }) => path).toSorted();
    const found = await Promise.all(names.map((name) => this.entry(name)));
    for (const [at, name] of names.entries()) {
      if (found[at] || this.#reported.has(name)) continue;
      this.#reported.add(name);
      console.error(`${RECOVERY_DIR}/${name} holds no recovery entry this app can read; left in place`);
    }
    return found.filter((entry) => entry !== null);
  }

  async entry(id: string): Promise<RecoveryEntry | null> {
    if (!isEntryId(id)) return null;
    // A missing or unreadable origin file becomes empty text, which is not valid JSON, so the
    // answer is null instead of an exception.
    const text = await this.#folder.read(`${id}/${ORIGIN_FILE}`).catch(() => '');
    const origin = parseJsonAs(text, RecoveryOrigin);
    if (!origin.ok) return null;
    const candidatePath = `${RECOVERY_DIR}/${id}/${toDiskPath(origin.value.path, RECOVERY_LAYOUT)}`;
    return { id, origin: origin.value, candidatePath };
  }

  async readText(id: string): Promise<string> {
    return Buffer.from(await this.readBytes(id)).toString('utf8');
  }

  async readBytes(id: string): Promise<Uint8Array> {
    const { origin } = await this.#known(id);
    return this.#candidates(id)
      .readBinary(origin.path)
      .catch((error: unknown) => {
        // The origin can be there while the content is gone. Callers then get the same error as
        // for an unknown id, and other failures pass through unchanged.
        throw errorCode(error) === 'ENOENT' ? new RecoveryEntryMissing(id) : error;
      });
  }

  async relativePath(id: string): Promise<string> {
    return (await this.#known(id)).candidatePath;
  }

  async remove(id: string): Promise<void> {
    // Only the id's form is checked, so an entry whose origin can no longer be read can still be
    // removed.
    if (!isEntryId(id)) throw new RecoveryEntryMissing(id);
    await this.#folder.deleteTree(id);
  }

  async #known(id: string): Promise<RecoveryEntry> {
    const entry = await this.entry(id);
    if (!entry) throw new RecoveryEntryMissing(id);
    return entry;
  }

  /**
   * Rooted in the entry's own folder, so the same workspace path can be set aside many times
   * without one copy overwriting another.
   */
  #candidates(id: string): FileStore {
    return new FileStore(this.#folder.abs(id), { layout: RECOVERY_LAYOUT });
  }
}

const recoveryFolder = (root: string): FolderStore => new FolderStore(appFolder(root, RECOVERY_FOLDER));

/** The file behind a path below the recovery folder, which no other path leads to. */
export function recoveryTarget(root: string, path: string): string | null {
  // The closing slash matters: without it, a sibling folder whose name merely starts with
  // `recovery` would match as well.
  const prefix = `${RECOVERY_DIR}/`;
  return path.startsWith(prefix) ? recoveryFolder(root).abs(path.slice(prefix.length)) : null;
}
