import { stat } from 'node:fs/promises';
import { codeOf } from '@corvelane/storage';

interface Rows {
  stamp: string;
  values: WeakMap<object, unknown>;
}

/** File clocks are coarse: a file this young may change again without a visible trace. */
const SETTLED_MS = 100;

/**
 * Keeps what was made of a file for as long as the file stays the same. Lists over all conversations are asked for
 * after every change, and reading every transcript again each time would take seconds in a large workspace.
 */
export class FileRows {
  readonly #files = new Map<string, Rows>();

  /** `maker` tells the values of one file apart. Null: there is no such file. */
  async get<T>(path: string, maker: object, make: () => Promise<T>): Promise<T | null> {
    const found = await stat(path, { bigint: true }).catch((error: unknown) => {
      if (codeOf(error) === 'ENOENT') return null;
      throw error;
    });
    if (!found) {
      this.#files.delete(path);
      return null;
    }
    const stamp = [found.ino, found.size, found.mtimeNs].join(':');
    const kept = this.#files.get(path);
    const rows = kept?.stamp === stamp ? kept : { stamp, values: new WeakMap<object, unknown>() };
    if (rows.values.has(maker)) return rows.values.get(maker) as T;
    const value = await make();
    if (Date.now() - Number(found.mtimeMs) > SETTLED_MS) {
      rows.values.set(maker, value);
      this.#files.set(path, rows);
    }
    return value;
  }
}
