import { isPagePath, pageBasename } from '@corvelane/protocol';
import type { DeletionService } from '../deletion/deletion-service.ts';
import type { Engine } from '../engine/engine.ts';
import type { MoveRequest } from '../navigation/documents.ts';
import type { UiStateService } from '../navigation/ui-state-service.ts';

type Page = Pick<Engine, 'openPath' | 'folderList'>;

/** Where the open page goes: to another folder, or to the trash. */
export function pageActions(engine: Page, ui: UiStateService, deletion: DeletionService) {
  function openItem(): MoveRequest | null {
    const path = engine.openPath();
    if (path === null) return null;
    const kind = engine.folderList().includes(path) ? 'directory' : isPagePath(path) ? 'page' : 'file';
    return { path, kind, name: pageBasename(path) };
  }
  return {
    moveOpenPage: (): void => {
      const item = openItem();
      if (item) ui.moveRequest.set(item);
    },
    trashOpenPage: async (): Promise<void> => {
      const item = openItem();
      if (item) await deletion.deleteItem(item, `“${item.name}”`);
    },
  };
}
