import type { CanvasFile } from '@corvelane/protocol';
import type { SyncSelection } from '@corvelane/protocol/model/cloud/cloud-sync';
import type { TemplateInstallRecord } from '@corvelane/protocol/model/plugins/installed-templates';
import type { ResourceId } from '@corvelane/protocol/model/vocabulary';
import { loadOpenImages, saveOpenImages } from './canvases/canvas-images.ts';
import { type CanvasRoom, openCanvasRoom } from './canvases/canvas-rooms.ts';
import { retryWanted } from './files/downloads.ts';
import { findAbsent, followFromStart } from './folder/following.ts';
import { listen } from './listen.ts';
import { attachAll, detachAll } from './pages/open-pages.ts';
import { mayOnlyRead } from './pages/page-text.ts';
import { pause, reconcile, select } from './round.ts';
import { newReplica, type ReplicaOptions, type ReplicaState } from './state.ts';
import { pushTemplate } from './workspace-settings.ts';

/** Keeps one folder in step with the cloud workspace that it follows, for one signed-in person. */
export class Replica {
  readonly #state: ReplicaState;
  readonly #stopListening: () => void;

  constructor(options: ReplicaOptions) {
    const state = newReplica(options);
    this.#state = state;
    this.#stopListening = listen(state);
    // At once, so that nothing changes the folder or the record in between.
    findAbsent(state);
    state.following = state.absentAtStart.size === 0 ? Promise.resolve() : followFromStart(state);
    // The first round hears of a failure.
    state.following.catch(() => undefined);
    attachAll(state);
  }

  /** What the parts beside this one work on. */
  get state(): ReplicaState {
    return this.#state;
  }

  reconcile(): Promise<void> {
    return reconcile(this.#state);
  }

  select(selection: SyncSelection): Promise<void> {
    return select(this.#state, selection);
  }

  pause(): Promise<void> {
    return pause(this.#state);
  }

  /** Fetches a file now that another application had held open. */
  retryWanted(id: ResourceId): Promise<void> {
    return retryWanted(this.#state, id);
  }

  mayOnlyRead(path: string): Promise<boolean> {
    return mayOnlyRead(this.#state, path);
  }

  openCanvasRoom(path: string, receive: (text: string) => void): CanvasRoom | null {
    return openCanvasRoom(this.#state, path, receive);
  }

  saveCanvasImages(path: string, images: readonly CanvasFile[]): ReturnType<typeof saveOpenImages> {
    return saveOpenImages(this.#state, path, images);
  }

  loadCanvasImages(path: string, fileIds: readonly string[]): ReturnType<typeof loadOpenImages> {
    return loadOpenImages(this.#state, path, fileIds);
  }

  pushTemplate(record: TemplateInstallRecord): Promise<void> {
    return pushTemplate(this.#state, record);
  }

  /** Ends at once: what is under way stops at its next step. Answers when it is still. */
  async dispose(): Promise<void> {
    const state = this.#state;
    if (state.hasEnded) return;
    this.#stopListening();
    detachAll(state);
    state.hasEnded = true;
    await state.turns.run(() => undefined);
  }
}
