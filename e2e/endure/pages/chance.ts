/** The same choices for the same seed. */
export class Chance {
  #state: number;

  constructor(seed: number) {
    // A state of zero would stay zero through all shifts, so seed 0 starts from 1.
    this.#state = (seed * 2_654_435_761) >>> 0 || 1;
    for (let skipped = 0; skipped < 5; skipped++) this.next();
  }

  next(): number {
    let x = this.#state;
    x ^= x << 13;
    x ^= (x >>> 0) >>> 17;
    x ^= x << 5;
    this.#state = x >>> 0;
    // Below 1, so `under(limit)` stays below its limit.
    return this.#state / 2 ** 32;
  }

  under = (limit: number): number => Math.floor(this.next() * limit);
  one = <T>(list: readonly T[]): T => list[this.under(list.length)]!;
}
