import type { ChangeDesc, Text, TransactionSpec } from '@codemirror/state';
import { type Command, type EditorView, type Rect, runScopeHandlers } from '@codemirror/view';
import type { SyntaxNode } from '@lezer/common';
import { frontmatterEnd } from '../core/frontmatter.ts';
import { editorRedo, editorUndo } from '../core/undo.ts';
import { watchSize } from '../media/measure.ts';
import type { EditorContext } from '../options.ts';
import { BarSlot, type BarTarget } from './bar-slot.ts';
import { CellGrid, type Selected, type Target } from './cell-grid.ts';
import { cellAt, positionOf } from './cell-positions.ts';
import { type Change, fill } from './change-table.ts';
import { copiedCells } from './copied-cells.ts';
import { mergeTyping } from './merge-typing.ts';
import { type OpenTable, openTable, setOpenTable, showsSource } from './open-table.ts';
import { changeTable, readTable, restoreTable, type Table, tableNear, tableText } from './table.ts';

/** What is typed goes into the page with each pause too, not only when the cursor leaves the cell. */
const PAUSE_MS = 1000;

/** A table's border is no cell. */
const EDGE_PX = 4;

/** The scopes of the keys that work in a cell and in the bar. */
export const CELL_KEYS = 'cvl-table-cell';
export const BAR_KEYS = 'cvl-table-bar';

const LINE_BREAKS = ['insertLineBreak', 'insertParagraph'];

/** A table drawn in the page, whose cells are edited in place. */
export class TableView implements OpenTable, BarTarget {
  static readonly #views = new WeakMap<Element, TableView>();
  static readonly of = (dom: Element): TableView | undefined => TableView.#views.get(dom);

  readonly dom = document.createElement('div');
  readonly cells: CellGrid;
  readonly #view: EditorView;
  readonly #bar: BarSlot | undefined;
  readonly #stopWatching: () => void;
  /** The table as it was last read from the page or written there. */
  #saved: Table;
  #typed = false;
  #pause: ReturnType<typeof setTimeout> | undefined;
  /** Where somebody worked last. */
  #selected: Selected | null = null;
  /** Where the table begins: known from its element, and without that from the page's changes. */
  #position = 0;
  #gone = false;
  #drawing = false;

