import { isUnderFolder, movedPath } from '@corvelane/protocol';
import type { Engine } from '../../app/engine/engine.ts';
import type { Toasts } from '../../app/engine/toasts.ts';
import type { SettingsService } from '../../app/settings/settings-service.ts';
import { type CanvasAccess, CanvasFile } from './canvas-file.ts';

type WindowEngine = CanvasAccess & Pick<Engine, 'onReconnect' | 'onEngineEvent' | 'addPathLifecycleListener'>;
type Device = Pick<SettingsService, 'unsavedDrawings' | 'keepUnsavedDrawings'>;

export type CanvasFiles = ReturnType<typeof canvasFiles>;

/**
 * The canvases that are on screen, or not yet saved. They follow the engine for as long as the window lives; what could not
 * be saved in that time is kept on the device for the next one.
 */
export function canvasFiles(engine: WindowEngine, toast: Pick<Toasts, 'error'>, device: Device, window: EventTarget) {
  const files = new Set<CanvasFile>();
  const at = (path: string): CanvasFile | undefined => [...files].find((file) => file.path === path);
  const under = (path: string): CanvasFile[] => [...files].filter((file) => isUnderFolder(path, file.path));

  const keepStranded = (): void => {
    const drawings = [...files].flatMap(({ path, stranded }) => (stranded === null ? [] : [[path, stranded] as const]));
    device.keepUnsavedDrawings(Object.fromEntries(drawings));
  };
  const around = { engine, toast, onStranded: keepStranded };

  const forget = (file: CanvasFile): void => {
    if (file.holders === 0 && !file.unsaved) files.delete(file);
  };
  const refresh = async (file: CanvasFile): Promise<void> => {
    await file.refresh();
    forget(file);
  };

  for (const [path, drawing] of Object.entries(device.unsavedDrawings()))
    files.add(new CanvasFile(path, around, drawing));
  files.forEach((file) => void refresh(file));

  engine.onReconnect(() => files.forEach((file) => void refresh(file)));
  engine.onEngineEvent((event) => {
    const changed = event.type === 'page.changed' ? at(event.path) : undefined;
    if (changed) void refresh(changed);
    // A file that was no canvas yet changes without further notice.
    if (event.type === 'tree.changed') files.forEach((file) => file.loaded() || void refresh(file));
  });
  engine.addPathLifecycleListener({
    moved: (from, to) => {
      const moved = under(from);
      for (const file of moved) file.path = movedPath(file.path, from, to);
      if (moved.some(({ stranded }) => stranded !== null)) keepStranded();
    },
    removed: (path) => under(path).forEach((file) => file.discard()),
  });
  window.addEventListener('pagehide', () => files.forEach((file) => file.saveAtOnce()));
  // The shell then asks whether to stay, unless the device has kept them.
  window.addEventListener('beforeunload', (event) => {
    if ([...files].some(({ isRefused }) => isRefused)) event.preventDefault();
  });

  return {
    /** Every call is answered by one `close`. */
    open: (path: string): CanvasFile => {
      const file = at(path) ?? new CanvasFile(path, around);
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
