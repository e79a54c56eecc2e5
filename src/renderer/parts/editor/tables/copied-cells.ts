import type { Table } from './table.ts';

/** A cell, in quotes when its text has a tab, a quote or a line break, and what ends it. */
const CELL = /(?:"((?:[^"]|"")*)"(?![^\t\r\n])|([^\t\r\n]*))(\t|\r?\n|$)/y;

/** The cells of a spreadsheet or another table that were copied; null for text, which belongs into one cell. */
export function copiedCells(clipboard: DataTransfer): Table['rows'] | null {
  const text = clipboard.getData('text/plain').replace(/\r?\n$/, '');
  const isTable = /<td[\s>]/i.test(clipboard.getData('text/html'));
  const isCode = clipboard.types.includes('vscode-editor-data');
  if (!(isTable ? /[\t\n]/ : /\S\t/).test(text) || isCode) return null;
  return readCells(text);
}

export function readCells(text: string): Table['rows'] {
  const rows: string[][] = [[]];
  for (CELL.lastIndex = 0; ;) {
    const [, quoted, plain = '', end] = CELL.exec(text)!;
    rows.at(-1)!.push(quoted?.replaceAll('""', '"') ?? plain);
    if (!end) return rows;
    if (end !== '\t') rows.push([]);
  }
}
