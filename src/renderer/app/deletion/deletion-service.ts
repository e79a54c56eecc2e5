import { inject, Service } from '@angular/core';
import { isUnderFolder, type TrashEntry, type TreeNode } from '@corvelane/protocol';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { type ToastAction, ToastService } from '../../ui/overlays/toast.ts';
import { EngineService } from '../engine/engine-service.ts';
import { attempt } from '../errors/attempt.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { type Deletion, deletionQuestion } from './deletion-question.ts';

type Item = Pick<TreeNode, 'path' | 'kind' | 'name'>;

const KINDS = { directory: 'folder', page: 'page', file: 'file' } as const;

/** Deletes after a question that says truly whether it can be undone. */
@Service()
export class DeletionService {
  readonly #engine = inject(EngineService);
  readonly #settings = inject(SettingsService);
  readonly #confirm = inject(ConfirmService);
  readonly #toast = inject(ToastService);
  readonly #ui = inject(UiStateService);

  async confirm(deletion: Deletion): Promise<boolean> {
    // Another window or device may have changed what deleting means.
    await this.#settings.reloadFiles();
    return this.#confirm.ask(deletionQuestion(deletion, this.#settings.deleteBehaviour()));
  }

  /** Answers whether it is gone. The person learns where it went, and can have it back. */
  async deleteItem(item: Item, what = `the ${KINDS[item.kind]} “${item.name}”`): Promise<boolean> {
    const { path, kind, name } = item;
    const restoring =
      kind === 'directory' ? 'The folder and everything in it can be restored from the trash.' : undefined;
    if (!(await this.confirm({ what, ...(restoring && { restoring }) }))) return false;
    const began = new Date().toISOString();
    const isDone = await attempt({ told: this.#toast }, async () => {
      if (kind === 'directory') await this.#engine.deleteFolder(path);
      else await (kind === 'page' ? this.#engine.deletePage(path) : this.#engine.trashFile(path));
    });
    if (!isDone) return false;
    if (this.#settings.deleteBehaviour() === 'permanent') this.#toast.success(`Deleted “${name}” for good.`);
    else this.#toast.show('success', `Moved “${name}” to the trash.`, this.#undo(path, began));
    return true;
  }

  #undo(path: string, began: string): ToastAction | undefined {
    const gone = this.#engine
      .trash()
      .filter(
        (entry) => entry.held === 'device' && isUnderFolder(path, entry.originalPath) && entry.deletedAt >= began,
      );
    return gone.length ? { label: 'Undo', run: () => void this.#restore(path, gone) } : undefined;
  }

  /** Brings back a page, or all of a folder, and shows it. */
  async #restore(path: string, gone: readonly TrashEntry[]): Promise<void> {
    await attempt({ told: this.#toast }, async () => {
      const paths = await this.#engine.restoreAllFromTrash(gone.map(({ id }) => id));
      await this.#ui.open(gone[0]?.originalPath === path ? paths[0]! : path);
    });
  }
}
