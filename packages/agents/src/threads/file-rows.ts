import { statSync } from 'node:fs';

interface Rows {
  stamp: string;
  values: WeakMap<object, unknown>;
}

/** File clocks are coarse: a file this young may change again without a visible trace. */
const SETTLED_MS = 100;

/** A list over thousands of conversations would otherwise open all their files at once, which no system allows. */
const MOST_OPEN = 32;

/**
 * Keeps what was made of a file for as long as the file stays the same. Lists over all conversations are asked for
 * after every change, and reading every transcript again each time would take seconds in a large workspace.
 */
export class FileRows {
  readonly #files = new Map<string, Rows>();
  readonly #waiting: (() => void)[] = [];
  #open = 0;

  /** `maker` tells the values of one file apart. Null: there is no such file. */
  async get<T>(path: string, maker: object, make: () => Promise<T>): Promise<T | null> {
    // With thousands of files, waiting for each look would take ten times as long as the looks.
    const found = statSync(path, { bigint: true, throwIfNoEntry: false });
    if (!found) {
      this.#files.delete(path);
      return null;
    }
    const stamp = [found.ino, found.size, found.mtimeNs].join(':');
    const kept = this.#files.get(path);
    const rows = kept?.stamp === stamp ? kept : { stamp, values: new WeakMap<object, unknown>() };
    if (rows.values.has(maker)) return rows.values.get(maker) as T;
    const value = await this.#inTurn(make);
    if (Date.now() - Number(found.mtimeMs) > SETTLED_MS) {
      rows.values.set(maker, value);
      this.#files.set(path, rows);
    }
    return value;
  }

  async #inTurn<T>(make: () => Promise<T>): Promise<T> {
    if (this.#open === MOST_OPEN) await new Promise<void>((resolve) => void this.#waiting.push(resolve));
    else this.#open += 1;
    try {
      return await make();
    } finally {
      const next = this.#waiting.shift();
      if (next) next();
      else this.#open -= 1;
    }
  }
}
