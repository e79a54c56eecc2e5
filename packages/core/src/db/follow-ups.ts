import { isBusyOrFull } from './migrations.ts';

const AGAIN_MS = 5000;

/**
 * What a database is told of work that is done already, such as a text that stands in its file. The work has not failed
 * when the database is locked or full: it hears of it a little later, and of all things in their order.
 */
export class FollowUps {
  readonly #waiting: { what: string; tell: () => void }[] = [];
  #timer: NodeJS.Timeout | null = null;

  add(what: string, tell: () => void): void {
    this.#waiting.push({ what, tell });
    if (!this.#timer) this.catchUp();
  }

  /** Tells what waits, as far as the database takes it. */
  catchUp(): void {
    if (this.#timer) clearTimeout(this.#timer);
    this.#timer = null;
    for (let next = this.#waiting[0]; next; next = this.#waiting[0]) {
      try {
        next.tell();
      } catch (error) {
        console.error(`${next.what} could not be written`, error);
        if (isBusyOrFull(error)) {
          this.#timer = setTimeout(() => this.catchUp(), AGAIN_MS).unref();
          return;
        }
      }
      this.#waiting.shift();
    }
  }
}
