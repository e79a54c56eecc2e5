/**
 * Calls its listeners at once, in the order in which they came. One that fails is logged, and harms neither the others
 * nor whoever tells them.
 */
export class Emitter<T = void> {
  readonly #listeners = new Set<{ hear: (event: T) => void }>();
  readonly #failure: string;

  /** What the log says when a listener fails. */
  constructor(failure = 'a listener failed') {
    this.#failure = failure;
  }

  /** Answers how to stop listening. */
  readonly on = (hear: (event: T) => void): (() => void) => {
    const entry = { hear };
    this.#listeners.add(entry);
    return () => void this.#listeners.delete(entry);
  };

  emit(event: T): void {
    // Listeners come and go while they are called; only those here now hear this event.
    for (const { hear } of Array.from(this.#listeners)) {
      try {
        hear(event);
      } catch (error) {
        console.error(this.#failure, error);
      }
    }
  }

  get isHeard(): boolean {
    return this.#listeners.size > 0;
  }

  clear(): void {
    this.#listeners.clear();
  }
}
