import { APP_DIR } from '@corvelane/core/workspace/app-folder';
import { memoryOpenedPages, type OpenedPages } from '@corvelane/core/workspace/opened-pages';
import { emptyOpenedPages, OpenedPagesFileV1 } from '@corvelane/protocol/model/pages/pages';
import { versionedJsonStore, type VersionedStore } from '@corvelane/storage/versioned-store';
import { join } from 'node:path';

/** When this device last opened each page, kept for the next start. */
export class OpenedState implements OpenedPages {
  readonly #marks = memoryOpenedPages();
  readonly #store: VersionedStore<OpenedPagesFileV1>;
  #written = Promise.resolve();
  /** The next write has yet to look at the marks, so it will have all that is set until then. */
  #isDue = false;

  private constructor(store: VersionedStore<OpenedPagesFileV1>) {
    this.#store = store;
  }

  static async open(root: string): Promise<OpenedState> {
    const store = versionedJsonStore({
      filePath: join(root, APP_DIR, 'opened.json'),
      schema: OpenedPagesFileV1,
      format: { key: 'v', version: 1 },
      fresh: emptyOpenedPages,
    });
    const state = new OpenedState(store);
    state.#marks.markAll((await store.read()).opened);
    return state;
  }

  all(): Readonly<Record<string, string>> {
    return this.#marks.all();
  }

  mark(path: string, at: string): void {
    this.#marks.mark(path, at);
    this.#write();
  }

  markAll(marks: Readonly<Record<string, string>>): void {
    this.#marks.markAll(marks);
    this.#write();
  }

  moved(from: string, to: string): void {
    this.#marks.moved(from, to);
    this.#write();
  }

  removed(path: string): void {
    this.#marks.removed(path);
    this.#write();
  }

  /** Settles when all marks are in the file, or could not be written. */
  flush(): Promise<void> {
    return this.#written;
  }

  #write(): void {
    if (this.#isDue) return;
    this.#isDue = true;
    const written = this.#store.update(() => {
      this.#isDue = false;
      return { write: { v: 1, opened: { ...this.all() } }, result: undefined };
    });
    this.#written = written.catch((error: unknown) => {
      this.#isDue = false;
      console.error('this machine could not store which pages you have opened', error);
    });
  }
}
