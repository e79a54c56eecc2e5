import { inject, Service } from '@angular/core';
import type { TreeNode } from '@corvelane/protocol';
import { ConfirmService } from '../../ui/confirm.ts';
import { EngineService } from '../engine/engine-service.ts';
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

  async confirm(deletion: Deletion): Promise<boolean> {
    // Another window or device may have changed what deleting means.
    await this.#settings.reloadFiles();
    return this.#confirm.ask(deletionQuestion(deletion, this.#settings.deleteBehaviour()));
  }

  /** Answers whether it was deleted. */
  async deleteItem({ path, kind, name }: Item): Promise<boolean> {
    const restoring =
      kind === 'directory' ? 'The folder and everything in it can be restored from the trash.' : undefined;
    const agreed = await this.confirm({ what: `the ${KINDS[kind]} “${name}”`, ...(restoring && { restoring }) });
    if (!agreed) return false;
    if (kind === 'directory') await this.#engine.deleteFolder(path);
    else await (kind === 'page' ? this.#engine.deletePage(path) : this.#engine.trashFile(path));
    return true;
  }
}
