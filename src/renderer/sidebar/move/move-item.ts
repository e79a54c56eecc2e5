import { childPathOf, folderName, type TreeNode } from '@corvelane/protocol';
import type { Engine } from '../../app/engine/engine.ts';

export type Item = Pick<TreeNode, 'path' | 'kind'>;
type Moves = Pick<Engine, 'renameFolder' | 'renameFile' | 'renamePage' | 'movePage'>;

export async function renameItem(engine: Moves, { path, kind }: Item, to: string): Promise<void> {
  if (kind === 'directory') await engine.renameFolder(path, to);
  else await (kind === 'page' ? engine.renamePage(path, to) : engine.renameFile(path, to));
}

/** Puts an item into another folder, under its own name. */
export async function moveItemInto(engine: Moves, item: Item, folder: string): Promise<void> {
  const to = childPathOf(folder, folderName(item.path));
  await (item.kind === 'page' ? engine.movePage(item.path, to) : renameItem(engine, item, to));
}
