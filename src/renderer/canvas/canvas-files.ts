import { DestroyRef, DOCUMENT, inject, Service } from '@angular/core';
import { isUnderFolder } from '@corvelane/protocol';
import { EngineService } from '../app/engine/engine-service.ts';
import { ToastService } from '../ui/toast.ts';
import { CanvasFile, type CanvasPane } from './canvas-file.ts';

/** The canvases that are on screen, or not yet saved. */
@Service()
export class CanvasFiles {
  readonly #engine = inject(EngineService);
  readonly #toast = inject(ToastService);
  readonly #files = new Set<CanvasFile>();

  constructor() {
    const window = inject(DOCUMENT).defaultView!;
    const saveAll = (): void => this.#files.forEach((file) => file.saveAtOnce());
    window.addEventListener('pagehide', saveAll);
    const stops = [
      () => window.removeEventListener('pagehide', saveAll),
      this.#engine.onReconnect(() => this.#files.forEach((file) => void this.#refresh(file))),
      this.#engine.onEngineEvent((event) => {
        const file = event.type === 'page.changed' && this.#at(event.path);
        if (file) void this.#refresh(file);
      }),
      this.#engine.addPathLifecycleListener({
        moved: (from, to) => {
          for (const file of this.#under(from)) file.path = to + file.path.slice(from.length);
        },
        removed: (path) => {
          for (const file of this.#under(path)) file.discard();
        },
      }),
    ];
    inject(DestroyRef).onDestroy(() => stops.forEach((stop) => stop()));
  }

  /** Every call is answered by one `close`. */
  open(path: string, pane: CanvasPane): CanvasFile {
    const file = this.#at(path) ?? new CanvasFile(path, this.#engine, this.#toast);
    file.panes.add(pane);
    this.#files.add(file);
    if (!file.loaded()) void file.refresh();
    return file;
  }

  async close(file: CanvasFile, pane: CanvasPane): Promise<void> {
    file.panes.delete(pane);
    await file.save();
    this.#forget(file);
  }

  async #refresh(file: CanvasFile): Promise<void> {
    await file.refresh();
    this.#forget(file);
  }

  #forget(file: CanvasFile): void {
    if (file.panes.size === 0 && !file.unsaved) this.#files.delete(file);
  }

  #at(path: string): CanvasFile | undefined {
    return [...this.#files].find((file) => file.path === path);
  }

  #under(path: string): CanvasFile[] {
    return [...this.#files].filter((file) => isUnderFolder(path, file.path));
  }
}
