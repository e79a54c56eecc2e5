/** Work that nobody waits for; its failure at least stands in the log. */
export function inBackground(work: Promise<unknown>, failure: string): void {
  work.catch((error: unknown) => console.error(failure, error));
}

/** Runs one piece of work at a time. However often it is asked for meanwhile, it runs once more afterwards. */
export class Repeated<T> {
  readonly #work: () => Promise<T>;
  #running: Promise<T> | null = null;
  #again = false;

  constructor(work: () => Promise<T>) {
    this.#work = async () => work(); // so what fails at once fails a run like any other
  }

  /** Answers what came of a run that began no earlier than this. */
  ask(): Promise<T> {
    this.#again = true;
    this.#running ??= this.#run();
    return this.#running;
  }

  async #run(): Promise<T> {
    try {
      let result: T;
      do {
        this.#again = false;
        result = await this.#work();
      } while (this.#again);
      return result;
    } finally {
      this.#running = null; // in the step that found nobody asking: whoever asks later needs a run of their own
    }
  }
}
