/** How long the preview of an import waits for the person. */
export const IMPORT_PREVIEW_TTL_MS = 10 * 60_000;

interface Kept<T> {
  readonly value: T;
  readonly at: number;
}

/** Keeps what was fetched for a while, so that looking at it and taking it fetch it only once. */
export class PreviewCache<T> {
  readonly #ttlMs: number;
  readonly #discard: ((value: T) => Promise<void>) | undefined;
  readonly #kept = new Map<string, Kept<T>>();

  constructor(ttlMs: number, discard?: (value: T) => Promise<void>) {
    this.#ttlMs = ttlMs;
    this.#discard = discard;
  }

  put(key: string, value: T): void {
    for (const [other, kept] of this.#kept) {
      if (this.#expired(kept) || (other === key && kept.value !== value)) this.#drop(other, kept);
    }
    this.#kept.set(key, { value, at: Date.now() });
  }

  peek(key: string): T | undefined {
    const kept = this.#kept.get(key);
    return kept && !this.#expired(kept) ? kept.value : undefined;
  }

  /** The value is the caller's from then on. */
  take(key: string): T | undefined {
    const kept = this.#kept.get(key);
    if (!kept) return undefined;
    if (this.#expired(kept)) {
      this.#drop(key, kept);
      return undefined;
    }
    this.#kept.delete(key);
    return kept.value;
  }

  #expired({ at }: Kept<T>): boolean {
    return Date.now() - at > this.#ttlMs;
  }

  #drop(key: string, { value }: Kept<T>): void {
    this.#kept.delete(key);
    this.#discard?.(value).catch((error: unknown) => {
      console.warn('an import preview could not be discarded', error);
    });
  }
}
