import { isPagePath, pageBasename } from '@corvelane/protocol';
import type { ConfirmService } from '../../ui/confirm.ts';
import type { Engine } from '../engine/engine.ts';
import type { Toasts } from '../engine/toasts.ts';
import type { UiStateService } from '../navigation/ui-state-service.ts';

type Page = Pick<Engine, 'openPath' | 'deletePage' | 'trashFile' | 'trash' | 'restoreFromTrash'>;

/** Where the open page goes: to another folder, or to the trash and back. */
export function pageActions(engine: Page, ui: UiStateService, confirm: ConfirmService, toast: Toasts) {
  async function restore(id: string): Promise<void> {
    await ui.open(await engine.restoreFromTrash(id));
  }
  return {
    moveOpenPage: (): void => {
      const path = engine.openPath();
      if (path === null) return;
      ui.moveRequest.set({ path, kind: isPagePath(path) ? 'page' : 'file', name: pageBasename(path) });
    },
    trashOpenPage: async (): Promise<void> => {
      const path = engine.openPath();
      if (path === null) return;
      const name = pageBasename(path);
      const agreed = await confirm.ask({
        title: `Move “${name}” to the trash?`,
        body: 'You can restore it from the trash.',
        confirmLabel: 'Move to trash',
      });
      if (!agreed) return;
      await (isPagePath(path) ? engine.deletePage(path) : engine.trashFile(path));
      const entry = engine.trash().find(({ originalPath }) => originalPath === path);
      const undo = entry && { label: 'Undo', run: () => void restore(entry.id) };
      toast.show('success', `Moved “${name}” to the trash.`, undo);
    },
  };
}
