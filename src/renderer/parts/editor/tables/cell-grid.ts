import { isRightToLeft } from '../core/text-direction.ts';
import { type Place, plainText, type Table } from './table.ts';

/** A cell, and what is selected of its text. */
export interface Selected extends Place {
  readonly anchor: number;
  readonly head: number;
}

/** Where the focus is to go: to the end of a cell's text when nothing more is said. */
export type Target = Place & Partial<Selected>;

/** The cells of a table on screen: drawn, read back, and found by their place. */
export class CellGrid {
  readonly dom = document.createElement('table');
  readonly #editable: boolean;

  constructor(table: Table, editable: boolean) {
    this.#editable = editable;
    this.dom.createTHead();
    this.dom.createTBody();
    this.draw(table);
  }

  /**
   * Changes only what is different, so that a cell in which somebody works goes on as it was. The focus stays at its
   * place, or goes to another one.
   */
  draw({ rows, alignments }: Table, selected: Target | null = this.selected): void {
    const active = this.cell;
    this.dom.dir = isRightToLeft(rows[0]!.join(' ')) ? 'rtl' : 'ltr';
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
    if (selected && (disturbed || this.#cellAt(selected) !== this.cell)) this.select(selected);
  }

  read(): Table['rows'] {
    return [...this.dom.rows].map((row) => [...row.cells].map((cell) => plainText(cell.textContent)));
  }

  /** The cell that has the focus. */
  get cell(): HTMLTableCellElement | null {
    const cell = document.activeElement;
    return cell instanceof HTMLTableCellElement && this.dom.contains(cell) ? cell : null;
  }

  get selected(): Selected | null {
    const { cell } = this;
    const selection = getSelection();
    if (!cell || !selection) return null;
    return {
      row: (cell.parentElement as HTMLTableRowElement).rowIndex,
      column: cell.cellIndex,
      anchor: textBefore(cell, selection.anchorNode, selection.anchorOffset),
      head: textBefore(cell, selection.focusNode, selection.focusOffset),
    };
  }

  /** Puts the cursor at the end of a cell's text, or selects a part of it. */
  select({ anchor = Infinity, head = anchor, ...place }: Target): void {
    const cell = this.#cellAt(place);
    cell.focus();
    const text = cell.firstChild ?? cell;
    const { length } = cell.textContent;
    getSelection()?.setBaseAndExtent(text, Math.min(anchor, length), text, Math.min(head, length));
  }

  get rowCount(): number {
    return this.dom.rows.length;
  }

  get columnCount(): number {
    return this.dom.rows[0]!.cells.length;
  }

  /** Whether the cursor is on the first or the last of the lines that its cell's text takes up on screen. */
  isOnOuterLine(side: -1 | 1): boolean {
    const selection = getSelection();
    if (!this.cell || !selection?.isCollapsed) return false;
    const cursor = selection.getRangeAt(0).getBoundingClientRect();
    const text = document.createRange();
    text.selectNodeContents(this.cell);
    const { top, bottom } = text.getBoundingClientRect();
    // A cursor in an empty cell has no box.
    if (!cursor.height) return true;
    return side < 0 ? cursor.top < top + cursor.height / 2 : cursor.bottom > bottom - cursor.height / 2;
  }

  /** The box of a place in a cell's text. */
  boxOf({ offset, ...place }: Place & { offset: number }): DOMRect {
    const cell = this.#cellAt(place);
    const text = cell.firstChild;
    if (!text) return cell.getBoundingClientRect();
    const range = document.createRange();
    range.setStart(text, Math.min(offset, text.textContent!.length));
    return range.getBoundingClientRect();
  }

  #cellAt({ row, column }: Place): HTMLTableCellElement {
    const { rows } = this.dom;
    const { cells } = rows[Math.min(row, rows.length - 1)]!;
    return cells[Math.min(column, cells.length - 1)]!;
  }

  #section(row: number): HTMLTableSectionElement {
    return row === 0 ? this.dom.tHead! : this.dom.tBodies[0]!;
  }

  #newCell(row: number): HTMLTableCellElement {
    const cell = document.createElement(row === 0 ? 'th' : 'td');
    cell.dir = 'auto';
    // The arrow keys lead into a table. Tab would never lead out of it again: after the last cell it adds a row.
    if (this.#editable) Object.assign(cell, { contentEditable: 'plaintext-only', tabIndex: -1 });
    return cell;
  }
}

/** How many characters of a cell's text stand before a point in it. */
function textBefore(cell: Element, node: Node | null, offset: number): number {
  if (!node || !cell.contains(node)) return 0;
  const range = document.createRange();
  range.selectNodeContents(cell);
  range.setEnd(node, offset);
  return range.toString().length;
}
