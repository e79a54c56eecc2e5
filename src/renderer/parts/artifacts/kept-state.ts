import { BRIDGE_LIMITS } from '@corvelane/protocol/model/pages/artifacts';

interface Storage {
  read: () => Promise<string>;
  write: (text: string) => Promise<unknown>;
  /** Told once, until something is stored again. */
  onFailure: (error: unknown) => void;
}

/**
 * What a frame keeps from one showing to the next. A drag across twenty checkboxes becomes one write. What could not be
 * written waits for the next `flush`, and until then it is what the frame reads.
 */
export class KeptState {
  readonly #storage: Storage;
  #pending: string | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #failed = false;

  constructor(storage: Storage) {
    this.#storage = storage;
  }

  async read(): Promise<string> {
    return this.#pending ?? (await this.#storage.read());
  }

  write(text: string): void {
    this.#pending = text;
    this.#timer ??= setTimeout(() => void this.flush(), BRIDGE_LIMITS.stateDebounceMs);
  }

  async flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const text = this.#pending;
    if (text === null) return;
    try {
      await this.#storage.write(text);
      this.#failed = false;
      if (this.#pending === text) this.#pending = null;
    } catch (error) {
      if (!this.#failed) this.#storage.onFailure(error);
      this.#failed = true;
    }
  }
}
