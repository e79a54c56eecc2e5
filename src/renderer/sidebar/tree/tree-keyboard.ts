import { inject, Service } from '@angular/core';
import { chordOf } from '@corvelane/protocol/util/chord';
import { UiStateService } from '../../app/navigation/ui-state-service.ts';
import { FileTreeModel } from './file-tree-model.ts';
import { TreeCursor } from './tree-cursor.ts';
import { TreeEditing } from './tree-editing.ts';
import { parentRow, rowAfter, rowNamed } from './tree-keys.ts';
import type { TreeRow } from '../../parts/files/tree-rows.ts';

/** Letters that follow each other no slower than this are one name. */
const TYPING_MS = 800;

/** What the keys do to the row that has the focus. */
@Service()
export class TreeKeyboard {
  readonly #ui = inject(UiStateService);
  readonly #model = inject(FileTreeModel);
  readonly #cursor = inject(TreeCursor);
  readonly #editing = inject(TreeEditing);
  #typed = { text: '', at: -Infinity };

  readonly #actions: Readonly<Record<string, (row: TreeRow) => unknown>> = {
    enter: ({ path }) => this.#ui.open(path),
    'mod+enter': ({ path }) => this.#ui.openInNewTab(path),
    arrowright: (row) => (row.collapsed ? this.#model.toggleFolder(row.path) : this.#goInside(row)),
    arrowleft: (row) =>
      row.kind === 'directory' && !row.collapsed ? this.#model.toggleFolder(row.path) : this.#goToParent(),
    f2: (row) => this.#editing.startRename(row),
    'mod+shift+m': (row) => this.#editing.startMove(row),
    delete: (row) => this.#editing.deleteNode(row),
    'mod+backspace': (row) => this.#editing.deleteNode(row),
  };

  /** `page` is how many rows are in view. */
  press(event: KeyboardEvent, page: number): void {
    const row = this.#cursor.row();
    if (!row || event.defaultPrevented || event.target instanceof HTMLInputElement) return;
    const chord = chordOf(event);
    const act = this.#actions[chord];
    const next = chord.includes('+') ? null : rowAfter(event.key, this.#cursor.lines(), this.#cursor.index(), page);
    if (act) act(row);
    else if (next !== null) this.#go(next);
    else if (!this.#type(event, row)) return;
    // Letters after another key begin a name of their own.
    if (act || next !== null) this.#typed.at = -Infinity;
    event.preventDefault();
  }

  /** Finds rows by their names. */
  #type({ key, timeStamp, metaKey, ctrlKey, altKey }: KeyboardEvent, row: TreeRow): boolean {
    if (key.length !== 1 || metaKey || ctrlKey || altKey) return false;
    const isOneName = timeStamp - this.#typed.at < TYPING_MS;
    if (key === ' ' && !isOneName) {
      void this.#ui.open(row.path);
      return true;
    }
    this.#typed = { text: isOneName ? this.#typed.text + key : key, at: timeStamp };
    const found = rowNamed(this.#typed.text, this.#cursor.lines(), this.#cursor.index());
    if (found !== null) this.#go(found);
    return true;
  }

  #goInside({ depth }: TreeRow): void {
    const next = this.#cursor.index() + 1;
    if ((this.#cursor.lines()[next]?.depth ?? 0) > depth) this.#go(next);
  }

  #goToParent(): void {
    const parent = parentRow(this.#cursor.lines(), this.#cursor.index());
    if (parent >= 0) this.#go(parent);
  }

  #go(index: number): void {
    this.#cursor.focus(this.#cursor.lines()[index]?.path);
  }
}
