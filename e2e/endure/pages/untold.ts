import { setTimeout as pause } from 'node:timers/promises';
import { awakeMs } from './awake.ts';

/** A text that is in no file for longer than this has a sentence that says why. */
const TOLD_MS = 2500;
const LOOK_MS = 250;

/** Watches for words that somebody sees, that are in no file, and of which nothing is said. */
export class Untold {
  /** Since when, and how late the machine was meanwhile. */
  readonly #since = new Map<string, { from: number; lateMs: number }>();
  readonly #faults = new Set<string>();
  readonly #end = new AbortController();
  readonly #done: Promise<void>;

  constructor(look: () => Promise<Iterable<string>>) {
    this.#done = this.#watch(look);
  }

  async end(): Promise<string[]> {
    this.#end.abort();
    await this.#done;
    return [...this.#faults];
  }

  async #watch(look: () => Promise<Iterable<string>>): Promise<void> {
    for (; !this.#end.signal.aborted; await pause(LOOK_MS)) {
      const from = awakeMs();
      // A window that is loaded anew shows nothing.
      const untold = new Set(await look().catch(() => []));
      const lateMs = awakeMs() - from;
      for (const word of this.#since.keys()) if (!untold.has(word)) this.#since.delete(word);
      for (const word of untold) {
        const known = this.#since.get(word) ?? { from, lateMs: 0 };
        known.lateMs += lateMs;
        this.#since.set(word, known);
        if (from - known.from > TOLD_MS + 2 * known.lateMs) this.#faults.add(`${word} is in no file for long, untold`);
      }
    }
  }
}
