import type { z } from '@corvelane/protocol';
import { Mutex } from '@corvelane/protocol/util/mutex';
import { writeFileAtomic } from './atomic-write.ts';
import { quarantineFile, readFileIfPresent } from './guarded-read.ts';
import type { Parsed } from './json-file.ts';
import { parseStoredJson, storedVersionOf, type StoredFormat } from './stored-format.ts';

class InvalidStoreFileError extends Error {
  override readonly name = 'InvalidStoreFileError';
  readonly code = 'invalid_store_file';
  readonly filePath: string;
  readonly issues: readonly { message: string }[];
  constructor(filePath: string, issues: readonly { message: string }[]) {
    super(`invalid ${filePath}: ${issues.map((issue) => issue.message).join('; ')}`);
    this.filePath = filePath;
    this.issues = issues;
  }
}

interface StoreOptions<T> {
  filePath: string;
  schema: z.ZodType<T>;
  format: StoredFormat;
  /** A new document at the current version, used while there is no usable file. */
  fresh: () => T;
}

/** What a change gives back: the document to store, if any, and a value for the caller. */
interface Outcome<T, R> {
  write?: T;
  result: R;
}

export interface VersionedStore<T> {
  read(): Promise<T>;
  /** Reads, changes and writes while no other update of this store runs. */
  update<R>(change: (document: T) => Outcome<T, R> | Promise<Outcome<T, R>>): Promise<R>;
}

/** One small JSON document on disk. A file that cannot be used is set aside, one from a newer version refused. */
export function versionedJsonStore<T>({ filePath, schema, format, fresh }: StoreOptions<T>): VersionedStore<T> {
  if (storedVersionOf(fresh(), format.key) !== format.version) {
    throw new Error(`${filePath}: a fresh document is not at version ${format.version}`);
  }
  const lock = new Mutex();

  async function stored(): Promise<Parsed<T>> {
    const bytes = await readFileIfPresent(filePath);
    return bytes ? parseStoredJson(filePath, bytes.toString('utf8'), schema, format) : { ok: true, value: fresh() };
  }

  async function storedOrSetAside(): Promise<T> {
    const current = await stored();
    if (current.ok) return current.value;
    await quarantineFile(filePath);
    return fresh();
  }

  return {
    async read() {
      const current = await stored();
      // Only under the lock, and after another look: an update may have replaced the bad file by a good one.
      return current.ok ? current.value : lock.run(storedOrSetAside);
    },
    update: (change) =>
      lock.run(async () => {
        const { write, result } = await change(await storedOrSetAside());
        if (write !== undefined) {
          const checked = schema.safeParse(write);
          if (!checked.success) throw new InvalidStoreFileError(filePath, checked.error.issues);
          await writeFileAtomic(filePath, `${JSON.stringify(checked.data, null, 2)}\n`);
        }
        return result;
      }),
  };
}
