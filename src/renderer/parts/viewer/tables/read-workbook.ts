import { type CellObject, read, type WorkSheet } from '@e965/xlsx';
import { asTable, ROWS_READ, type Table } from './tables.ts';

/** Every sheet, its cells as the spreadsheet shows them. */
export function readWorkbook(bytes: ArrayBuffer): Table[] {
  const workbook = read(bytes, { dense: true, cellDates: true, sheetRows: ROWS_READ });
  return workbook.SheetNames.map((name) => asTable(name, rowsOf(workbook.Sheets[name])));
}

/** From the first column and row in use to the last: many a sheet has a million formatted but empty cells. */
function rowsOf(sheet: WorkSheet | undefined): string[][] {
  const rows = Array.from(sheet?.['!data'] ?? [], (row) => Array.from(row ?? [], textOf));
  const isUsed = (row: string[]): boolean => row.some(Boolean);
  const used = rows.slice(rows.findIndex(isUsed), rows.findLastIndex(isUsed) + 1);
  const first = Math.min(...used.map((row) => row.findIndex(Boolean)).filter((column) => column >= 0));
  return used.map((row) => row.slice(first, row.findLastIndex(Boolean) + 1));
}

const textOf = (cell?: CellObject): string => cell?.w ?? (cell?.v === undefined ? '' : String(cell.v));
