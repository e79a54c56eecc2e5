import type { Place, Table } from './table.ts';

/** A row or column of the merged table: where it stands in the table that was typed in, and in the changed one. */
interface Line {
  readonly typed?: number;
  readonly changed?: number;
}

interface Merged {
  readonly table: Table;
  /** Where a place of the typed table is now. */
  readonly placeOf: (place: Place) => Place;
}

/**
 * Somebody typed in cells of a table that was changed elsewhere meanwhile. The result is the changed table with what was
 * typed in place; a row or column that is gone comes back when something was typed in it.
 */
export function mergeTyping(before: Table, typed: Table['rows'], changed: Table): Merged {
  const isTyped = (row: number, column: number): boolean => typed[row]![column] !== before.rows[row]![column];
  const indexes = (length: number): readonly number[] => Array.from({ length }, (_, index) => index);
  const [rowIndexes, columnIndexes] = [indexes(before.rows.length), indexes(before.alignments.length)];

  const columns = follow(before.rows[0]!, changed.rows[0]!, (column) => rowIndexes.some((row) => isTyped(row, column)));
  const common = columns.filter(({ typed: from, changed: to }) => from !== undefined && to !== undefined);
  const rows = follow(
    before.rows.map((row) => common.map((column) => row[column.typed!]).join('\n')),
    changed.rows.map((row) => common.map((column) => row[column.changed!]).join('\n')),
    (row) => columnIndexes.some((column) => isTyped(row, column)),
  );

  const text = (row: Line, column: Line): string => {
    const own = row.typed !== undefined && column.typed !== undefined;
    if (own && isTyped(row.typed, column.typed)) return typed[row.typed]![column.typed]!;
    if (row.changed !== undefined && column.changed !== undefined) return changed.rows[row.changed]![column.changed]!;
    return own ? before.rows[row.typed]![column.typed]! : '';
  };
  const find = (lines: readonly Line[], index: number): number =>
    Math.max(
      0,
      lines.findIndex((line) => line.typed === index),
    );
  return {
    table: {
      alignments: columns.map(
        (column) =>
          (column.changed === undefined ? before.alignments[column.typed!] : changed.alignments[column.changed]) ??
          null,
      ),
      rows: rows.map((row) => columns.map((column) => text(row, column))),
    },
    placeOf: ({ row, column }) => ({ row: find(rows, row), column: find(columns, column) }),
  };
}

/** Pairs lines from both ends as far as they are alike, and those between by their order. */
function follow(
  before: readonly string[],
  changed: readonly string[],
  keep: (index: number) => boolean,
): readonly Line[] {
  const shorter = Math.min(before.length, changed.length);
  let start = 0;
  while (start < shorter && before[start] === changed[start]) start++;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === changed.at(-1 - end)) end++;

  const growth = changed.length - before.length;
  const lines: Line[] = changed.map((_, index) => {
    if (index >= changed.length - end) return { changed: index, typed: index - growth };
    return index < before.length - end ? { changed: index, typed: index } : { changed: index };
  });
  const lost = before.map((_, index) => index).slice(changed.length - end, before.length - end);
  return lines.toSpliced(changed.length - end, 0, ...lost.filter(keep).map((typed) => ({ typed })));
}
