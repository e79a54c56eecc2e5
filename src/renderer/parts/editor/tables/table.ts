import type { ChangeSpec, EditorState } from '@codemirror/state';
import type { SyntaxNode } from '@lezer/common';
import { changeTo } from '../core/shared-text.ts';
import type { ColumnAlignment } from '../options.ts';
import { eachBlock } from '../preview/each-block.ts';

/** A table as it is drawn and edited. The first row is the header; all rows are equally long. */
export interface Table {
  readonly alignments: readonly ColumnAlignment[];
  readonly rows: readonly (readonly string[])[];
}

/** The header is row 0. */
export interface Place {
  readonly row: number;
  readonly column: number;
}

const emptyRow = (length: number): readonly string[] => Array<string>(length).fill('');

export const NEW_TABLE: Table = { alignments: [null, null, null], rows: [emptyRow(3), emptyRow(3), emptyRow(3)] };

/* ---------- reading ---------- */

export function readTable(state: EditorState, node: SyntaxNode): Table {
  const rows = rowsOf(node).map((row) => cellsOf(state, row).map(({ text }) => text));
  const alignments = readAlignments(state, node);
  const width = Math.max(alignments.length, ...rows.map((row) => row.length));
  return {
    alignments: [...alignments, ...Array<ColumnAlignment>(width - alignments.length).fill(null)],
    rows: rows.map((row) => [...row, ...emptyRow(width - row.length)]),
  };
}

export const rowsOf = (node: SyntaxNode): readonly SyntaxNode[] => [
  ...node.getChildren('TableHeader'),
  ...node.getChildren('TableRow'),
];

interface Cell {
  readonly text: string;
  /** The text as it is written, and where. */
  readonly source: string;
  readonly from: number;
}

/** Cells lie between the bars, whether or not anything is in them; the grammar names only the full ones. */
export function cellsOf(state: EditorState, row: SyntaxNode): readonly Cell[] {
  const bars = row.getChildren('TableDelimiter');
  const starts = [row.from, ...bars.map(({ to }) => to)];
  const ends = [...bars.map(({ from }) => from), row.to];
  return starts
    .map((start, index) => {
      const space = state.sliceDoc(start, ends[index]);
      const source = space.trim();
      const from = start + (source ? space.length - space.trimStart().length : Math.min(1, space.length));
      return { text: source.replaceAll('\\|', '|'), source, from };
    })
    .filter(({ text }, index) => text || (index > 0 && index < bars.length));
}

function readAlignments(state: EditorState, node: SyntaxNode): readonly ColumnAlignment[] {
  const line = node.getChild('TableDelimiter');
  if (!line) return [];
  const columns = state.sliceDoc(line.from, line.to).split('|');
  return columns
    .map((column) => column.trim())
    .filter(Boolean)
    .map((column) => {
      if (column.endsWith(':')) return column.startsWith(':') ? 'center' : 'right';
      return column.startsWith(':') ? 'left' : null;
    });
}

/* ---------- writing ---------- */

const RULES = { left: ':---', center: ':---:', right: '---:' };

/** A table as Markdown. Two tables that read the same are written the same. */
export function tableText({ alignments, rows: [header = [], ...body] }: Table, lineBreak = '\n'): string {
  const rule = alignments.map((alignment) => (alignment ? RULES[alignment] : '---'));
  return [header.map(cellText), rule, ...body.map((row) => row.map(cellText))]
    .map((cells) => `| ${cells.join(' | ')} |`)
    .join(lineBreak);
}

/** A cell's text has no line breaks and no blanks at its ends. */
export const plainText = (text: string): string => text.replace(/\s*[\r\n]+\s*/g, ' ').trim();

/** A bar would end the cell. One that is escaped already is not escaped again, which would free it. */
const cellText = (text: string): string =>
  plainText(text).replace(/(\\*)\|/g, (bar, escapes: string) => (escapes.length % 2 ? bar : `${escapes}\\|`)) || ' ';

/** What makes a table in the page another one; null when it is that already. */
export function changeTable(state: EditorState, node: SyntaxNode, table: Table): ChangeSpec | null {
  if (tableText(readTable(state, node)) === tableText(table)) return null;
  // In a quote or a list, each line begins with what keeps it there.
  const [header, rule] = [node.getChild('TableHeader')!, node.getChild('TableDelimiter')!];
  const text = tableText(table, state.sliceDoc(header.to, rule.from));
  const change = changeTo(state.doc.slice(node.from, node.to), text);
  return change && { from: node.from + change.from, to: node.from + change.to, insert: change.insert };
}

/* ---------- finding ---------- */

/** The tables that begin in a stretch of the page. */
export function tablesIn(state: EditorState, from: number, to: number): readonly SyntaxNode[] {
  const found: SyntaxNode[] = [];
  eachBlock(state, { from, to }, ({ name, node }) => {
    if (name === 'Table' && node.from >= from && node.from < to) found.push(node);
  });
  return found;
}

/** The table that begins on a position's line, else the nearest one of the same size. */
export function tableNear(state: EditorState, position: number, { rows, alignments }: Table): SyntaxNode | undefined {
  const line = state.doc.lineAt(Math.min(position, state.doc.length));
  const [here] = tablesIn(state, line.from, line.to + 1);
  if (here) return here;
  return tablesIn(state, 0, state.doc.length)
    .filter((node) => {
      const other = readTable(state, node);
      return other.rows.length === rows.length && other.alignments.length === alignments.length;
    })
    .toSorted((a, b) => Math.abs(a.from - position) - Math.abs(b.from - position))[0];
}

/** Brings back a table that is gone from the page. */
export function restoreTable({ doc }: EditorState, position: number, table: Table): ChangeSpec {
  const { from, to, text } = doc.lineAt(Math.min(position, doc.length));
  return text.trim() ? { from, insert: `${tableText(table)}\n\n` } : { from: to, insert: `${tableText(table)}\n` };
}
