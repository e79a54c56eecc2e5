import type { ReadBytes } from '../read-file.ts';

export interface Table {
  name: string;
  /** The texts of the cells; the first row is the header. */
  rows: string[][];
  /** How wide each column wants to be, in characters. */
  widths: number[];
  /** Where the preview stops, as "50,000 rows", when the file goes on. */
  stopsAt?: string;
}

export interface TableFile extends ReadBytes {
  kind: 'csv' | 'spreadsheet';
  /** Separated by tabs, whatever else the text holds. */
  tabs: boolean;
}

const MOST_ROWS = 50_000;
const MOST_COLUMNS = 200;
/** Later rows hardly change how wide a column looks right. */
const MEASURED_ROWS = 500;
const WIDEST = 48;

export const ROWS_READ = MOST_ROWS + 1;

/** Cuts a table to what a window can show. */
export function asTable(name: string, all: readonly string[][], stopsAt?: string): Table {
  const columns = all.reduce((most, row) => Math.max(most, row.length), 0);
  const rows = all.slice(0, MOST_ROWS).map((row) => row.slice(0, MOST_COLUMNS));
  const widths = Array.from({ length: Math.min(columns, MOST_COLUMNS) }, (_, column) =>
    rows
      .slice(0, MEASURED_ROWS)
      .reduce((widest, row) => Math.min(WIDEST, Math.max(widest, row[column]?.length ?? 0)), 4),
  );
  const end =
    all.length > MOST_ROWS
      ? `${MOST_ROWS.toLocaleString('en-US')} rows`
      : columns > MOST_COLUMNS
        ? `${MOST_COLUMNS} columns`
        : stopsAt;
  return { name, rows, widths, ...(end && { stopsAt: end }) };
}
