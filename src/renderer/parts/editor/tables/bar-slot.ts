/*
 * Holds the element for a table's toolbar and has its content mounted from outside. `show` reduces
 * the table and the cursor's place to a plain state, and mounts anew when that differs from the
 * last one. Presses go the other way, through actions built once in the constructor, to the
 * `BarTarget`.
 */
import { type EditorView, logException } from '@codemirror/view';
import { sameValue } from '@corvelane/protocol';
import type { EditorContext, TableBarActions, TableBarState, Teardown } from '../options.ts';
import { align, type Change, CHANGES } from './change-table.ts';
import type { Place, Table } from './table.ts';

/** What the bar's buttons do. */
export interface BarTarget {
  change(change: Change): void;
  showSource(): void;
  remove(): void;
}

/** Where a table's bar shows. It is mounted anew whenever it would look different. */
export class BarSlot {
  readonly dom = document.createElement('div');
  readonly #view: EditorView;
  readonly #mount: NonNullable<EditorContext['mountTableBar']>;
  readonly #actions: TableBarActions;
  #state: TableBarState | undefined;
  #unmount: Teardown | undefined;

  constructor(view: EditorView, mount: NonNullable<EditorContext['mountTableBar']>, target: BarTarget) {
    this.dom.className = 'cvl-table-bar';
    this.#view = view;
    this.#mount = mount;
    this.#actions = actionsOn(target);
  }

  show(table: Table, place: Place | null): void {
    const state = stateOf(table, place);
    // A bar that has the focus stays even if the state differs, since a new mount would remove the
    // focused button.
    if (this.dom.contains(document.activeElement) || sameValue(state, this.#state)) return;
    this.destroy();
    // Set after `destroy`, which clears it, and before the mount, so that a mount that throws is
    // not tried again for the same state.
    this.#state = state;
    try {
      this.#unmount = this.#mount(this.dom, { state, actions: this.#actions });
    } catch (error) {
      logException(this.#view.state, error, 'table bar mount');
    }
  }

  focus(): void {
    this.dom.querySelector<HTMLElement>('button:enabled')?.focus();
  }

  destroy(): void {
    this.#unmount?.();
    this.#unmount = undefined;
    this.#state = undefined;
    this.dom.replaceChildren();
  }
}

/**
 * Row 0 is the header and does not count: place row 3 becomes row 2, and four rows give a count of
 * 3. In the header `row` is null, as it is without a place; `inHeader` tells the two apart.
 */
const stateOf = ({ rows, alignments }: Table, place: Place | null): TableBarState => ({
  row: place && place.row > 0 ? place.row - 1 : null,
  column: place && place.column,
  inHeader: place?.row === 0,
  rowCount: rows.length - 1,
  columnCount: alignments.length,
  alignment: (place && alignments[place.column]) ?? null,
});

function actionsOn(target: BarTarget): TableBarActions {
  const changes = Object.entries(CHANGES).map(([name, change]) => [name, () => target.change(change)] as const);
  return {
    ...(Object.fromEntries(changes) as Record<keyof typeof CHANGES, () => void>),
    setAlignment: (alignment) => target.change(align(alignment)),
    editMarkdown: () => target.showSource(),
    deleteTable: () => target.remove(),
  };
}
