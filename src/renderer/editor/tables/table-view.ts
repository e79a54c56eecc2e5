import type { ChangeDesc, Text, TransactionSpec } from '@codemirror/state';
import { type Command, type EditorView, runScopeHandlers } from '@codemirror/view';
import type { SyntaxNode } from '@lezer/common';
import { editorRedo, editorUndo } from '../core/undo.ts';
import { watchSize } from '../media/measure.ts';
import type { EditorContext, TableBarActions, TableBarState } from '../options.ts';
import { BarSlot } from './bar-slot.ts';
import { CellGrid, type Cursor } from './cell-grid.ts';
import { align, type Change, CHANGES } from './change-table.ts';
import { mergeTyping } from './merge-typing.ts';
import { type OpenTable, openTable, setOpenTable } from './open-table.ts';
import {
  changeTable,
  restoreTable,
  type Place,
  positionIn,
  readTable,
  type Table,
  tableNear,
  tableText,
} from './table.ts';

/** What is typed goes into the page with each pause too, not only when the cursor leaves the cell. */
const PAUSE_MS = 1000;

/** The scopes of the keys that work in a cell and in the bar. */
export const CELL_KEYS = 'cvl-table-cell';
export const BAR_KEYS = 'cvl-table-bar';

const LINE_BREAKS = ['insertLineBreak', 'insertParagraph'];

/** A table drawn in the page, whose cells are edited in place. */
export class TableView implements OpenTable {
  static readonly #views = new WeakMap<Element, TableView>();
  static readonly of = (dom: Element): TableView | undefined => TableView.#views.get(dom);

  readonly dom = document.createElement('div');
  readonly #view: EditorView;
  readonly #grid: CellGrid;
  readonly #bar: BarSlot | undefined;
  readonly #stopWatching: () => void;
  /** The table as it was last read from the page or written there. */
  #saved: Table;
  #typed = false;
  #pause: ReturnType<typeof setTimeout> | undefined;
  /** Where the table begins, kept up while it is open. */
  #position = 0;
  #place: Place | null = null;
  /** The editor has no use for the element any more, or is about to take it away. */
  #gone = false;
  #drawing = false;

