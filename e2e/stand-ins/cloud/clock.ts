/** The cloud's own time. No two of its instants are equal, so that times tell what came first. */
export class Clock {
  #ahead = 0;
  #last = 0;

  now(): Date {
    this.#last = Math.max(this.#last + 1, Date.now() + this.#ahead);
    return new Date(this.#last);
  }

  instant(): string {
    return this.now().toISOString();
  }

  in(milliseconds: number): string {
    return new Date(this.now().getTime() + milliseconds).toISOString();
  }

  isPast(instant: string): boolean {
    return Date.parse(instant) <= Date.now() + this.#ahead;
  }

  /** Lets whatever ends at a certain time end sooner: addresses, uploads, leases. */
  advance(milliseconds: number): void {
    this.#ahead += milliseconds;
  }
}
