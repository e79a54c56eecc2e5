import type { Json } from './marshal.ts';

/** One plugin's script, loaded and ready to be called. Once it has stopped it never runs again. */
export interface RunningPlugin {
  readonly pluginId: string;
  /** It has stopped, for whatever reason. */
  readonly suspended: boolean;
  /** How long it has had nothing to do. Waiting for its host is not idleness. */
  readonly idleMs: number;
  callExport(name: string, args: readonly unknown[]): Promise<Json>;
  /** Calls the export `wrapper` with the export `target` itself, or with undefined, before the arguments. */
  callExportThrough(wrapper: string, target: string, args: readonly unknown[]): Promise<Json>;
  suspend(): void;
}

/** Keeps the time for `idleMs`. */
export class Activity {
  #running = 0;
  #last = Date.now();

  async during<T>(work: () => Promise<T>): Promise<T> {
    this.#running += 1;
    try {
      return await work();
    } finally {
      this.#running -= 1;
      this.touch();
    }
  }

  touch(): void {
    this.#last = Date.now();
  }

  get idleMs(): number {
    return this.#running > 0 ? 0 : Date.now() - this.#last;
  }
}
