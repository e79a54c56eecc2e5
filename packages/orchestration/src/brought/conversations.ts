import { join } from 'node:path';
import { record, z } from '@corvelane/protocol/util/schema';
import { parseJsonAs, readFileIfPresent, versionedJsonStore, type VersionedStore } from '@corvelane/storage';

const NAME = 'brought-threads.json';

const BroughtFile = record({
  formatVersion: z.literal(1),
  /** They stood in the folder when this device first opened it. */
  threads: z.array(z.string()),
  /** Other ones' that had a run on this device since. */
  here: z.array(z.string()).default([]),
});
type BroughtFile = z.infer<typeof BroughtFile>;

const fileIn = (desk: string): VersionedStore<BroughtFile> =>
  versionedJsonStore({
    filePath: join(desk, NAME),
    schema: BroughtFile,
    format: { key: 'formatVersion', version: 1 },
    fresh: (): BroughtFile => ({ formatVersion: 1, threads: [], here: [] }),
  });

/** Nothing is set aside there: a file service may not have brought all of it yet. */
async function takenUpOn(desk: string): Promise<string[]> {
  const bytes = await readFileIfPresent(join(desk, NAME));
  const read = parseJsonAs(bytes?.toString('utf8') ?? '', BroughtFile);
  return read.ok ? read.value.here : [];
}

/**
 * The conversations that came with the folder from elsewhere and have had no run on this device. What they still have to
 * tell or to read may be a stranger's words, so none of them gets a turn until the person asks for one.
 */
export class BroughtConversations {
  readonly #file: VersionedStore<BroughtFile>;
  readonly #isOthers: (threadId: string) => boolean;
  readonly #here: Set<string>;

  private constructor(file: VersionedStore<BroughtFile>, here: string[], isOthers: (threadId: string) => boolean) {
    this.#file = file;
    this.#here = new Set(here);
    this.#isOthers = isOthers;
  }

  /**
   * `others`: the desks of devices whose conversations a file service may bring at any time. "any": every conversation may
   * come from elsewhere.
   */
  static async open(desk: string, others: readonly string[] | 'any' = []): Promise<BroughtConversations> {
    const file = fileIn(desk);
    const { threads, here } = await file.read();
    if (others === 'any') return new BroughtConversations(file, here, () => true);
    const theirs = new Set([threads, ...(await Promise.all(others.map(takenUpOn)))].flat());
    return new BroughtConversations(file, here, (threadId) => theirs.has(threadId));
  }

  /** Before anybody opens the file: these came from elsewhere. */
  static async note(desk: string, threads: string[]): Promise<void> {
    if (threads.length === 0) return;
    await fileIn(desk).update(() => ({ write: { formatVersion: 1, threads, here: [] }, result: undefined }));
  }

  has = (threadId: string): boolean => this.#isOthers(threadId) && !this.#here.has(threadId);

  /** Somebody has asked for a run there. */
  async takenUp(threadId: string): Promise<void> {
    if (!this.has(threadId)) return;
    this.#here.add(threadId);
    await this.#file.update((held) => ({ write: { ...held, here: [...this.#here] }, result: undefined }));
  }
}
