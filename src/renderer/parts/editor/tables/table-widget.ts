import { type EditorView, type Rect, WidgetType } from '@codemirror/view';
import { sameValue } from '@corvelane/protocol';
import type { EditorContext } from '../options.ts';
import type { Surroundings } from './surroundings.ts';
import { type Table, tableText } from './table.ts';
import { TableView } from './table-view.ts';

const ROW_HEIGHT = 41;

export class TableWidget extends WidgetType {
  readonly #table: Table;
  readonly #text: string;
  readonly #surroundings: Surroundings;
  readonly #readOnly: boolean;
  readonly #mountBar: EditorContext['mountTableBar'];

  constructor(table: Table, surroundings: Surroundings, readOnly: boolean, mountBar: EditorContext['mountTableBar']) {
    super();
    this.#table = table;
    this.#text = tableText(table);
    this.#surroundings = surroundings;
    this.#readOnly = readOnly;
    this.#mountBar = mountBar;
  }

  override eq(other: TableWidget): boolean {
    return (
      other.#text === this.#text &&
      other.#readOnly === this.#readOnly &&
      sameValue(other.#surroundings, this.#surroundings)
    );
  }

  override toDOM(view: EditorView): HTMLElement {
    const { dom } = new TableView(view, this.#table, this.#readOnly, this.#mountBar);
    this.#dress(dom);
    return dom;
  }

  /** Keeps the element where it can, and with it the focus of somebody who works in the table. */
  override updateDOM(dom: HTMLElement, _view: EditorView, before: TableWidget): boolean {
    if (before.#readOnly !== this.#readOnly || !TableView.of(dom)?.show(this.#table)) return false;
    this.#dress(dom);
    return true;
  }

  #dress(dom: HTMLElement): void {
    const { className, listLevel } = this.#surroundings;
    dom.className = `cvl-table ${className}`;
    dom.style.setProperty('--cvl-list-level', String(listLevel));
  }

  override destroy(dom: HTMLElement): void {
    TableView.of(dom)?.destroy();
  }

  override coordsAt(dom: HTMLElement, offset: number): Rect | null {
    return TableView.of(dom)?.boxAt(offset) ?? null;
  }

  override get estimatedHeight(): number {
    return this.#table.rows.length * ROW_HEIGHT;
  }

  override ignoreEvent(): boolean {
    return true;
  }
}
