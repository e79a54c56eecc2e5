import type { Clock } from '../clock.ts';

interface Timer {
  at: number;
  run: () => void;
}

/** A clock that stands still until a test lets time pass. Its timers count the time that really passed. */
export class SetClock implements Clock {
  #wall: number;
  #passed = 0;
  #timers: Timer[] = [];

  constructor(at: string | number = '2026-03-02T08:00:00Z') {
    this.#wall = new Date(at).getTime();
  }

  now = (): number => this.#wall;
  get iso(): string {
    return new Date(this.#wall).toISOString();
  }

  later(ms: number, run: () => void): () => void {
    const timer = { at: this.#passed + ms, run };
    this.#timers.push(timer);
    return () => void (this.#timers = this.#timers.filter((other) => other !== timer));
  }

  /** Somebody sets the clock, or the computer sleeps. */
  jump = (ms: number): void => void (this.#wall += ms);

  /** Runs what falls due on the way, each at its moment. */
  async pass(ms: number, settle: () => Promise<unknown> = () => new Promise(setImmediate)): Promise<void> {
    const until = this.#passed + ms;
    for (;;) {
      const next = this.#timers.toSorted((a, b) => a.at - b.at)[0];
      const step = Math.min(until, next?.at ?? Infinity) - this.#passed;
      this.#passed += step;
      this.#wall += step;
      if (!next || next.at > this.#passed) break;
      this.#timers = this.#timers.filter((timer) => timer !== next);
      next.run();
      await settle();
    }
    await settle();
  }
}
