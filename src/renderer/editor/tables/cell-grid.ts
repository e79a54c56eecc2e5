import { type Place, plainText, type Table } from './table.ts';

/** A place in the text of a cell. */
export interface Cursor extends Place {
  readonly offset: number;
}

/** The cells of a table on screen: drawn, read back, and found by their place. */
export class CellGrid {
  readonly dom = document.createElement('table');
  readonly #editable: boolean;

  constructor(table: Table, editable: boolean) {
    this.#editable = editable;
    this.dom.createTHead();
    this.dom.createTBody();
    this.draw(table, null);
  }

  /** Changes only what is different, so that a cell in which somebody works goes on as it was. */
  draw({ rows, alignments }: Table, cursor = this.cursor): void {
    const active = document.activeElement;
    let disturbed = false;
    const drawn = [...this.dom.rows];
    while (drawn.length > rows.length) drawn.pop()!.remove();
    for (const [index, texts] of rows.entries()) {
      const row = drawn[index] ?? this.#section(index).insertRow();
      while (row.cells.length > texts.length) row.deleteCell(-1);
      while (row.cells.length < texts.length) row.append(this.#newCell(index));
      for (const [column, cell] of [...row.cells].entries()) {
        const text = texts[column]!;
        cell.style.textAlign = alignments[column] ?? '';
        if ((cell === active ? plainText(cell.textContent) : cell.textContent) === text) continue;
        cell.textContent = text;
        disturbed ||= cell === active;
      }
    }
    const place = this.cursor;
    if (cursor && (disturbed || place?.row !== cursor.row || place.column !== cursor.column)) this.focus(cursor);
  }

  read(): Table['rows'] {
    return [...this.dom.rows].map((row) => [...row.cells].map((cell) => plainText(cell.textContent)));
  }

  /** The text of the cell that has the focus, and what is selected of it. */
  get selectedText(): { text: string; anchor: number; head: number } | null {
    const { cell } = this;
    return cell && { text: cell.textContent, ...selectionIn(cell) };
  }

  replaceText(text: string, { anchor, head }: { anchor: number; head: number }): void {
    const { cell } = this;
    if (!cell) return;
    cell.textContent = text;
    const node = cell.firstChild ?? cell;
    getSelection()?.setBaseAndExtent(node, anchor, node, head);
  }

  get rowCount(): number {
    return this.dom.rows.length;
  }

  get columnCount(): number {
    return this.dom.rows[0]!.cells.length;
  }

  get cell(): HTMLTableCellElement | null {
    const cell = document.activeElement;
    return cell instanceof HTMLTableCellElement && this.dom.contains(cell) ? cell : null;
  }

  get cursor(): Cursor | null {
    const { cell } = this;
    if (!cell) return null;
    const { rowIndex: row } = cell.parentElement as HTMLTableRowElement;
    return { row, column: cell.cellIndex, offset: selectionIn(cell).head };
  }

  /** Puts the cursor into a cell, at its end when no offset is given. */
  focus({ row, column, offset = Infinity }: Place & { offset?: number }): void {
    const { rows } = this.dom;
    const { cells } = rows[Math.min(row, rows.length - 1)]!;
    const cell = cells[Math.min(column, cells.length - 1)]!;
    cell.focus();
    const text = cell.firstChild;
    getSelection()?.collapse(text ?? cell, text ? Math.min(offset, text.textContent!.length) : 0);
  }

  /** Whether the cursor is at the start or the end of its cell's text, with nothing selected. */
  isAtEnd(side: -1 | 1): boolean {
    const { cell } = this;
    if (!cell || !getSelection()?.isCollapsed) return false;
    return selectionIn(cell).head === (side < 0 ? 0 : cell.textContent.length);
  }

  /** Whether the cursor is on the first or last of the lines that its cell's text takes up. */
  isOnLastLine(side: -1 | 1): boolean {
    const { cell } = this;
    const selection = getSelection();
    if (!cell || !selection?.isCollapsed) return false;
    const cursor = selection.getRangeAt(0).getBoundingClientRect();
    const text = document.createRange();
    text.selectNodeContents(cell);
    const { top, bottom } = text.getBoundingClientRect();
    // A cursor in an empty cell has no box at all.
    if (!cursor.height) return true;
    return side < 0 ? cursor.top < top + cursor.height / 2 : cursor.bottom > bottom - cursor.height / 2;
  }

  #section(row: number): HTMLTableSectionElement {
    return row === 0 ? this.dom.tHead! : this.dom.tBodies[0]!;
  }

  #newCell(row: number): HTMLTableCellElement {
    const cell = document.createElement(row === 0 ? 'th' : 'td');
    if (this.#editable) cell.contentEditable = 'plaintext-only';
    return cell;
  }
}

/** The selection in characters of the cell's text. */
function selectionIn(cell: Element): { anchor: number; head: number } {
  const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection()!;
  const before = (node: Node | null, offset: number): number => {
    if (!node || !cell.contains(node)) return 0;
    const range = document.createRange();
    range.selectNodeContents(cell);
    range.setEnd(node, offset);
    return range.toString().length;
  };
  return { anchor: before(anchorNode, anchorOffset), head: before(focusNode, focusOffset) };
}
