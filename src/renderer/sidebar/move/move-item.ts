import { childPathOf, folderName, parentPathOf, type TreeNode } from '@corvelane/protocol';
import type { Engine } from '../../app/engine/engine.ts';
import type { Toasts } from '../../app/engine/toasts.ts';
import { errorSentence } from '../../app/failure-sentences.ts';

export type Item = Pick<TreeNode, 'path' | 'kind'>;
type Moves = Pick<Engine, 'renameFolder' | 'renameFile' | 'renamePage' | 'movePage' | 'workspaceName'>;

export async function renameItem(engine: Moves, { path, kind }: Item, to: string): Promise<void> {
  if (kind === 'directory') await engine.renameFolder(path, to);
  else await (kind === 'page' ? engine.renamePage(path, to) : engine.renameFile(path, to));
}

/** Puts an item into another folder, under its own name. Whoever did not mean to can take it back. */
export async function moveItemInto(engine: Moves, toast: Toasts, item: Item, folder: string): Promise<void> {
  const moved = { kind: item.kind, path: childPathOf(folder, folderName(item.path)) };
  try {
    await (item.kind === 'page' ? engine.movePage(item.path, moved.path) : renameItem(engine, item, moved.path));
  } catch (error) {
    return toast.error(errorSentence(error));
  }
  const undo = { label: 'Undo', run: () => void moveItemInto(engine, toast, moved, parentPathOf(item.path)) };
  toast.show('success', `Moved to ${folderName(folder) || engine.workspaceName()}.`, undo);
}