  constructor(view: EditorView, table: Table, readOnly: boolean, mountBar: EditorContext['mountTableBar']) {
    TableView.#views.set(this.dom, this);
    this.#view = view;
    this.#saved = table;
    this.cells = new CellGrid(table, !readOnly);
    const scroller = document.createElement('div');
    scroller.className = 'cvl-table-scroll';
    scroller.append(this.cells.dom);
    this.dom.append(scroller);
    this.#stopWatching = watchSize(view, this.dom);
    if (readOnly) return;
    if (mountBar) {
      this.#bar = new BarSlot(view, mountBar, this);
      this.dom.append(this.#bar.dom);
    }
    this.#listen();
  }

  /** The table in which somebody works, also while a menu has the focus. */
  static openIn(view: EditorView): TableView | undefined {
    const table = openTable(view);
    return table instanceof TableView && !view.hasFocus ? table : undefined;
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

  /* ---------- between the cells and the page ---------- */

  /** Shows what the page says now; false when this element is needed for another table. */
  show(table: Table): boolean {
    if (openTable(this.#view) === this && !this.#isHere(table)) return false;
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

  /** A cell's text was changed, and goes into the page soon. */
  noteTyping(): void {
    this.#typed = true;
    clearTimeout(this.#pause);
    this.#pause = setTimeout(() => this.save(), PAUSE_MS);
  }

  save(): void {
    clearTimeout(this.#pause);
    if (!this.#typed) return;
    this.#typed = false;
    const { state } = this.#view;
    const node = this.#node();
    const current = node ? readTable(state, node) : this.#saved;
    const { table, placeOf } = mergeTyping(this.#saved, this.cells.read(), current);
    const { selected } = this.cells;
    this.#write(table, selected && { ...selected, ...placeOf(selected) }, node);
  }

  destroy(): void {
    const { selected } = this.cells;
    this.#gone = true;
    this.#stopWatching();
    this.#bar?.destroy();
    if (this.#typed || selected) queueMicrotask(() => this.#leaveBehind(selected));
  }

  /** The element went while somebody worked in it: scrolled far away, or shown as source. They go on in the text. */
  #leaveBehind(selected: Selected | null): void {
    const view = this.#view;
    if (!view.dom.isConnected) return;
    this.save();
    if (openTable(view) === this) setOpenTable(view, null);
    if (!selected || view.state.readOnly || document.activeElement !== document.body) return;
    this.#putCursor(selected);
    view.focus();
  }

  #write(table: Table, selected: Target | null, node = this.#node()): void {
    const { state } = this.#view;
    this.#draw(table, selected);
    const changes = node ? changeTable(state, node, table) : restoreTable(state, this.#position, table);
    if (changes) this.#view.dispatch({ changes, userEvent: 'input.table' });
    this.followCursor();
  }

  #draw(table: Table, selected?: Target | null): void {
    this.#saved = table;
    this.#drawing = true;
    this.cells.draw(table, selected);
    this.#selected = this.cells.selected ?? this.#selected;
    this.#drawing = false;
  }

  #node(): SyntaxNode | undefined {
    if (!this.#gone) this.#position = this.#view.posAtDOM(this.dom);
    return tableNear(this.#view.state, this.#position, this.#saved);
  }

  #isHere(table: Table): boolean {
    const { state } = this.#view;
    const node = tableNear(state, this.#position, table);
    return node !== undefined && tableText(readTable(state, node)) === tableText(table);
  }

  /** The editor's cursor goes along, for all that looks at it: the toolbar, the link at the cursor, the next undo. */
  followCursor(): void {
    const { selected } = this.cells;
    if (!selected || this.#drawing || showsSource(this.#view.state)) return;
    this.#selected = selected;
    this.#putCursor(selected);
  }

  #putCursor({ row, column, head: offset }: Selected): void {
    const { state } = this.#view;
    const node = this.#node();
    const anchor = node && positionOf(state, node, { row, column, offset });
    const { main } = state.selection;
    if (anchor !== undefined && (!main.empty || main.head !== anchor)) this.#view.dispatch({ selection: { anchor } });
  }

  /** Where a character of the table's source is on screen. */
  boxAt(offset: number): Rect | null {
    const node = this.#node();
    const place = node && cellAt(this.#view.state, node, this.#position + offset);
    return place ? this.cells.boxOf(place) : null;
  }

  /* ---------- what somebody does ---------- */

  change(change: Change): void {
    this.save();
    const [table, place] = change(this.#saved, this.#selected ?? { row: 0, column: 0 });
    this.#write(table, place);
    this.#showBar();
  }

  /** One history for the page and its tables. */
  step(command: Command): boolean {
    this.save();
    return command(this.#view);
  }

  showSource(): void {
    this.#goOn((node) => ({ selection: { anchor: node.from } }));
  }

  remove(): void {
    this.#goOn(({ from, to }, doc) => ({
      changes: { from, to: Math.min(doc.lineAt(to).to + 1, doc.length) },
      selection: { anchor: from },
      userEvent: 'delete.table',
    }));
  }

  /** Goes on in the text above or below the table, in a new line where the page ends with it or begins. */
  leave(side: -1 | 1): void {
    this.#goOn(({ from, to }, doc) => {
      const end = doc.lineAt(side > 0 ? to : from)[side > 0 ? 'to' : 'from'];
      const isOuter = end === (side > 0 ? doc.length : frontmatterEnd(doc));
      if (!isOuter) return { selection: { anchor: end + side } };
      const anchor = side > 0 ? end + 1 : end;
      return { changes: { from: end, insert: '\n' }, selection: { anchor }, userEvent: 'input' };
    });
  }

  /** A press beside the table goes to the next cell, one above or below it to the text there. */
  pressBeside({ clientX, clientY }: MouseEvent): void {
    const { left, right, top, bottom } = this.dom.firstElementChild!.getBoundingClientRect();
    if (clientY < top || clientY > bottom) {
      this.leave(clientY < top ? -1 : 1);
      return;
    }
    const x = Math.min(Math.max(clientX, left + EDGE_PX), right - EDGE_PX);
    const cell = document.elementFromPoint(x, clientY)?.closest<HTMLTableCellElement>('th, td');
    if (cell) this.cells.select({ row: (cell.parentElement as HTMLTableRowElement).rowIndex, column: cell.cellIndex });
  }

  /** Goes on in the editor. */
  #goOn(edit: (node: SyntaxNode, doc: Text) => TransactionSpec): void {
    this.save();
    const view = this.#view;
    const node = this.#node();
    setOpenTable(view, null);
    view.focus();
    if (node) view.dispatch(edit(node, view.state.doc), { scrollIntoView: true });
  }

  /** Goes on in the cell where somebody worked last. */
  resume(): void {
    if (!this.cells.cell) this.cells.select(this.#selected ?? { row: 0, column: 0 });
  }

  takeFocus(): void {
    const { head } = this.#view.state.selection.main;
    const node = this.#node();
    if (node && node.from <= head && head <= node.to) this.resume();
  }

  focusBar(): void {
    this.#showBar();
    this.#bar?.focus();
  }

  #showBar(): void {
    this.#bar?.show(this.#saved, this.dom.contains(document.activeElement) ? this.#selected : null);
  }

  #listen(): void {
    const { dom } = this;
    dom.addEventListener('pointerenter', () => this.#showBar());
    dom.addEventListener('mousedown', (event) => {
      if (event.target !== dom || event.button !== 0) return;
      event.preventDefault();
      this.pressBeside(event);
    });
    dom.addEventListener('focusin', () => {
      if (this.#drawing) return;
      setOpenTable(this.#view, this);
      this.#selected = this.cells.selected ?? this.#selected;
      this.#showBar();
    });
    dom.addEventListener('focusout', () => {
      if (!this.#drawing && !this.#gone) this.save();
    });
    dom.addEventListener('input', () => this.noteTyping());
    dom.addEventListener('paste', (event) => {
      const copied = this.cells.cell && event.clipboardData && copiedCells(event.clipboardData);
      if (!copied) return;
      event.preventDefault();
      this.change(fill(copied));
    });
    dom.addEventListener('keydown', (event) => {
      const scope = this.cells.cell ? CELL_KEYS : BAR_KEYS;
      if (!event.isComposing && runScopeHandlers(this.#view, event, scope)) event.preventDefault();
    });
    dom.addEventListener('beforeinput', (event) => {
      const step = { historyUndo: editorUndo, historyRedo: editorRedo }[event.inputType];
      if (!step && !LINE_BREAKS.includes(event.inputType)) return;
      event.preventDefault();
      if (step) this.step(step);
    });
  }
}
