/*
 * Computes changed tables without touching the page or the table passed in: each change takes a
 * table and a place, and answers new ones. `TableView.change` saves pending typing first, applies
 * the change, then writes the result and focuses the answered place. Row 0 is the header and keeps
 * its position throughout, and column changes edit `alignments` and the rows together so that
 * their widths agree. A move or deletion that is not possible answers the same content and place.
 */
import type { ColumnAlignment, TableBarActions } from '../options.ts';
import type { Place, Table } from './table.ts';

/** Answers the changed table, and where in it the focus belongs. */
export type Change = (table: Table, place: Place) => readonly [Table, Place];
type ChangeName = Exclude<keyof TableBarActions, 'setAlignment' | 'editMarkdown' | 'deleteTable'>;

const insertRow =
  (after: 0 | 1): Change =>
  ({ alignments, rows }, { row, column }) => {
    // Above the header is no place for a row, so inserting there gives row 1, as inserting below
    // it does.
    const at = Math.max(1, row + after);
    const empty = alignments.map(() => '');
    return [
      { alignments, rows: rows.toSpliced(at, 0, empty) },
      { row: at, column },
    ];
  };

const insertColumn =
  (after: 0 | 1): Change =>
  ({ alignments, rows }, { row, column }) => {
    const at = column + after;
    return [
      { alignments: alignments.toSpliced(at, 0, null), rows: rows.map((cells) => cells.toSpliced(at, 0, '')) },
      { row, column: at },
    ];
  };

/**
 * `to` counts in the list after the removal: moving 0 to 2 in a, b, c leaves b, c and then gives
 * b, c, a.
 */
const move = <T>(list: readonly T[], from: number, to: number): readonly T[] =>
  list.toSpliced(from, 1).toSpliced(to, 0, ...list.slice(from, from + 1));

const moveRow =
  (by: -1 | 1): Change =>
  (table, { row, column }) => {
    const to = row + by;
    if (row < 1 || to < 1 || to >= table.rows.length) return [table, { row, column }];
    return [
      { ...table, rows: move(table.rows, row, to) },
      { row: to, column },
    ];
  };

const moveColumn =
  (by: -1 | 1): Change =>
  ({ alignments, rows }, { row, column }) => {
    const to = column + by;
    if (to < 0 || to >= alignments.length)
      return [
        { alignments, rows },
        { row, column },
      ];
    return [
      { alignments: move(alignments, column, to), rows: rows.map((cells) => move(cells, column, to)) },
      { row, column: to },
    ];
  };

export const CHANGES: Readonly<Record<ChangeName, Change>> = {
  insertRowAbove: insertRow(0),
  insertRowBelow: insertRow(1),
  moveRowUp: moveRow(-1),
  moveRowDown: moveRow(1),
  deleteRow: ({ alignments, rows }, { row, column }) => {
    // The header stays. Deleting the last of 3 rows leaves 2, so the focus moves up to row 1.
    const left = row > 0 ? rows.toSpliced(row, 1) : rows;
    return [
      { alignments, rows: left },
      { row: Math.min(row, left.length - 1), column },
    ];
  },
  insertColumnLeft: insertColumn(0),
  insertColumnRight: insertColumn(1),
  moveColumnLeft: moveColumn(-1),
  moveColumnRight: moveColumn(1),
  deleteColumn: ({ alignments, rows }, { row, column }) => {
    // A table keeps at least one column.
    if (alignments.length < 2)
      return [
        { alignments, rows },
        { row, column },
      ];
    return [
      { alignments: alignments.toSpliced(column, 1), rows: rows.map((cells) => cells.toSpliced(column, 1)) },
      { row, column: Math.min(column, alignments.length - 2) },
    ];
  },
};

/** Lays copied cells over the table from a place on. It grows where they reach further. */
export const fill =
  (copied: Table['rows']): Change =>
  ({ alignments, rows }, { row, column }) => {
    // Two copied rows of 3 cells, laid at row 1 column 1 of a 2 by 2 table, need 1 + 2 = 3 rows
    // and 1 + 3 = 4 columns.
    const height = Math.max(rows.length, row + copied.length);
    const width = Math.max(alignments.length, ...copied.map((cells) => column + cells.length));
    // An empty copied cell still overwrites, since `??` falls back only where nothing was copied;
    // new cells outside the copy start empty.
    const filled = Array.from({ length: height }, (_row, y) =>
      Array.from({ length: width }, (_cell, x) => copied[y - row]?.[x - column] ?? rows[y]?.[x] ?? ''),
    );
    // The focus goes to the last copied cell, so `copied` must have at least one row.
    return [
      { alignments: Array.from({ length: width }, (_column, x) => alignments[x] ?? null), rows: filled },
      { row: row + copied.length - 1, column: column + copied.at(-1)!.length - 1 },
    ];
  };

/** Aligns a column; one that is aligned so already is aligned no more. */
export const align =
  (alignment: ColumnAlignment): Change =>
  ({ alignments, rows }, place) => [
    { alignments: alignments.with(place.column, alignments[place.column] === alignment ? null : alignment), rows },
    place,
  ];
