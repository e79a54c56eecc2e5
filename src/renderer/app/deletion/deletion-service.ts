import { inject, Service } from '@angular/core';
import type { FileSettings, TreeNode } from '@corvelane/protocol';
import { ConfirmService } from '../../ui/overlays/confirm.ts';
import { EngineService } from '../engine/engine-service.ts';
import { SettingsService } from '../settings/settings-service.ts';
import { type Deletion, deletionQuestion } from './deletion-question.ts';

type Item = Pick<TreeNode, 'path' | 'kind' | 'name'>;
type Behaviour = FileSettings['deleteBehaviour'];

const KINDS = { directory: 'folder', page: 'page', file: 'file' } as const;

/** Deletes after a question that says truly whether it can be undone. */
@Service()
export class DeletionService {
  readonly #engine = inject(EngineService);
  readonly #settings = inject(SettingsService);
  readonly #confirm = inject(ConfirmService);

  async confirm(deletion: Deletion): Promise<boolean> {
    // Another window or device may have changed what deleting means.
    await this.#settings.reloadFiles();
    return this.#confirm.ask(deletionQuestion(deletion, this.#settings.deleteBehaviour()));
  }

  /** Answers what became of it, or null when the person wants to keep it. */
  async deleteItem(item: Item, what = `the ${KINDS[item.kind]} “${item.name}”`): Promise<Behaviour | null> {
    const { path, kind } = item;
    const restoring =
      kind === 'directory' ? 'The folder and everything in it can be restored from the trash.' : undefined;
    if (!(await this.confirm({ what, ...(restoring && { restoring }) }))) return null;
    if (kind === 'directory') await this.#engine.deleteFolder(path);
    else await (kind === 'page' ? this.#engine.deletePage(path) : this.#engine.trashFile(path));
    return this.#settings.deleteBehaviour();
  }
}
