import { read, type CellObject, type WorkSheet } from '@e965/xlsx';
import { isText } from './is-text.ts';

/** The first bytes of a zip, of an older Office file, and of the oldest. */
const SIGNATURES = [0x50, 0xd0, 0x09];

/** Every sheet of a workbook, its cells as the spreadsheet shows them. */
export function extractSheet(bytes: Uint8Array): string {
  // The reader takes whatever it does not know for CSV, which many files named like a spreadsheet are.
  if (!SIGNATURES.includes(bytes[0]!) && !isText(bytes)) throw new Error('This file is not a spreadsheet.');
  // Without stubs a formula that was never calculated would be missing.
  const workbook = read(bytes, { type: 'array', dense: true, cellDates: true, cellFormula: true, sheetStubs: true });
  return workbook.SheetNames.map((name) => `## Sheet: ${name}\n${textOf(workbook.Sheets[name]!)}`).join('\n\n');
}

/**
 * The rows that hold anything, from the first column in use to the last. Formatted but empty cells do not count:
 * many a sheet has a million of them.
 */
function textOf(sheet: WorkSheet): string {
  const rows: string[][] = [];
  let first = Infinity;
  let last = -1;
  for (const row of sheet['!data'] ?? []) {
    const texts: string[] = [];
    row?.forEach((cell, column) => {
      const text = cellText(cell);
      if (text === '') return;
      texts[column] = text;
      first = Math.min(first, column);
      last = Math.max(last, column);
    });
    if (texts.length > 0) rows.push(texts);
  }
  return rows
    .map((row) => Array.from({ length: last - first + 1 }, (_, index) => row[first + index] ?? '').join('\t'))
    .join('\n');
}

function cellText(cell: CellObject): string {
  const shown = cell.w ?? (cell.t === 'z' ? '' : String(cell.v ?? ''));
  return shown === '' && cell.f ? `=${cell.f}` : shown;
}
