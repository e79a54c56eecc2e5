/*
 * Binds the keys for three places: a table's cells, its bar, and the text lines just above or
 * below a table. `inTable` looks up the open table and turns a `Run` into a command; only an
 * explicit false passes the key on, so a run that returns nothing counts as handled. Keys for
 * cells and bar carry scopes that `TableView` runs from its own keydown listener, while the two
 * `enter` bindings work in the editor's text.
 */
import { cursorDocEnd, cursorDocStart } from '@codemirror/commands';
import { Prec } from '@codemirror/state';
import { type Command, type KeyBinding, keymap } from '@codemirror/view';
import { editorRedo, editorUndo } from '../core/undo.ts';
import type { CellGrid } from './cell-grid.ts';
import { CHANGES } from './change-table.ts';
import { BAR_KEYS, CELL_KEYS, TableView } from './table-view.ts';

/** Answers false when the key does what it does in any text. */
type Run = (table: TableView, cells: CellGrid) => boolean | void;

const inTable =
  (run: Run): Command =>
  (view) => {
    const table = TableView.openIn(view);
    return table !== undefined && run(table, table.cells) !== false;
  };

/** To the next or previous cell in reading order. Answers false where there is none. */
function step(cells: CellGrid, by: -1 | 1, anchor?: number): boolean {
  // Needs a selected cell. Cells are numbered through all rows: with 3 columns, row 1 column 2
  // going forward gives 1 * 3 + 2 + 1 = 6, which is row 2 column 0.
  const { row, column } = cells.selected!;
  const { rowCount, columnCount } = cells;
  const place = row * columnCount + column + by;
  if (place < 0 || place >= rowCount * columnCount) return false;
  cells.select({ row: Math.floor(place / columnCount), column: place % columnCount, anchor });
  return true;
}

const next: Run = (table, cells) => {
  // Past the last cell the table grows by a row, and the focus goes to that row's first cell.
  if (!step(cells, 1))
    table.change((current) => CHANGES.insertRowBelow(current, { row: cells.rowCount - 1, column: 0 }));
};

const sideways =
  (to: 'left' | 'right'): Run =>
  (table, cells) => {
    // Right goes forward only in left-to-right text; in a right-to-left cell the left arrow does.
    const by = (to === 'right') === cells.cell!.matches(':dir(ltr)') ? 1 : -1;
    const { anchor, head } = cells.selected!;
    // With text selected, or the cursor not yet at the edge it moves towards, the browser handles
    // the arrow.
    if (anchor !== head || head !== (by < 0 ? 0 : cells.cell!.textContent.length)) return false;
    if (!step(cells, by, by > 0 ? 0 : undefined)) table.leave(by);
  };

const upOrDown =
  (by: -1 | 1): Run =>
  (table, cells) => {
    if (!cells.isOnOuterLine(by)) return false;
    const { row, column } = cells.selected!;
    if (row + by < 0 || row + by >= cells.rowCount) table.leave(by);
    else cells.select({ row: row + by, column });
  };

const leaveBy =
  (move: Command): Command =>
  (view) => {
    // Leaving comes first: it saves the cell and gives the editor the focus, and `move` then sets
    // the final cursor.
    TableView.openIn(view)?.leave(1);
    return move(view);
  };

const inCell: readonly KeyBinding[] = [
  { key: 'Enter', run: inTable((table) => table.leave(1)), shift: inTable((table) => table.leave(1)) },
  { key: 'Escape', run: inTable((table) => table.leave(1)) },
  { key: 'Tab', run: inTable(next), shift: inTable((_table, cells) => void step(cells, -1)) },
  { key: 'ArrowUp', run: inTable(upOrDown(-1)) },
  { key: 'ArrowDown', run: inTable(upOrDown(1)) },
  { key: 'ArrowLeft', run: inTable(sideways('left')) },
  { key: 'ArrowRight', run: inTable(sideways('right')) },
  { key: 'Mod-Home', mac: 'Cmd-ArrowUp', run: leaveBy(cursorDocStart) },
  { key: 'Mod-End', mac: 'Cmd-ArrowDown', run: leaveBy(cursorDocEnd) },
  // The browser would select the whole page.
  { key: 'Mod-a', run: inTable((_table, cells) => cells.select({ ...cells.selected!, anchor: 0, head: Infinity })) },
  { key: 'Mod-z', run: inTable((table) => void table.step(editorUndo)) },
  { key: 'Mod-y', mac: 'Mod-Shift-z', run: inTable((table) => void table.step(editorRedo)) },
  { key: 'Mod-Shift-z', run: inTable((table) => void table.step(editorRedo)) },
  { key: 'Alt-F10', run: inTable((table) => table.focusBar()) },
];

/** From the line above or below into the table, as if its rows were lines. */
const enter =
  (by: -1 | 1): Command =>
  (view) => {
    const { state } = view;
    const { main } = state.selection;
    const line = state.doc.lineAt(main.head);
    // Just across the line break; on the page's first or last line this falls outside the document
    // and is refused below.
    const beside = by > 0 ? line.to + 1 : line.from - 1;
    if (!main.empty || state.readOnly || beside < 0 || beside > state.doc.length) return false;
    const table = TableView.at(view, beside);
    if (!table) return false;
    // A long line takes up several on screen.
    const { head } = view.moveVertically(main, by > 0);
    if (head !== main.head && head >= line.from && head <= line.to) return false;
    table.cells.select({ row: by > 0 ? 0 : table.cells.rowCount - 1, column: 0 });
    return true;
  };

export const tableKeys = Prec.high(
  keymap.of([
    ...inCell.map((binding) => ({ ...binding, scope: CELL_KEYS })),
    { key: 'Escape', scope: BAR_KEYS, run: inTable((table) => table.resume()) },
    { key: 'ArrowDown', run: enter(1) },
    { key: 'ArrowUp', run: enter(-1) },
  ]),
);
