const STRIKES_TO_DISABLE = 3;

/** Counts how often a plugin took more than it may have. */
export class StrikeCounter {
  readonly #onDisable: (reason: string) => void;
  #count = 0;
  #disabled = false;

  constructor(onDisable: (reason: string) => void) {
    this.#onDisable = onDisable;
  }

  strike(reason: string): void {
    if (this.#disabled) return;
    this.#count += 1;
    if (this.#count < STRIKES_TO_DISABLE) return;
    this.#disabled = true;
    this.#onDisable(reason);
  }

  get disabled(): boolean {
    return this.#disabled;
  }
}
