/** Ends a subscription. */
export type Stop = () => void;

/** Those who want to hear of one thing. */
export class Listeners<A extends unknown[] = []> {
  readonly #all = new Set<{ hear: (...args: A) => void }>();

  add(hear: (...args: A) => void): Stop {
    const entry = { hear };
    this.#all.add(entry);
    return () => this.#all.delete(entry);
  }

  tell(...args: A): void {
    for (const { hear } of Array.from(this.#all)) hear(...args);
  }

  get none(): boolean {
    return this.#all.size === 0;
  }
}
