import { setTimeout as pause } from 'node:timers/promises';

const FLUSH_BUDGET_MS = 3_000;

interface Step {
  what: string;
  end: () => unknown;
  budgetMs: number;
}

/** The one way out of the shell process. Whatever was started is ended, the last first. */
export class Ending {
  readonly #steps: Step[] = [];
  #ended: Promise<void> | undefined;
  #successor: (() => void) | undefined;

  /** A step that fails or takes too long does not keep the others from theirs. */
  add(what: string, end: () => unknown, budgetMs = FLUSH_BUDGET_MS): void {
    this.#steps.push({ what, end, budgetMs });
  }

  get begun(): boolean {
    return this.#ended !== undefined;
  }

  quit(): Promise<void> {
    this.#ended ??= this.#run();
    return this.#ended;
  }

  /** Starts the successor when nothing of this process can get in its way any more. */
  quitFor(successor: () => void): Promise<void> {
    this.#successor ??= successor;
    return this.quit();
  }

  async #run(): Promise<void> {
    for (const { what, end, budgetMs } of this.#steps.toReversed()) await flushWithin(what, end, budgetMs);
    this.#successor?.();
    process.exit();
  }
}

export async function flushWithin(what: string, flush: () => unknown, budgetMs = FLUSH_BUDGET_MS): Promise<void> {
  try {
    await Promise.race([flush(), pause(budgetMs, undefined, { ref: false })]);
  } catch (error) {
    console.error(`${what}: shutdown flush failed`, error);
  }
}
