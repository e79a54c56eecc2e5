import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises';

const AT_ONCE = 16;
/** One that waits for a lock, or for one that comes after it, holds up the rest no longer than this. */
const PATIENCE_MS = 200;

/** Begins work in the order in which it came, a little at a time: thousands at once would stand before every request. */
export class Backlog {
  readonly #waiting: (() => Promise<void>)[] = [];
  #isAtWork = false;

  /** The work reports its own failures. */
  add(work: () => Promise<void>): void {
    this.#waiting.push(work);
    if (!this.#isAtWork) void this.#workOff();
  }

  clear(): void {
    this.#waiting.length = 0;
  }

  async #workOff(): Promise<void> {
    this.#isAtWork = true;
    while (this.#waiting.length > 0) {
      const begun = this.#waiting.splice(0, AT_ONCE).map((work) => work());
      await Promise.race([Promise.allSettled(begun), pause(PATIENCE_MS, undefined, { ref: false })]);
      await nextTurn();
    }
    this.#isAtWork = false;
  }
}
