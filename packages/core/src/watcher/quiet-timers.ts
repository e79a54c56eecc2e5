/** Runs work for each key once nothing has asked for that key for a while. */
export class QuietTimers {
  readonly #timers = new Map<string, NodeJS.Timeout>();
  readonly #quietMs: number;

  constructor(quietMs: number) {
    this.#quietMs = quietMs;
  }

  get size(): number {
    return this.#timers.size;
  }

  restart(key: string, work: () => void): void {
    clearTimeout(this.#timers.get(key));
    const run = (): void => {
      this.#timers.delete(key);
      work();
    };
    this.#timers.set(key, setTimeout(run, this.#quietMs));
  }

  has(key: string): boolean {
    return this.#timers.has(key);
  }

  clear(): void {
    for (const timer of this.#timers.values()) clearTimeout(timer);
    this.#timers.clear();
  }
}
