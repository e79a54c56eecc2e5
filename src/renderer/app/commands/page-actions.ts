import { isPagePath, pageBasename } from '@corvelane/protocol';
import type { DeletionService } from '../deletion/deletion-service.ts';
import type { Engine } from '../engine/engine.ts';
import type { Toasts } from '../engine/toasts.ts';
import { errorSentence } from '../failure-sentences.ts';
import type { MoveRequest } from '../navigation/documents.ts';
import type { UiStateService } from '../navigation/ui-state-service.ts';

type Page = Pick<Engine, 'openPath' | 'folderList' | 'trash' | 'restoreFromTrash'>;

/** Where the open page goes: to another folder, or to the trash and back. */
export function pageActions(engine: Page, ui: UiStateService, deletion: DeletionService, toast: Toasts) {
  function openItem(): MoveRequest | null {
    const path = engine.openPath();
    if (path === null) return null;
    const kind = engine.folderList().includes(path) ? 'directory' : isPagePath(path) ? 'page' : 'file';
    return { path, kind, name: pageBasename(path) };
  }
  async function restore(id: string): Promise<void> {
    await ui.open(await engine.restoreFromTrash(id));
  }
  return {
    moveOpenPage: (): void => {
      const item = openItem();
      if (item) ui.moveRequest.set(item);
    },
    trashOpenPage: async (): Promise<void> => {
      const item = openItem();
      if (!item) return;
      const name = `“${item.name}”`;
      try {
        const outcome = await deletion.deleteItem(item, name);
        if (outcome === 'permanent') toast.success(`Deleted ${name} for good.`);
        if (outcome !== 'trash') return;
      } catch (error) {
        return toast.error(errorSentence(error));
      }
      const entry = engine.trash().find(({ originalPath }) => originalPath === item.path);
      const undo = entry && { label: 'Undo', run: () => void restore(entry.id) };
      toast.show('success', `Moved ${name} to the trash.`, undo);
    },
  };
}
