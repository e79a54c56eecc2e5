import { createHash } from 'node:crypto';
import { rename, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { errorCode } from '@corvelane/protocol/ipc/rpc-error';
import { Mutex } from '@corvelane/protocol/util/mutex';
import { documentBasename } from '@corvelane/protocol/util/names';
import { versionedJsonStore, type VersionedStore } from '@corvelane/storage/versioned-store';
import { emptyWorkspaceState, WorkspaceStateV1, type WorkspaceStatePatch } from './state.ts';

const WRITE_DELAY_MS = 300;

/** What this device remembers of each workspace, one small file for each folder. */
export class WorkspaceStateStore {
  readonly #folder: string;
  readonly #delayMs: number;
  readonly #stores = new Map<string, VersionedStore<WorkspaceStateV1>>();
  /** What is not on disk yet, by workspace. */
  readonly #unwritten = new Map<string, WorkspaceStatePatch>();
  readonly #writes = new Mutex();
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(folder: string, delayMs = WRITE_DELAY_MS) {
    this.#folder = folder;
    this.#delayMs = delayMs;
  }

  async read(workspace: string): Promise<WorkspaceStateV1> {
    const root = resolve(workspace);
    const stored = await this.#storeOf(root).read();
    return { ...stored, ...structuredClone(this.#unwritten.get(root)) };
  }

  /** Is written a little later, together with what else comes until then. */
  patch(workspace: string, patch: WorkspaceStatePatch): void {
    const root = resolve(workspace);
    this.#unwritten.set(root, { ...this.#unwritten.get(root), ...patch });
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.flush(), this.#delayMs);
  }

  /** Writes what there is. What fails is tried again the next time. */
  flush(): Promise<void> {
    clearTimeout(this.#timer);
    return this.#writes.run(async () => {
      // oxlint-disable-next-line no-await-in-loop -- hardly ever more than one
      for (const [root, patch] of this.#unwritten) await this.#write(root, patch);
    });
  }

  /** The canvases whose unsaved drawings would be lost if the application ended now. */
  drawingsNowhere(): string[] {
    return [...this.#unwritten.values()].flatMap(({ unsavedDrawings = {} }) =>
      Object.keys(unsavedDrawings).map(documentBasename),
    );
  }

  /** The workspace's folder has moved. */
  async move(from: string, to: string): Promise<void> {
    await this.flush();
    const [oldRoot, newRoot] = [resolve(from), resolve(to)];
    this.#stores.delete(oldRoot);
    this.#stores.delete(newRoot);
    await rename(this.#fileOf(oldRoot), this.#fileOf(newRoot)).catch((error: unknown) => {
      if (errorCode(error) !== 'ENOENT') throw error; // nothing to remember of it
    });
  }

  async forget(workspace: string): Promise<void> {
    const root = resolve(workspace);
    this.#unwritten.delete(root);
    await this.flush();
    this.#stores.delete(root);
    await rm(this.#fileOf(root), { force: true });
  }

  async #write(root: string, patch: WorkspaceStatePatch): Promise<void> {
    try {
      await this.#storeOf(root).update((state) => ({ write: { ...state, ...patch }, result: undefined }));
      // Otherwise a newer patch, which holds this one too, came in the meantime.
      if (this.#unwritten.get(root) === patch) this.#unwritten.delete(root);
    } catch (error) {
      console.warn(`workspace-state: ${root} kept nothing this time`, error);
    }
  }

  #storeOf(root: string): VersionedStore<WorkspaceStateV1> {
    let store = this.#stores.get(root);
    if (!store) {
      store = versionedJsonStore({
        filePath: this.#fileOf(root),
        schema: WorkspaceStateV1,
        format: { key: 'v', version: 1 },
        fresh: emptyWorkspaceState,
      });
      this.#stores.set(root, store);
    }
    return store;
  }

  /** The path itself stays out of the file's name, which would otherwise be too long for some. */
  #fileOf(root: string): string {
    return join(this.#folder, `${createHash('sha256').update(root).digest('hex')}.json`);
  }
}
