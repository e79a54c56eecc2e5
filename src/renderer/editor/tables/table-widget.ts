/*
 * Connects the editor's widget life cycle to the table view that owns the element. The widget
 * itself only holds the table and its settings; the view is found again through the element, so it
 * can outlive the widget that made it.
 */
import { type EditorView, type Rect, WidgetType } from '@codemirror/view';
import type { EditorContext } from '../options.ts';
import { type Table, tableText } from './table.ts';
import { TableView } from './table-view.ts';

const ROW_HEIGHT = 41;

export class TableWidget extends WidgetType {
  readonly #table: Table;
  readonly #text: string;
  readonly #readOnly: boolean;
  readonly #mountBar: EditorContext['mountTableBar'];

  constructor(table: Table, readOnly: boolean, mountBar: EditorContext['mountTableBar']) {
    super();
    this.#table = table;
    this.#text = tableText(table);
    this.#readOnly = readOnly;
    this.#mountBar = mountBar;
  }

  override eq(other: TableWidget): boolean {
    // Compares the tables by their text, worked out once in the constructor.
    return other.#text === this.#text && other.#readOnly === this.#readOnly;
  }

  override toDOM(view: EditorView): HTMLElement {
    return new TableView(view, this.#table, this.#readOnly, this.#mountBar).dom;
  }

  /** Keeps the element where it can, and with it the focus of somebody who works in the table. */
  override updateDOM(dom: HTMLElement, _view: EditorView, before: TableWidget): boolean {
    // A change of read-only needs a new element, because the view sets up editing only in its
    // constructor. False, also from show, makes the editor build one.
    return before.#readOnly === this.#readOnly && (TableView.of(dom)?.show(this.#table) ?? false);
  }

  override destroy(dom: HTMLElement): void {
    TableView.of(dom)?.destroy();
  }

  override coordsAt(dom: HTMLElement, offset: number): Rect | null {
    return TableView.of(dom)?.boxAt(offset) ?? null;
  }

  override get estimatedHeight(): number {
    // Counts the header row too: three rows give 123.
    return this.#table.rows.length * ROW_HEIGHT;
  }

  override ignoreEvent(): boolean {
    // The editor keeps out of events inside the table, which has its own listeners.
    return true;
  }
}
