/*
 * Keeps occurrences as JSON files in one folder, with an index in memory by id, by task and by
 * whether they are live. The first call that needs the index reads the whole folder, and later
 * ones answer from memory. A change runs under a lock for its id and reaches the file before the
 * index, so the index does not show what failed to be written.
 */
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode, SAFE_ID, type Occurrence as Record } from '@corvelane/protocol';
import { Occurrence } from '@corvelane/protocol/model/work/occurrences';
import { keyedMutex, parseJsonAs, readFileIfPresent, writeFileAtomic } from '@corvelane/storage';

const EXTENSION = '.json';
/** Thousands of files opened at once would hold up everything else that reads. */
const READ_AT_ONCE = 32;

export const isLive = ({ status }: Pick<Record, 'status'>): boolean => status === 'running' || status === 'waiting';

/**
 * Comparing the strings orders them by time as long as all are ISO times of one format. Equal
 * starts keep the order they had.
 */
const newestFirst = (a: Record, b: Record): number =>
  a.startedAt === b.startedAt ? 0 : a.startedAt < b.startedAt ? 1 : -1;

/**
 * The occurrences of this device, a file each. Nobody else writes there, so they are read once and then known; what was
 * long over costs nobody anything. Records never change: each change makes a new one.
 */
export class FileOccurrenceStore {
  readonly #folder: string;
  readonly #locks = keyedMutex();
  readonly #byId = new Map<string, Record>();
  readonly #byTask = new Map<string, Set<string>>();
  readonly #live = new Set<string>();
  /**
   * The promise is kept rather than a flag, so calls that come during the first reading wait for
   * that same one.
   */
  #read: Promise<void> | null = null;

  constructor(desk: string) {
    this.#folder = join(desk, 'occurrences');
  }

  /**
   * Answers the very object of the index, not a copy, so a caller must not change it.
   */
  async read(id: string): Promise<Record | null> {
    checked(id);
    await this.#known();
    return this.#byId.get(id) ?? null;
  }

  async write(occurrence: Record): Promise<void> {
    checked(occurrence.id);
    await this.#known();
    await this.#locks.run(occurrence.id, () => this.#store(occurrence));
  }

  /** Null when there is none. A change that fails, or answers null, writes nothing. */
  async update(id: string, change: (occurrence: Record) => Record | null): Promise<Record | null> {
    checked(id);
    await this.#known();
    // The record is looked up inside the lock, so of two updates to one id the second starts from
    // what the first stored.
    return this.#locks.run(id, async () => {
      const found = this.#byId.get(id);
      const changed = found ? change(found) : null;
      if (changed) await this.#store(changed);
      return changed;
    });
  }

  /** The newest first. */
  async list({ taskId, limit }: { taskId?: string | undefined; limit?: number | undefined } = {}): Promise<Record[]> {
    await this.#known();
    // For a task without occurrences the lookup gives undefined, which #of takes as an empty list.
    const found = taskId === undefined ? [...this.#byId.values()] : this.#of(this.#byTask.get(taskId));
    // Without a limit slice returns everything; a limit of 0 returns nothing.
    return found.toSorted(newestFirst).slice(0, limit);
  }

  async live(): Promise<Record[]> {
    await this.#known();
    return this.#of(this.#live).toSorted(newestFirst);
  }

  async remove(id: string): Promise<void> {
    await this.#locks.run(checked(id), async () => {
      // With force a file that is already gone is no error.
      await rm(this.#path(id), { force: true });
      this.#forget(id);
    });
  }

  #path = (id: string): string => join(this.#folder, `${id}${EXTENSION}`);
  /**
   * Each id in the task and live sets is also in #byId, because #note and #forget change them
   * together.
   */
  #of = (ids: Iterable<string> = []): Record[] => Array.from(ids, (id) => this.#byId.get(id)!);

  /**
   * If the write throws, #note is not reached and the index still holds the former record.
   */
  async #store(occurrence: Record): Promise<void> {
    await writeFileAtomic(this.#path(occurrence.id), `${JSON.stringify(occurrence, null, 2)}\n`);
    this.#note(occurrence);
  }

  #note(occurrence: Record): void {
    const { id, taskId } = occurrence;
    this.#byId.set(id, occurrence);
    this.#byTask.set(taskId, (this.#byTask.get(taskId) ?? new Set()).add(id));
    // A record that goes from running to done leaves the live set here.
    if (isLive(occurrence)) this.#live.add(id);
    else this.#live.delete(id);
  }

  #forget(id: string): void {
    const taskId = this.#byId.get(id)?.taskId ?? '';
    this.#byTask.get(taskId)?.delete(id);
    // Empty sets are dropped, so tasks without occurrences do not pile up in the map.
    if (this.#byTask.get(taskId)?.size === 0) this.#byTask.delete(taskId);
    this.#byId.delete(id);
    this.#live.delete(id);
  }

  #known(): Promise<void> {
    this.#read ??= this.#readAll().catch((error: unknown) => {
      // Without this reset one failed reading would be answered to every later call; now the next
      // call reads again.
      this.#read = null;
      throw error;
    });
    return this.#read;
  }

  async #readAll(): Promise<void> {
    const names = await readdir(this.#folder).catch((error: unknown) => {
      // No folder yet means no occurrences. Any other error must surface, or the store would look
      // empty.
      if (errorCode(error) === 'ENOENT') return [];
      throw error;
    });
    const ids = names.filter((name) => name.endsWith(EXTENSION)).map((name) => name.slice(0, -EXTENSION.length));
    // One iterator is shared by all the readers, so each file is taken once by whichever is free.
    // With 3 files and 32 readers, 29 find nothing and finish.
    const next = ids.filter((id) => SAFE_ID.test(id)).values();
    const readOn = async (): Promise<void> => {
      for (const id of next) {
        const bytes = await readFileIfPresent(this.#path(id));
        // The id inside must also equal the file's name, since later writes and removals build the
        // path from the id.
        const parsed = bytes && parseJsonAs(bytes.toString('utf8'), Occurrence);
        // A damaged one hides only itself.
        if (parsed && parsed.ok && parsed.value.id === id) this.#note(parsed.value);
      }
    };
    await Promise.all(Array.from({ length: READ_AT_ONCE }, readOn));
  }
}

/**
 * The id becomes part of a file path, so it is tested before one is built. It is returned for use
 * within an expression.
 */
function checked(id: string): string {
  if (!SAFE_ID.test(id)) throw new Error(`bad occurrence id: ${id}`);
  return id;
}
