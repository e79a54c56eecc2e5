import { join } from 'node:path';
import { record, z } from '@corvelane/protocol/util/schema';
import { versionedJsonStore, type VersionedStore } from '@corvelane/storage';

const BroughtFile = record({
  formatVersion: z.literal(1),
  threads: z.array(z.string()),
  /** Those that had a run on this device, by which later ones from elsewhere are told. */
  here: z.array(z.string()).default([]),
});
type BroughtFile = z.infer<typeof BroughtFile>;

const fileIn = (desk: string): VersionedStore<BroughtFile> =>
  versionedJsonStore({
    filePath: join(desk, 'brought-threads.json'),
    schema: BroughtFile,
    format: { key: 'formatVersion', version: 1 },
    fresh: (): BroughtFile => ({ formatVersion: 1, threads: [], here: [] }),
  });

/**
 * The conversations that came with the folder from elsewhere and have had no run on this device. What they still have to
 * tell or to read may be a stranger's words, so none of them gets a turn until the person asks for one.
 */
export class BroughtConversations {
  readonly #file: VersionedStore<BroughtFile>;
  readonly #ids: Set<string>;
  readonly #here: Set<string>;

  private constructor(file: VersionedStore<BroughtFile>, { threads, here }: BroughtFile) {
    this.#file = file;
    this.#ids = new Set(threads);
    this.#here = new Set(here);
  }

  /** `there`: all that stand in a folder whose files may also come from other devices, such as by a file service. */
  static async open(desk: string, there: readonly string[] = []): Promise<BroughtConversations> {
    const file = fileIn(desk);
    const stored = await file.read();
    const here = new Set(stored.here);
    const late = there.filter((id) => !here.has(id));
    return new BroughtConversations(file, { ...stored, threads: [...stored.threads, ...late] });
  }

  /** Before anybody opens the file: all of them came from elsewhere, or all that were not said to. */
  static note(desk: string, there: readonly string[], from: 'here' | 'elsewhere'): Promise<void> {
    return fileIn(desk).update(({ threads }) => {
      const brought = from === 'elsewhere' ? [...there] : threads;
      const here = there.filter((id) => !brought.includes(id));
      return { write: { formatVersion: 1, threads: brought, here }, result: undefined };
    });
  }

  has = (threadId: string): boolean => this.#ids.has(threadId);

  /** Somebody has asked for a run there. */
  async takenUp(threadId: string): Promise<void> {
    if (!this.#ids.delete(threadId) && this.#here.has(threadId)) return;
    this.#here.add(threadId);
    await this.#file.update(() => ({
      write: { formatVersion: 1, threads: [...this.#ids], here: [...this.#here] },
      result: undefined,
    }));
  }
}
