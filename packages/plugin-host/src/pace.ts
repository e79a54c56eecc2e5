/** Lets work through in small groups, and no more of it than so much a second. */
export class Pace {
  readonly #costMs: number;
  readonly #groupMs: number;
  /** When all the work that was let through is paid for. */
  #paidAt = 0;

  constructor(perSecond: number, group: number) {
    this.#costMs = 1000 / perSecond;
    this.#groupMs = this.#costMs * group;
  }

  /** In how many milliseconds there is room for more. */
  get wait(): number {
    return Math.max(0, this.#paidAt - this.#groupMs - performance.now());
  }

  pay(weight = 1): void {
    this.#paidAt = Math.max(this.#paidAt, performance.now()) + weight * this.#costMs;
  }
}
