import { setTimeout as pause } from 'node:timers/promises';

const STEP_MS = 3_000;

interface Step {
  what: string;
  end: () => unknown;
  atMostMs: number;
}

/** Ends what was started, the last first. A step that fails or hangs does not keep the others from theirs. */
export class Ending {
  readonly #steps: Step[] = [];
  #running: Promise<void> | undefined;

  /** Whoever comes when the end has begun is refused, and so cannot go on starting things. */
  add(what: string, end: () => unknown, atMostMs = STEP_MS): void {
    if (this.begun) throw new Error(`${what} came when everything was ending`);
    this.#steps.push({ what, end, atMostMs });
  }

  /** For what the others may still write to while they end. */
  addLast(what: string, end: () => unknown, atMostMs = STEP_MS): void {
    this.add(what, end, atMostMs);
    this.#steps.unshift(this.#steps.pop()!);
  }

  get begun(): boolean {
    return this.#running !== undefined;
  }

  run(): Promise<void> {
    this.#running ??= this.#endAll();
    return this.#running;
  }

  async #endAll(): Promise<void> {
    for (const { what, end, atMostMs } of this.#steps.toReversed()) {
      const late = pause(atMostMs, 'late', { ref: false });
      // oxlint-disable-next-line no-await-in-loop -- each may still need what ends after it
      const outcome = await Promise.race([attempt(what, end), late]);
      if (outcome === 'late') console.error(`${what} did not end in time`);
    }
  }
}

async function attempt(what: string, end: () => unknown): Promise<void> {
  try {
    await end();
  } catch (error) {
    console.error(`${what} did not end well`, error);
  }
}
