import { vi } from 'vitest';
import type { Clock } from '../clock.ts';

interface Timer {
  at: number;
  run: () => void;
}

const RealDate = Date;
let ahead = 0;

class ShiftedDate extends RealDate {
  constructor(...args: [] | [number | string | Date]) {
    super(...((args.length === 0 ? [ShiftedDate.now()] : args) as [number]));
  }

  static override now(): number {
    return RealDate.now() + ahead;
  }
}

/**
 * The whole process lives at another time, which hardly moves until a test lets it pass. Timers count the time that
 * really passed, and so do not notice when somebody sets the clock.
 */
export class SetClock implements Clock {
  #passed = 0;
  #timers: Timer[] = [];

  constructor(at = '2026-03-02T08:00:00Z') {
    // Stubbed, so that the next test file in this process has its own time again.
    vi.stubGlobal('Date', ShiftedDate);
    ahead = new RealDate(at).getTime() - RealDate.now();
  }

  now = (): number => ShiftedDate.now();
  get iso(): string {
    return new RealDate(this.now()).toISOString();
  }

  later(ms: number, run: () => void): () => void {
    const timer = { at: this.#passed + ms, run };
    this.#timers.push(timer);
    return () => void (this.#timers = this.#timers.filter((other) => other !== timer));
  }

  /** Somebody sets the clock, or the computer sleeps. */
  jump = (ms: number): void => void (ahead += ms);
  /** The process ends, and its timers with it. */
  forget = (): void => void (this.#timers = []);

  /** Runs what falls due on the way, each at its moment. */
  async pass(ms: number, settle: () => Promise<unknown> = () => new Promise(setImmediate)): Promise<void> {
    const until = this.#passed + ms;
    for (;;) {
      const next = this.#timers.toSorted((a, b) => a.at - b.at)[0];
      const step = Math.max(0, Math.min(until, next?.at ?? Infinity) - this.#passed);
      this.#passed += step;
      ahead += step;
      if (!next || next.at > this.#passed) break;
      this.#timers = this.#timers.filter((timer) => timer !== next);
      next.run();
      await settle();
    }
    await settle();
  }

  end(): void {
    this.forget();
    globalThis.Date = RealDate;
    ahead = 0;
  }
}
