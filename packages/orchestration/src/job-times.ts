/*
 * Remembers for each job key when it last fired, where its cron counts from and which time it
 * missed, and stores this in `jobs-state.json`. The getters read from memory; the changes build a
 * new record and go through `#store`, which updates memory before it writes the file.
 */
import { join } from 'node:path';
import { type JobState, ownEntry } from '@corvelane/protocol';
import { emptyJobsState, JobsStateFile } from '@corvelane/protocol/model/work/jobs';
import { versionedJsonStore, type VersionedStore } from '@corvelane/storage';

export const routineKey = (agentId: string): string => `routine:${agentId}`;

/** When each scheduled job of this device last ran. A task's key is its page's path. */
export class FileJobsState {
  readonly #file: VersionedStore<JobsStateFile>;
  #jobs: Readonly<Record<string, JobState>>;

  private constructor(file: VersionedStore<JobsStateFile>, { jobs }: JobsStateFile) {
    this.#file = file;
    this.#jobs = jobs;
  }

  static async open(desk: string): Promise<FileJobsState> {
    const file = versionedJsonStore({
      filePath: join(desk, 'jobs-state.json'),
      schema: JobsStateFile,
      format: { key: 'formatVersion', version: 3 },
      fresh: emptyJobsState,
    });
    return new FileJobsState(file, await file.read());
  }

  /**
   * An unknown key reads as an empty state, so the getters below answer null for it; `has` tells
   * it from a key stored with no times.
   */
  #of = (key: string): JobState => ownEntry(this.#jobs, key) ?? {};
  has = (key: string): boolean => ownEntry(this.#jobs, key) !== undefined;
  keys = (): string[] => Object.keys(this.#jobs);
  cronAnchor = (key: string): string | null => this.#of(key).cronAnchor ?? null;
  lastFiredAt = (key: string): string | null => this.#of(key).lastFiredAt ?? null;
  missedAt = (key: string): string | null => this.#of(key).missedAt ?? null;

  /** The next time counts from here; what was missed stays missed. */
  armCron = (key: string, at: string): Promise<void> => this.#set(key, { ...this.#of(key), cronAnchor: at });

  /**
   * Builds the state anew, so a `missedAt` is dropped once the job fires. With an anchor of 08:00
   * and a firing at 09:30, `movesCron` sets the anchor to 09:30; otherwise it stays at 08:00.
   */
  stampFire(key: string, at: string, { movesCron }: { movesCron: boolean }): Promise<void> {
    const { cronAnchor } = this.#of(key);
    const anchor = movesCron ? at : cronAnchor;
    return this.#set(key, { lastFiredAt: at, ...(anchor !== undefined && { cronAnchor: anchor }) });
  }

  /**
   * `due` is the time that was missed, while counting goes on from `at`, so the same time is not
   * found due again.
   */
  markMissed = (key: string, due: string, at: string): Promise<void> =>
    this.#set(key, { ...this.#of(key), cronAnchor: at, missedAt: due });

  /**
   * Unlike `armCron`, this forgets a missed time; only the last firing is carried over.
   */
  countFrom(key: string, at: string): Promise<void> {
    const { lastFiredAt } = this.#of(key);
    return this.#set(key, { cronAnchor: at, ...(lastFiredAt !== undefined && { lastFiredAt }) });
  }

  /** For a page that has another name now. */
  async move(from: string, to: string): Promise<void> {
    if (!this.has(from)) return;
    const { [from]: moved = {}, ...others } = this.#jobs;
    // A state already stored under the new key is replaced by the moved one.
    await this.#store({ ...others, [to]: moved });
  }

  async forget(...keys: string[]): Promise<void> {
    // Unknown keys cause no write.
    if (!keys.some(this.has)) return;
    await this.#store(Object.fromEntries(Object.entries(this.#jobs).filter(([key]) => !keys.includes(key))));
  }

  #set = (key: string, state: JobState): Promise<void> => this.#store({ ...this.#jobs, [key]: state });

  /** What could not be written holds all the same, and goes to the disk with the next change. */
  async #store(jobs: Readonly<Record<string, JobState>>): Promise<void> {
    this.#jobs = jobs;
    try {
      // The callback reads the field when it runs, so a delayed write takes the newest record.
      await this.#file.update(() => ({ write: { formatVersion: 3, jobs: this.#jobs }, result: undefined }));
    } catch (error) {
      // Not thrown on, so callers that await a change carry on after a failed write.
      console.error('this machine could not store when your scheduled work last ran', error);
    }
  }
}
