import Papa from 'papaparse';
import writeXlsxFile, { type CellObject } from 'write-excel-file/node';
import { xmlText } from './xml-text.ts';

const NARROWEST = 10;
const WIDEST = 60;
/** A spreadsheet keeps no more digits of a number than these. */
const DIGITS_KEPT = 15;

/** Makes a spreadsheet of one sheet from CSV, or from tab-separated text. */
export async function renderXlsx(csv: string): Promise<Uint8Array> {
  const text = xmlText(csv);
  const delimiter = text.split('\n', 1)[0]!.includes('\t') ? '\t' : ',';
  const rows = Papa.parse<string[]>(text, { delimiter, skipEmptyLines: true }).data;
  const cells = rows.map((row, index) => row.map((field) => cellOf(field, index === 0)));
  return writeXlsxFile(cells, { sheet: 'Sheet1', columns: columnWidths(rows).map((width) => ({ width })) }).toBuffer();
}

function cellOf(field: string, isHead: boolean): CellObject | null {
  if (field === '') return null;
  const look = isHead ? ({ fontWeight: 'bold' } as const) : {};
  const trimmed = field.trim();
  if (trimmed.startsWith('=') && trimmed.length > 1) return { ...look, type: 'Formula', value: trimmed.slice(1) };
  if (isNumber(trimmed)) return { ...look, type: Number, value: Number(trimmed) };
  return { ...look, type: String, value: field };
}

/** Postcodes and long account numbers only look like numbers: as such they would lose digits. */
function isNumber(text: string): boolean {
  const [, whole, fraction = ''] = /^[-+]?(\d*)(?:\.(\d*))?(?:e[-+]?\d+)?$/i.exec(text) ?? [];
  if (whole === undefined || whole + fraction === '' || /^0\d/.test(whole)) return false;
  return whole.length + fraction.length <= DIGITS_KEPT && Number.isFinite(Number(text));
}

function columnWidths(rows: string[][]): number[] {
  const widths: number[] = [];
  for (const row of rows) {
    for (const [column, field] of row.entries()) {
      const needed = field === '' ? NARROWEST : Math.min(field.length + 2, WIDEST);
      widths[column] = Math.max(widths[column] ?? NARROWEST, needed);
    }
  }
  return widths;
}
