import { inject, Service, signal } from '@angular/core';
import { isUnderFolder, parentPathOf } from '@corvelane/protocol';
import { acceptDrop, bringsFiles, leavesElement } from '../../ui/behaviour/outside-files.ts';
import { FileTreeModel } from './file-tree-model.ts';
import { TreeEditing } from './tree-editing.ts';
import type { TreeRow } from '../../parts/files/tree-rows.ts';

const EDGE_PX = 28;
const SCROLL_PX = 10;
/** A drag that rests on a collapsed folder this long wants to go further in. */
const REST_MS = 700;

/** Whether a folder is another place for an item than the one where it lies. */
const canDrop = ({ path }: Pick<TreeRow, 'path'>, folder: string): boolean =>
  !isUnderFolder(path, folder) && parentPathOf(path) !== folder;

/** Rows that are dragged into other folders, and files that come from outside. */
@Service()
export class TreeDrag {
  readonly #editing = inject(TreeEditing);
  readonly #model = inject(FileTreeModel);
  readonly #dragged = signal<TreeRow | null>(null);
  readonly #target = signal<string | null>(null);

  #rest = { path: '', since: 0 };

  readonly dragged = this.#dragged.asReadonly();
  /** The folder that a drop would reach, empty for the root. */
  readonly target = this.#target.asReadonly();

  start(row: TreeRow, event: DragEvent): void {
    event.dataTransfer?.setData('text/plain', row.path);
    if (event.dataTransfer) event.dataTransfer.effectAllowed = 'move';
    this.#dragged.set(row);
  }

  end(): void {
    this.#dragged.set(null);
    this.#target.set(null);
  }

  /** `over` is the row under the pointer, if there is one. */
  over(over: TreeRow | undefined, event: DragEvent): void {
    scrollAtEdge(event);
    if (over?.path !== this.#rest.path) this.#rest = { path: over?.path ?? '', since: event.timeStamp };
    else if (over.collapsed && event.timeStamp - this.#rest.since > REST_MS) this.#model.expand(over.path);
    const folder = this.#folderFor(over, event);
    this.#target.set(folder);
    if (folder !== null) acceptDrop(event, bringsFiles(event) ? 'copy' : 'move');
  }

  leave(event: DragEvent): void {
    if (leavesElement(event)) this.#target.set(null);
  }

  async drop(over: TreeRow | undefined, event: DragEvent): Promise<void> {
    const [folder, row] = [this.#folderFor(over, event), this.#dragged()];
    this.end();
    if (folder === null) return;
    event.preventDefault();
    if (bringsFiles(event)) await this.#editing.importDropped([...event.dataTransfer!.files], folder);
    else if (row) await this.#editing.moveInto(row, folder);
  }

  #folderFor(over: TreeRow | undefined, event: DragEvent): string | null {
    const folder = over?.kind === 'directory' ? over.path : '';
    if (bringsFiles(event)) return over ? folder || parentPathOf(over.path) : '';
    const row = this.#dragged();
    return row && canDrop(row, folder) ? folder : null;
  }
}

function scrollAtEdge({ currentTarget, clientY }: DragEvent): void {
  const area = currentTarget as Element;
  const { top, bottom } = area.getBoundingClientRect();
  if (clientY < top + EDGE_PX) area.scrollTop -= SCROLL_PX;
  else if (clientY > bottom - EDGE_PX) area.scrollTop += SCROLL_PX;
}
