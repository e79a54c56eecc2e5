import { inject, Service } from '@angular/core';
import { childPathOf, parentPathOf } from '@corvelane/protocol';
import { emptyCanvas, serializeCanvas } from '@corvelane/protocol/model/canvas/canvas';
import { DeletionService } from '../../app/deletion/deletion-service.ts';
import { EngineService } from '../../app/engine/engine-service.ts';
import { attempt } from '../../app/errors/attempt.ts';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { EditorSessionService } from '../../app/sessions/editor-session-service.ts';
import { FocusKeeper } from '../../ui/behaviour/focus-keeper.ts';
import { ToastService } from '../../ui/overlays/toast.ts';
import { type Item, moveItemInto, renameItem } from '../move/move-item.ts';
import { FileTreeModel } from './file-tree-model.ts';
import { TreeCursor } from './tree-cursor.ts';
import { createDraft, type CreateMode, draftedPath, renameDraft, type TreeDraft } from './tree-draft.ts';
import { TreeMarks } from './tree-marks.ts';
import type { TreeRow } from '../../parts/files/tree-rows.ts';

/** All that changes files and folders by way of the tree. What the engine refuses is told in one toast. */
@Service()
export class TreeEditing {
  readonly #engine = inject(EngineService);
  readonly #ui = inject(UiStateService);
  readonly #session = inject(EditorSessionService);
  readonly #toast = inject(ToastService);
  readonly #deletion = inject(DeletionService);
  readonly #model = inject(FileTreeModel);
  readonly #cursor = inject(TreeCursor);
  readonly #focus = inject(FocusKeeper);
  readonly #marks = inject(TreeMarks);

  startCreate(mode: CreateMode, folder = ''): void {
    if (folder) this.#model.expand(folder);
    this.#cursor.draft.set(createDraft(mode, folder));
  }

  /** Only what has a row in the tree can be renamed there. */
  startRename({ path }: Pick<TreeRow, 'path'>): void {
    this.#model.expandAncestorsOf(path);
    const row = this.#model.visibleNodes().find((node) => node.path === path);
    if (row) this.#cursor.draft.set(renameDraft(row));
  }

  cancelDraft(): void {
    this.#cursor.draft.set(null);
    this.#cursor.focus();
  }

  /** `stay` keeps the keyboard in the tree, or brings it to the new page. */
  async commitDraft(draft: TreeDraft, typed: string, { stay = false } = {}): Promise<void> {
    // A field that loses its focus because it is done, or because another name is asked for, has no more say.
    if (draft !== this.#cursor.draft()) return;
    this.#cursor.draft.set(null);
    const path = draftedPath(draft, typed);
    const { mode, target, kind } = draft;
    const isWriting = stay && mode === 'new-page' && path !== null;
    if (isWriting) this.#session.listenForPage(path);
    const isDone =
      path !== null &&
      (await this.#told(
        mode === 'rename' ? renameItem(this.#engine, { path: target, kind }, path) : this.#create(mode, path, stay),
      ));
    if (isWriting && !isDone) this.#session.stopListening();
    const isOpened = isDone && (mode === 'new-page' || mode === 'new-canvas');
    if (stay && !isOpened) this.#focusAfterwards(isDone ? path : undefined);
  }

  async renameToSuggestion(row: TreeRow): Promise<void> {
    const suggestion = this.#marks.unsyncedMark(row)?.suggestion;
    if (suggestion) await this.#told(renameItem(this.#engine, row, childPathOf(parentPathOf(row.path), suggestion)));
  }

  startMove({ path, kind, name }: TreeRow): void {
    this.#ui.moveRequest.set({ path, kind, name });
  }

  moveInto(item: Item, folder: string): Promise<void> {
    return moveItemInto(this.#engine, this.#toast, item, folder);
  }

  async deleteNode(row: TreeRow): Promise<void> {
    if (await this.#deletion.deleteItem(row)) this.#focusAfterwards();
  }

  async importDropped(files: readonly File[], folder: string): Promise<void> {
    await this.#told(this.#engine.importFiles(files, folder));
  }

  /** A large folder takes its time, and the person may have gone on elsewhere. */
  #focusAfterwards(path?: string): void {
    if (this.#focus.isFree()) this.#cursor.focus(path);
  }

  async #create(mode: CreateMode, path: string, stay: boolean): Promise<void> {
    if (mode === 'new-folder') return this.#engine.createFolder(path);
    if (mode === 'new-page') await this.#engine.createPage(path);
    else await this.#engine.createCanvas(path, serializeCanvas(emptyCanvas()));
    if (stay) this.#session.expectWriter();
    if (!(await this.#ui.open(path))) this.#session.stopListening();
  }

  async #told(change: Promise<unknown>): Promise<boolean> {
    return attempt({ told: this.#toast }, () => change);
  }
}