  constructor(view: EditorView, table: Table, readOnly: boolean, mountBar: EditorContext['mountTableBar']) {
    TableView.#views.set(this.dom, this);
    this.#view = view;
    this.#saved = table;
    this.#grid = new CellGrid(table, !readOnly);
    this.dom.className = 'cvl-table';
    const scroller = document.createElement('div');
    scroller.className = 'cvl-table-scroll';
    scroller.append(this.#grid.dom);
    this.dom.append(scroller);
    this.#stopWatching = watchSize(view, this.dom);
    if (readOnly) return;
    if (mountBar) {
      this.#bar = new BarSlot(view, mountBar, this.#actions());
      this.dom.append(this.#bar.dom);
    }
    this.#listen();
  }

  /** The table of an editor in which somebody works. */
  static focusedIn(view: EditorView): TableView | undefined {
    const dom = document.activeElement?.closest('.cvl-table');
    return dom && view.contentDOM.contains(dom) ? TableView.of(dom) : undefined;
  }

  /** The table drawn at a position's line. */
  static at(view: EditorView, position: number): TableView | undefined {
    const { doc } = view.state;
    return [...view.contentDOM.querySelectorAll('.cvl-table')]
      .flatMap((dom) => TableView.of(dom) ?? [])
      .find((table) => {
        const node = table.#node();
        return node && doc.lineAt(node.from).from <= position && doc.lineAt(node.to).to >= position;
      });
  }

  /* ---------- what the page says ---------- */

  /** Shows what the page says now; false when this element is needed for another table. */
  show(table: Table): boolean {
    if (openTable(this.#view) === this && !this.#isAtItsPlace(table)) return false;
    // What is being typed is laid over the new table as soon as the editor takes changes again.
    if (this.#typed) queueMicrotask(() => this.save());
    else this.#draw(table);
    return true;
  }

  follow(changes: ChangeDesc): void {
    this.#position = changes.mapPos(this.#position, 1);
    // Another text altogether: a form shows its next record.
    if (changes.touchesRange(0, changes.length) === 'cover') this.#typed = false;
  }

  save(): void {
    clearTimeout(this.#pause);
    if (!this.#typed) return;
    this.#typed = false;
    const { state } = this.#view;
    const node = this.#node();
    const { table, placeOf } = mergeTyping(this.#saved, this.#grid.read(), node ? readTable(state, node) : this.#saved);
    const { cursor } = this.#grid;
    this.#write(table, cursor && { ...placeOf(cursor), offset: cursor.offset }, node);
  }

  destroy(): void {
    const { cursor } = this.#grid;
    this.#gone = true;
    this.#stopWatching();
    this.#bar?.destroy();
    if (this.#typed || cursor) queueMicrotask(() => this.#leaveBehind(cursor));
  }

  /** The element went while somebody worked in it: scrolled far away, or shown as source. Their work goes on there. */
  #leaveBehind(cursor: Cursor | null): void {
    const view = this.#view;
    if (!view.dom.isConnected) return;
    this.save();
    const node = this.#node();
    if (!cursor || !node || view.state.readOnly || document.activeElement !== document.body) return;
    view.dispatch({ selection: { anchor: positionIn(view.state, node, cursor) } });
    view.focus();
  }

  /* ---------- what somebody does ---------- */

  /** The cells, for keys and commands that move in them or change their text. */
  get cells(): CellGrid {
    return this.#grid;
  }

  /** A cell's text was changed by something else than typing. */
  noteTyping(): void {
    this.#typed = true;
    clearTimeout(this.#pause);
    this.#pause = setTimeout(() => this.save(), PAUSE_MS);
  }

  change(change: Change): void {
    this.save();
    const [table, place] = change(this.#saved, this.#place ?? { row: 0, column: 0 });
    this.#write(table, { ...place, offset: Infinity });
    this.#showBar();
  }

  /** Goes on in the text above or below the table. */
  leave(side: -1 | 1): void {
    this.save();
    const view = this.#view;
    const node = this.#node();
    view.focus();
    if (!node) return;
    const { doc } = view.state;
    const anchor =
      side > 0 ? Math.min(doc.lineAt(node.to).to + 1, doc.length) : Math.max(doc.lineAt(node.from).from - 1, 0);
    view.dispatch({ selection: { anchor }, scrollIntoView: true });
  }

  focusCell(): void {
    this.#grid.focus(this.#place ?? { row: 0, column: 0 });
  }

  focusBar(): void {
    this.#showBar();
    this.#bar?.dom.querySelector<HTMLElement>('button:enabled')?.focus();
  }

  #listen(): void {
    const { dom } = this;
    dom.addEventListener('pointerenter', () => this.#showBar());
    dom.addEventListener('focusin', () => {
      if (this.#drawing) return;
      this.#place = this.#grid.cursor ?? this.#place;
      this.#position = this.#view.posAtDOM(dom);
      setOpenTable(this.#view, this);
      this.#showBar();
    });
    dom.addEventListener('focusout', ({ relatedTarget }) => {
      if (this.#drawing || this.#gone) return;
      this.save();
      if (relatedTarget instanceof Node && dom.contains(relatedTarget)) return;
      this.#place = null;
      if (openTable(this.#view) === this) setOpenTable(this.#view, null);
    });
    dom.addEventListener('input', () => this.noteTyping());
    dom.addEventListener('keydown', (event) => {
      if (event.isComposing) return;
      const scope = this.#grid.cell ? CELL_KEYS : BAR_KEYS;
      if (runScopeHandlers(this.#view, event, scope)) event.preventDefault();
    });
    dom.addEventListener('beforeinput', (event) => {
      const step = { historyUndo: editorUndo, historyRedo: editorRedo }[event.inputType];
      if (!step && !LINE_BREAKS.includes(event.inputType)) return;
      event.preventDefault();
      if (step) this.step(step);
    });
  }

  /** One history for the page and its tables: a step back in a cell may go on in the text. */
  step(command: Command): boolean {
    this.save();
    return command(this.#view);
  }

  #showBar(): void {
    this.#bar?.show(this.#barState());
  }

  #barState(): TableBarState {
    const { rows, alignments } = this.#saved;
    const { row, column } = this.#place ?? { row: null, column: null };
    return {
      row: row === null || row === 0 ? null : row - 1,
      column,
      inHeader: row === 0,
      rowCount: rows.length - 1,
      columnCount: alignments.length,
      alignment: column === null ? null : (alignments[column] ?? null),
    };
  }

  #actions(): TableBarActions {
    const changes = Object.fromEntries(
      Object.entries(CHANGES).map(([name, change]) => [name, () => this.change(change)]),
    ) as Record<keyof typeof CHANGES, () => void>;
    return {
      ...changes,
      setAlignment: (alignment) => this.change(align(alignment)),
      editMarkdown: () => this.#edit((node) => ({ selection: { anchor: node.from } })),
      deleteTable: () =>
        this.#edit(({ from, to }, { length }) => ({
          changes: { from, to: Math.min(to + 1, length) },
          selection: { anchor: from },
          userEvent: 'delete.table',
        })),
    };
  }

  /** Goes on in the editor, at the table's place in the text. */
  #edit(edit: (node: SyntaxNode, doc: Text) => TransactionSpec): void {
    this.save();
    const view = this.#view;
    const node = this.#node();
    view.focus();
    if (node) view.dispatch(edit(node, view.state.doc), { scrollIntoView: true });
  }

  #node(): SyntaxNode | undefined {
    if (!this.#gone) this.#position = this.#view.posAtDOM(this.dom);
    return tableNear(this.#view.state, this.#position, this.#saved);
  }

  #isAtItsPlace(table: Table): boolean {
    const { state } = this.#view;
    const node = tableNear(state, this.#position, table);
    return node !== undefined && tableText(readTable(state, node)) === tableText(table);
  }

  #draw(table: Table, cursor?: Cursor | null): void {
    this.#saved = table;
    this.#drawing = true;
    this.#grid.draw(table, cursor);
    this.#drawing = false;
  }

  #write(table: Table, cursor: Cursor | null, node = this.#node()): void {
    const { state } = this.#view;
    this.#draw(table, cursor);
    const changes = node ? changeTable(state, node, table) : restoreTable(state, this.#position, table);
    if (changes) this.#view.dispatch({ changes, userEvent: 'input.table' });
  }
}
