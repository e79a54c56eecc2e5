/** Calls its listeners at once, in the order in which they came. */
export class Emitter<T> {
  readonly #listeners = new Set<(event: T) => void>();

  /** Answers how to stop listening. */
  on(listener: (event: T) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  emit(event: T): void {
    // Listeners come and go while they are called; only those here now hear this event.
    const listening = Array.from(this.#listeners);
    for (const listener of listening) listener(event);
  }

  clear(): void {
    this.#listeners.clear();
  }
}
