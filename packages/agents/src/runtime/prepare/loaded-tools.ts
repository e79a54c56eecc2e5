import type { ThreadStore } from '../../threads/store.ts';

/**
 * Tools that the model is not sent from the start, to keep its requests short. A tool once loaded is sent for the rest
 * of the conversation, since every change of the tools costs the provider's cache.
 */
export class LoadedTools {
  readonly names: Set<string>;
  readonly #deferred: ReadonlySet<string>;
  readonly #thread: { store: ThreadStore; threadId: string };

  constructor(
    loaded: Iterable<string>,
    deferred: ReadonlySet<string>,
    thread: { store: ThreadStore; threadId: string },
  ) {
    this.names = new Set(loaded);
    this.#deferred = deferred;
    this.#thread = thread;
  }

  hides = (toolName: string): boolean => this.#deferred.has(toolName) && !this.names.has(toolName);

  load = async (toolNames: readonly string[]): Promise<void> => {
    const before = this.names.size;
    for (const name of toolNames) this.names.add(name);
    if (this.names.size === before) return;
    const { store, threadId } = this.#thread;
    try {
      await store.patchMeta(threadId, { loadedTools: [...this.names] });
    } catch (error) {
      // The end of the run stores them once more.
      console.warn('the loaded tools could not be noted', error);
    }
  };
}
