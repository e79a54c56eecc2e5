import { isUnderFolder } from '@corvelane/protocol';
import type { Engine } from '../app/engine/engine.ts';
import type { Toasts } from '../app/engine/toasts.ts';
import { type CanvasAccess, CanvasFile } from './canvas-file.ts';

type WindowEngine = CanvasAccess & Pick<Engine, 'onReconnect' | 'onEngineEvent' | 'addPathLifecycleListener'>;

export type CanvasFiles = ReturnType<typeof canvasFiles>;

/** The canvases that are on screen, or not yet saved. They follow the engine for as long as the window lives. */
export function canvasFiles(engine: WindowEngine, toast: Pick<Toasts, 'error'>, window: EventTarget) {
  const files = new Set<CanvasFile>();
  const at = (path: string): CanvasFile | undefined => [...files].find((file) => file.path === path);
  const under = (path: string): CanvasFile[] => [...files].filter((file) => isUnderFolder(path, file.path));

  const forget = (file: CanvasFile): void => {
    if (file.holders === 0 && !file.unsaved) files.delete(file);
  };
  const refresh = async (file: CanvasFile): Promise<void> => {
    await file.refresh();
    forget(file);
  };

  engine.onReconnect(() => files.forEach((file) => void refresh(file)));
  engine.onEngineEvent((event) => {
    const changed = event.type === 'page.changed' ? at(event.path) : undefined;
    if (changed) void refresh(changed);
    // A file that was no canvas yet changes without further notice.
    if (event.type === 'tree.changed') files.forEach((file) => file.loaded() || void refresh(file));
  });
  engine.addPathLifecycleListener({
    moved: (from, to) => under(from).forEach((file) => (file.path = to + file.path.slice(from.length))),
    removed: (path) => under(path).forEach((file) => file.discard()),
  });
  window.addEventListener('pagehide', () => files.forEach((file) => file.saveAtOnce()));

  return {
    /** Every call is answered by one `close`. */
    open: (path: string): CanvasFile => {
      const file = at(path) ?? new CanvasFile(path, engine, toast);
      file.holders++;
      files.add(file);
      if (!file.loaded()) void file.refresh();
      return file;
    },

    close: async (file: CanvasFile): Promise<void> => {
      file.holders--;
      await file.save();
      forget(file);
    },
  };
}
