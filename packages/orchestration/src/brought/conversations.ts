import { join } from 'node:path';
import { record, z } from '@corvelane/protocol/util/schema';
import { versionedJsonStore, type VersionedStore } from '@corvelane/storage';

const BroughtFile = record({ formatVersion: z.literal(1), threads: z.array(z.string()) });
type BroughtFile = z.infer<typeof BroughtFile>;

const fileIn = (root: string): VersionedStore<BroughtFile> =>
  versionedJsonStore({
    filePath: join(root, '.corvelane/brought-threads.json'),
    schema: BroughtFile,
    format: { key: 'formatVersion', version: 1 },
    fresh: (): BroughtFile => ({ formatVersion: 1, threads: [] }),
  });

/**
 * The conversations that came with the folder from elsewhere and have had no run on this device. What they still have to
 * tell or to read may be a stranger's words, so none of them gets a turn until the person asks for one.
 */
export class BroughtConversations {
  readonly #file: VersionedStore<BroughtFile>;
  readonly #ids: Set<string>;

  private constructor(file: VersionedStore<BroughtFile>, { threads }: BroughtFile) {
    this.#file = file;
    this.#ids = new Set(threads);
  }

  static async open(root: string): Promise<BroughtConversations> {
    const file = fileIn(root);
    return new BroughtConversations(file, await file.read());
  }

  /** Before anybody opens the file. */
  static note(root: string, threads: string[]): Promise<void> {
    return fileIn(root).update((before) => {
      const isNews = threads.length > 0 || before.threads.length > 0;
      return { ...(isNews && { write: { formatVersion: 1 as const, threads } }), result: undefined };
    });
  }

  has = (threadId: string): boolean => this.#ids.has(threadId);

  /** Somebody has asked for a run there. */
  async takenUp(threadId: string): Promise<void> {
    if (!this.#ids.delete(threadId)) return;
    await this.#file.update(() => ({ write: { formatVersion: 1, threads: [...this.#ids] }, result: undefined }));
  }
}
