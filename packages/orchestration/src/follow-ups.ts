/*
 * Keeps the pending follow-ups in memory and mirrors them to `follow-ups.json` in the given
 * folder. Reads such as `due` use the memory alone, while each change builds a new list and passes
 * it through `#store`, which swaps it in and then writes the file.
 */
import { join } from 'node:path';
import type { FollowUpTimers } from '@corvelane/agents';
import type { FollowUp } from '@corvelane/protocol';
import { emptyFollowUps, FollowUpsFile } from '@corvelane/protocol/model/work/follow-ups';
import { versionedJsonStore, type VersionedStore } from '@corvelane/storage';

/** The moments at which agents want to be woken in a conversation. */
export class FileFollowUps implements FollowUpTimers {
  readonly conversations = true;
  readonly #file: VersionedStore<FollowUpsFile>;
  /**
   * Replaced as a whole and not changed in place, because `#store` compares lists by identity.
   */
  #pending: readonly FollowUp[];

  private constructor(file: VersionedStore<FollowUpsFile>, { followUps }: FollowUpsFile) {
    this.#file = file;
    this.#pending = followUps;
  }

  static async open(desk: string): Promise<FileFollowUps> {
    const file = versionedJsonStore({
      filePath: join(desk, 'follow-ups.json'),
      schema: FollowUpsFile,
      format: { key: 'formatVersion', version: 1 },
      fresh: emptyFollowUps,
    });
    return new FileFollowUps(file, await file.read());
  }

  set = (followUp: FollowUp): Promise<void> => this.#store([...this.#pending, followUp]);

  async cancel({ threadId }: { threadId: string }): Promise<number> {
    const kept = this.#pending.filter((followUp) => followUp.threadId !== threadId);
    const dropped = this.#pending.length - kept.length;
    // Without a match the file is left alone and the answer is 0.
    if (dropped > 0) await this.#store(kept);
    return dropped;
  }

  async removeAll(): Promise<void> {
    if (this.#pending.length > 0) await this.#store([]);
  }

  remove = (id: string): Promise<void> => this.#store(this.#pending.filter((followUp) => followUp.id !== id));

  /** The earliest first. */
  due(now: Date): FollowUp[] {
    // A follow-up due exactly now counts. Nothing is taken out here: it is returned again until it
    // is removed.
    return this.#pending
      .filter(({ dueAt }) => Date.parse(dueAt) <= now.getTime())
      .toSorted((a, b) => Date.parse(a.dueAt) - Date.parse(b.dueAt));
  }

  async #store(followUps: readonly FollowUp[]): Promise<void> {
    // Kept for a failed write, and put back only if no later change has replaced the list
    // meanwhile, since that change would be lost.
    const before = this.#pending;
    this.#pending = followUps;
    try {
      await this.#file.update(() => ({
        write: { formatVersion: 1, followUps: [...this.#pending] },
        result: undefined,
      }));
    } catch (error) {
      // The agent is told that it will not be woken, so it must not be.
      if (this.#pending === followUps) this.#pending = before;
      throw error;
    }
  }
}
