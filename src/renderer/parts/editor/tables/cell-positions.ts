import type { EditorState } from '@codemirror/state';
import type { SyntaxNode } from '@lezer/common';
import { cellsOf, type Place, rowsOf } from './table.ts';

/** A place in the text of a cell. */
interface CellPosition extends Place {
  readonly offset: number;
}

const written = (source: string, at: number): number => (source.startsWith('\\|', at) ? 2 : 1);

/** Where a place in a cell's text is in the page. */
export function positionOf(state: EditorState, table: SyntaxNode, { row, column, offset }: CellPosition): number {
  const line = rowsOf(table)[row];
  const cell = line && cellsOf(state, line)[column];
  if (!cell) return line?.to ?? table.to;
  const { source, from } = cell;
  let at = 0;
  for (let left = offset; left > 0 && at < source.length; left--) at += written(source, at);
  return from + at;
}

/** The cell that a position in the page belongs to, and the place in its text. */
export function cellAt(state: EditorState, table: SyntaxNode, position: number): CellPosition | null {
  const row = rowsOf(table).findIndex(({ from, to }) => from <= position && to >= position);
  if (row < 0) return null;
  const cells = cellsOf(state, rowsOf(table)[row]!);
  const column = Math.max(
    0,
    cells.findLastIndex(({ from }) => from <= position),
  );
  const { source, from } = cells[column]!;
  let offset = 0;
  for (let at = 0; from + at < position && at < source.length; offset++) at += written(source, at);
  return { row, column, offset };
}
