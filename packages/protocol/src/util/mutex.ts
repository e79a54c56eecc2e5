/** Runs one piece of asynchronous work at a time, in the order in which they asked. Not re-entrant. */
export class Mutex {
  #last: Promise<unknown> = Promise.resolve();

  run<T>(work: () => Promise<T> | T): Promise<T> {
    const turn = this.#last.then(work);
    this.#last = turn.catch(() => undefined);
    return turn;
  }
}

export interface KeyedMutex {
  /** Runs the work while no other work holds the same key. */
  run<T>(key: string, work: () => Promise<T> | T): Promise<T>;
  /** Whether work that asked for this key now would have to wait. */
  isHeld(key: string): boolean;
}

export function keyedMutex(): KeyedMutex {
  const entries = new Map<string, { lock: Mutex; users: number }>();
  return {
    isHeld: (key) => entries.has(key),
    async run(key, work) {
      const entry = entries.get(key) ?? { lock: new Mutex(), users: 0 };
      entries.set(key, entry);
      entry.users += 1;
      try {
        return await entry.lock.run(work);
      } finally {
        entry.users -= 1;
        if (entry.users === 0) entries.delete(key);
      }
    },
  };
}
